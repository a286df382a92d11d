/** A record of named members, such as JSON text produces. */
export type PlainRecord = Record<string, unknown>;

/** Whether the value is a record made by a literal, JSON or a structured clone, not an instance of a class. */
export function isPlainRecord(value: unknown): value is PlainRecord {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  // Records from another realm (a vm context, a frame) have an Object.prototype of their own.
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

/** Reads a member that the record itself holds: `toString` and `__proto__` are keys like any other. */
export function getOwn<T>(record: Readonly<Record<string, T>>, key: string): T | undefined {
  return Object.hasOwn(record, key) ? record[key] : undefined;
}

/** Sets a member as plain data; assigning to `__proto__` would change what the record is. */
export function setOwn<T>(record: Record<string, T>, key: string, value: T): void {
  if (key === '__proto__') {
    Object.defineProperty(record, key, {
      value,
      writable: true,
      enumerable: true,
      configurable: true,
    });
  } else {
    record[key] = value;
  }
}

/** Lays one record over another, member by member. Lists and single values are replaced as a whole. */
export function layOver<T>(
  base: Readonly<Record<string, T>>,
  over: Readonly<Record<string, T>>,
): Record<string, T> {
  const merged = { ...base };
  for (const [key, value] of Object.entries(over)) {
    const below = getOwn(base, key);
    const areRecords = isPlainRecord(below) && isPlainRecord(value);
    setOwn(merged, key, areRecords ? (layOver<unknown>(below, value) as T) : value);
  }
  return merged;
}

/** Freezes a tree of records and lists. Whatever is frozen already counts as done below it too. */
export function deepFreeze<T>(value: T): T {
  const open: unknown[] = [value];
  while (open.length > 0) {
    const item = open.pop();
    if (typeof item !== 'object' || item === null || Object.isFrozen(item)) continue;
    if (ArrayBuffer.isView(item)) continue; // bytes cannot be frozen
    Object.freeze(item);
    for (const key of Object.keys(item)) open.push((item as PlainRecord)[key]);
  }
  return value;
}
