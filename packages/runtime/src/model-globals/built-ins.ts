// Models run among the host's own built-in objects. What a model changes of them is put back once it has run:
// else the next build would meet it, and the bundler, and the way to the page.

import { random } from './chance.ts';

// Taken here, since models may replace these as well. For the same reason nothing that puts back iterates.
const { defineProperty, deleteProperty, getOwnPropertyDescriptor, getPrototypeOf, ownKeys } =
  Reflect;
const { is: isSameValue } = Object;

/** Built-in objects of the language, each with what belongs to it. */
const languageNames =
  'Object Function Array Number Boolean String Symbol BigInt Date Promise RegExp Error AggregateError RangeError ' +
  'ReferenceError SyntaxError TypeError JSON Math Intl Reflect Proxy Iterator Map Set WeakMap WeakSet WeakRef ' +
  'FinalizationRegistry ArrayBuffer DataView Uint8Array Int8Array Uint16Array Int16Array ' +
  'Uint32Array Int32Array BigUint64Array BigInt64Array Uint8ClampedArray Float32Array Float64Array WebAssembly console';

/** Node.js's own globals that are always there: it loads some others only when they are looked at, which takes long. */
const platformNames =
  'process performance structuredClone setTimeout clearTimeout setInterval clearInterval setImmediate ' +
  'clearImmediate queueMicrotask TextEncoder TextDecoder AbortController AbortSignal URL Buffer';

interface KnownObject {
  readonly object: object;
  /** The keys that the object had. Any other has been added. */
  readonly keys: readonly PropertyKey[];
  readonly properties: readonly (readonly [PropertyKey, PropertyDescriptor])[];
}

let known: readonly KnownObject[] = [];
let hasModelRun = false;

/** Has to be called before model code runs. What is there at the first call is what is put back. */
export function protectBuiltIns(): void {
  hasModelRun = true;
  if (known.length > 0) return;
  // With one more name in every object, or with promises of another kind, the host fails before anything can be
  // put back. The model is told at its own line.
  Object.preventExtensions(Object.prototype);
  defineProperty(globalThis, 'Promise', { writable: false });
  Math.random = random;
  known = knownObjects();
}

function knownObjects(): KnownObject[] {
  const names = languageNames.split(' ');
  const objects = new Set([getPrototypeOf([].values())!]);
  for (const name of names) {
    const value = (globalThis as unknown as Record<string, { readonly prototype?: object }>)[name]!;
    for (const object of [value, value.prototype]) {
      if (!object) continue;
      objects.add(object).add(getPrototypeOf(object) ?? object); // typed arrays have most in common
    }
  }
  const globals = [...names, ...platformNames.split(' ')];
  return [
    know(globalThis, globals),
    ...Array.from(objects, (object) => know(object, ownKeys(object))),
  ];
}

function know(object: object, names: readonly PropertyKey[]): KnownObject {
  const properties = names.flatMap((name) => {
    const property = getOwnPropertyDescriptor(object, name);
    return property ? [[name, property] as const] : [];
  });
  return { object, keys: ownKeys(object), properties };
}

/** Whether a model has changed built-in objects that haven't been put back. */
export function haveBuiltInsChanged(): boolean {
  return visitChanges(() => undefined);
}

export function restoreBuiltIns(): void {
  if (!hasModelRun) return;
  hasModelRun = false;
  visitChanges((object, key, property) => {
    if (property) defineProperty(object, key, property);
    else deleteProperty(object, key);
  });
}

/** Receives the property as it was, or nothing when there was none. */
type Visit = (object: object, key: PropertyKey, property: PropertyDescriptor | undefined) => void;

function visitChanges(visit: Visit): boolean {
  let isChanged = false;
  for (let at = 0; at < known.length; at += 1) {
    const { object, keys, properties } = known[at]!;
    for (let index = 0; index < properties.length; index += 1) {
      const key = properties[index]![0];
      const property = properties[index]![1];
      if (isSame(getOwnPropertyDescriptor(object, key), property)) continue;
      isChanged = true;
      visit(object, key, property);
    }
    const present = ownKeys(object);
    if (present.length === keys.length) continue;
    for (let index = 0; index < present.length; index += 1) {
      const key = present[index]!;
      if (isAmong(keys, key) || isOfHost(object, key)) continue;
      isChanged = true;
      visit(object, key, undefined);
    }
  }
  return isChanged;
}

function isSame(present: PropertyDescriptor | undefined, property: PropertyDescriptor): boolean {
  return (
    present !== undefined &&
    isSameValue(present.value, property.value) &&
    present.get === property.get &&
    present.set === property.set
  );
}

function isAmong(keys: readonly PropertyKey[], key: PropertyKey): boolean {
  for (let index = 0; index < keys.length; index += 1) if (keys[index] === key) return true;
  return false;
}

/** Parts of the host that are loaded late share things under global symbols. */
function isOfHost(object: object, key: PropertyKey): boolean {
  return object === globalThis && typeof key === 'symbol';
}
