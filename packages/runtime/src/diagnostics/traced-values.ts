import { isPlainRecord, setOwn, type PlainRecord } from '@zorlen/core';

/**
 * Whether a library's value can stand behind a wrapper that records calls. Promises, lists, bytes and the
 * like are read by code that takes no wrapper for them.
 */
export function isWrappableValue(value: unknown): value is object {
  if (typeof value !== 'function' && (typeof value !== 'object' || value === null)) return false;
  return !(
    Array.isArray(value) ||
    ArrayBuffer.isView(value) ||
    value instanceof ArrayBuffer ||
    value instanceof Date ||
    value instanceof RegExp ||
    value instanceof Blob ||
    isPromiseLike(value)
  );
}

export function isPromiseLike(value: unknown): value is PromiseLike<unknown> {
  return typeof (value as { then?: unknown } | null | undefined)?.then === 'function';
}

/**
 * Gives the library its own values back, also those inside lists and records. What holds no wrapper is
 * returned as it is, not as a copy.
 */
export function unwrapValue(
  value: unknown,
  proxyToRaw: Pick<WeakMap<object, object>, 'get'>,
): unknown {
  // What is being visited counts as done: model code may pass records that refer to themselves.
  const results = new Map<object, unknown>();

  const unwrap = (item: unknown): unknown => {
    if (typeof item !== 'function' && (typeof item !== 'object' || item === null)) return item;
    const raw = proxyToRaw.get(item);
    if (raw) return raw;
    const isList = Array.isArray(item);
    if (!isList && !isPlainRecord(item)) return item;
    if (!results.has(item)) {
      results.set(item, item);
      results.set(item, isList ? unwrapList(item) : unwrapRecord(item));
    }
    return results.get(item);
  };

  const unwrapList = (list: readonly unknown[]) => {
    let copy: unknown[] | undefined;
    for (const [index, item] of list.entries()) {
      const raw = unwrap(item);
      if (!Object.is(raw, item)) (copy ??= [...list])[index] = raw;
    }
    return copy ?? list;
  };

  const unwrapRecord = (record: PlainRecord) => {
    let copy: PlainRecord | undefined;
    for (const [key, member] of Object.entries(record)) {
      const raw = unwrap(member);
      if (!Object.is(raw, member)) setOwn((copy ??= { ...record }), key, raw);
    }
    return copy ?? record;
  };

  return unwrap(value);
}
