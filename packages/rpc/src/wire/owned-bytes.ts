/** Estimates the bytes that a received value keeps in memory. Whatever it shares counts once. */
export function estimateOwnedBytes(value: unknown): number {
  const counted = new Set<object>();
  const open: object[] = []; // an own stack: a peer's value may be deeper than the call stack
  let bytes = 0;

  const add = (item: unknown): void => {
    if (typeof item !== 'object' || item === null) {
      bytes += primitiveBytes(item);
      return;
    }
    const owner = ArrayBuffer.isView(item) ? item.buffer : item;
    if (counted.has(owner)) return;
    counted.add(owner);
    open.push(owner);
  };

  add(value);
  for (let item = open.pop(); item !== undefined; item = open.pop()) {
    if (isByteBuffer(item)) bytes += item.byteLength;
    else if (item instanceof Date) bytes += 8;
    else if (item instanceof RegExp) bytes += utf8Length(item.source) + utf8Length(item.flags);
    else if (item instanceof Blob) bytes += item.size;
    else if (Array.isArray(item) || item instanceof Set) item.forEach(add);
    else if (item instanceof Map) {
      for (const [key, member] of item) {
        add(key);
        add(member);
      }
    } else {
      for (const key of Object.keys(item)) {
        bytes += utf8Length(key);
        add((item as Record<string, unknown>)[key]);
      }
    }
  }
  return bytes;
}

/** Pages without isolation have no `SharedArrayBuffer`. */
export function isByteBuffer(value: unknown): value is ArrayBufferLike {
  return (
    value instanceof ArrayBuffer ||
    (typeof SharedArrayBuffer !== 'undefined' && value instanceof SharedArrayBuffer)
  );
}

function primitiveBytes(value: unknown): number {
  switch (typeof value) {
    case 'string':
      return utf8Length(value);
    case 'number':
    case 'bigint':
      return 8;
    case 'boolean':
      return 4;
    default:
      return 0;
  }
}

function utf8Length(text: string): number {
  let bytes = text.length;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) continue;
    bytes += unit < 0x800 ? 1 : 2;
    // A surrogate pair is one character of four bytes, two for each unit.
    if (isHighSurrogate(unit) && isLowSurrogate(text.charCodeAt(index + 1))) index += 1;
  }
  return bytes;
}

const isHighSurrogate = (unit: number): boolean => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number): boolean => unit >= 0xdc00 && unit <= 0xdfff;
