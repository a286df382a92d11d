/**
 * A value in the form in which it crosses processes: what JSON can hold of it, and patches that put
 * the rest back in its place, outer values before those inside them. Bytes travel beside it.
 */
export type PlainValue = [patches: Patch[], value: unknown];
/**
 * The path leads from the whole value to the place to restore, and an empty path means the value
 * itself: `undefined` alone travels as [[[[], 'undefined']], 0]. For bytes, `data` is an index
 * into the parts.
 */
type Patch = [path: Key[], kind: string, data?: unknown];
type Key = string | number;

export interface EncodedValue {
  json: string; // of a `PlainValue`
  parts: Uint8Array[]; // the value's own bytes, not copies
}

const MAX_DEPTH = 1000; // deeper values are cyclic or would overflow the stack

/**
 * The property names double as the kinds in patches, so renaming one changes what both ends must
 * agree on.
 */
const views = {
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float16Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
  DataView,
};
const errors = {
  Error,
  EvalError,
  RangeError,
  ReferenceError,
  SyntaxError,
  TypeError,
  URIError,
};

/** Refuses what `structuredClone` refuses, and cycles. */
export function encodeValue(value: unknown): EncodedValue {
  const patches: Patch[] = [];
  const parts: Uint8Array[] = [];
  // The keys that lead to the value at hand. Whoever pushes a key pops it after the visit, so the
  // length is also the current depth.
  const path: Key[] = [];

  const plain = plainOf(value);
  return { json: JSON.stringify([patches, plain]), parts };

  // Gives the value itself where JSON can hold it, else a changed copy.
  function plainOf(value: unknown): unknown {
    switch (typeof value) {
      case 'string':
      case 'boolean':
        return value;
      case 'number':
        // JSON would write NaN and the infinities as null and -0 as 0, so these four travel as
        // text in a patch.
        return Number.isFinite(value) && !Object.is(value, -0) ? value : patchNumber(value);
      case 'undefined':
        return patch('undefined');
      case 'bigint':
        return patch('bigint', String(value));
      case 'object':
        return value === null ? null : plainObjectOf(value);
      default:
        throw new DOMException(`A ${typeof value} cannot be cloned.`, 'DataCloneError');
    }
  }

  function plainObjectOf(value: object): unknown {
    // A cycle lengthens the path on each round until it ends here. An object under 1000 keys still
    // passes, one under 1001 is refused.
    if (path.length > MAX_DEPTH) {
      throw new DOMException('The value is cyclic or too deep.', 'DataCloneError');
    }
    if (Array.isArray(value)) return plainList(value);
    const prototype: unknown = Object.getPrototypeOf(value);
    if (prototype === Object.prototype || prototype === null) return plainRecord(value);
    if (ArrayBuffer.isView(value)) {
      // Covers just the window of the view: 8 bytes viewed in a large buffer send 8 bytes, not the
      // buffer.
      return patchBytes(
        tagOf(value),
        new Uint8Array(value.buffer, value.byteOffset, value.byteLength),
      );
    }
    switch (tagOf(value)) {
      case 'ArrayBuffer':
      case 'SharedArrayBuffer':
        return patchBytes('ArrayBuffer', new Uint8Array(value as ArrayBuffer));
      case 'Date':
        return patch('Date', (value as Date).getTime());
      case 'RegExp':
        return patch('RegExp', [(value as RegExp).source, (value as RegExp).flags]);
      case 'Map':
        // The patch must be recorded before the content is walked, since decoding relies on outer
        // patches coming first.
        patch('Map');
        // A map of a to 1 and b to 2 becomes ['a', 1, 'b', 2]. Flattening goes one level deep, so
        // keys and values that are lists themselves stay whole.
        return plainList([...(value as Map<unknown, unknown>)].flat());
      case 'Set':
        patch('Set');
        return plainList([...(value as Set<unknown>)]);
      case 'Error':
      case 'DOMException':
        patch('Error');
        return plainRecord(factsOf(value as Error));
      default:
        // Other objects, such as instances of classes, lose their prototype and arrive as plain
        // records of their own enumerable members.
        return plainRecord({ ...value });
    }
  }

  function plainList(list: readonly unknown[]): unknown[] {
    let copy: unknown[] | undefined;
    for (let index = 0; index < list.length; index++) {
      path.push(index);
      const plain = plainOf(list[index]);
      path.pop();
      // The caller's list must stay as it is, so the first changed item makes a copy, and a list
      // without changes costs none. A hole reads as undefined and comes back as an undefined item.
      if (plain !== list[index]) (copy ??= [...list])[index] = plain;
    }
    return copy ?? (list as unknown[]);
  }

  function plainRecord(record: object): object {
    let copy: Record<string, unknown> | undefined;
    // Object.entries takes twice the time here, and every message comes through.
    for (const key of Object.keys(record)) {
      const member = (record as Record<string, unknown>)[key];
      if (typeof member === 'string' || typeof member === 'boolean') continue;
      path.push(key);
      const plain = plainOf(member);
      path.pop();
      if (plain !== member) (copy ??= { ...record })[key] = plain;
    }
    return copy ?? record;
  }

  // The 0 holds the place in the JSON. Without it, JSON would drop an undefined member, and
  // decoding would find no such key to restore.
  function patch(kind: string, data?: unknown): 0 {
    // The path is copied because the walk goes on changing it.
    patches.push(data === undefined ? [[...path], kind] : [[...path], kind, data]);
    return 0;
  }

  function patchNumber(value: number): 0 {
    // String(-0) gives '0', so the sign has to be written by hand; Number('-0') brings it back.
    return patch('number', Object.is(value, -0) ? '-0' : String(value));
  }

  function patchBytes(kind: string, bytes: Uint8Array): 0 {
    // `push` answers the new length, so the first part gets index 0.
    return patch(kind, parts.push(bytes) - 1);
  }
}

/** Each part must have a buffer of its own. Throws on what `encodeValue` didn't write. */
export function decodeValue(
  [patches, value]: PlainValue,
  parts: readonly Uint8Array<ArrayBuffer>[],
): unknown {
  // The wrapper gives the whole value an owner too, so an empty path is replaced like any other.
  const root: Record<Key, unknown> = { value };
  // Inner patches go first. A map of a to undefined comes as ['a', 0] with the patches [[], 'Map']
  // and [[1], 'undefined']: index 1 is set while the list is still a list, then the list becomes
  // the map.
  for (const [path, kind, data] of patches.toReversed()) {
    let owner = root;
    let key: Key = 'value';
    // `key` stays one step behind `owner`: for ['a', 1] the loop ends with the list under 'a' as
    // owner and 1 as key, so the place can be assigned.
    for (const next of path) {
      owner = owner[key] as Record<Key, unknown>;
      key = next;
      // Otherwise a path such as ["__proto__", …] reaches what all objects share.
      if (!Object.hasOwn(owner, key)) throw new Error('A patch names no part of its value.');
    }
    owner[key] = restored(kind, data, owner[key], parts);
  }
  return root['value'];
}

function restored(
  kind: string,
  data: unknown,
  plain: unknown,
  parts: readonly Uint8Array<ArrayBuffer>[],
): unknown {
  switch (kind) {
    case 'undefined':
      return undefined;
    case 'number':
      return Number(data);
    case 'bigint':
      return BigInt(data as string);
    case 'Date':
      return new Date(data as number);
    case 'RegExp':
      return new RegExp(...(data as [string, string]));
    case 'Map':
      return new Map(pairsOf(plain as unknown[]));
    case 'Set':
      return new Set(plain as unknown[]);
    case 'Error':
      return errorFrom(plain as Partial<Error>);
  }
  // Any kind without a case above ends up here, so an unknown kind without a matching part fails
  // for its bytes first.
  const bytes = parts[data as number];
  if (!bytes) throw new Error('A patch names bytes that did not come.');
  if (kind === 'ArrayBuffer') return bytes.buffer;
  if (!Object.hasOwn(views, kind)) throw new Error(`A patch has the unknown kind ${kind}.`);
  const View = views[kind as keyof typeof views] as Uint8ArrayConstructor; // one for all of them
  // The view spans the part's whole buffer, so 8 bytes give an Int16Array of four items. A length
  // that doesn't divide into whole items makes the constructor throw.
  return new View(bytes.buffer);
}

function* pairsOf(flat: readonly unknown[]): Generator<[unknown, unknown]> {
  if (!Array.isArray(flat)) throw new Error('A patch makes a map of what is no list.'); // its length may have no end
  for (let index = 0; index < flat.length; index += 2) yield [flat[index], flat[index + 1]];
}

/**
 * Spreading an error would miss these, as they are usually inherited or not enumerable. An
 * undefined cause is left out, so the restored error has no `cause` property either.
 */
function factsOf({ name, message, stack, cause }: Error): object {
  return { name, message, stack, ...(cause === undefined ? {} : { cause }) };
}

function errorFrom({ name = 'Error', message, stack, ...rest }: Partial<Error>): Error {
  // 'TypeError' gives a real TypeError, whose inherited name already fits. 'AbortError' isn't in
  // the table, so it becomes an Error that gets the name as its own property.
  const Kind = Object.hasOwn(errors, name) ? errors[name as keyof typeof errors] : Error;
  const error = new Kind(message, rest);
  if (error.name !== name) Object.defineProperty(error, 'name', { value: name });
  // The constructor recorded the stack of this decoding; the sender's stack takes its place.
  Object.defineProperty(error, 'stack', { value: stack, configurable: true, writable: true });
  return error;
}

/**
 * Turns '[object Map]' into 'Map'. Unlike `instanceof`, this also recognises built-in objects from
 * another realm.
 */
function tagOf(value: object): string {
  return Object.prototype.toString.call(value).slice(8, -1);
}
