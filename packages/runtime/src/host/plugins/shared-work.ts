/** Work that is done once for each key, and whose result is kept. */
export interface SharedWork<Key, Value> {
  /** All callers of a key share its work. One that fails is forgotten, so that the next call tries again. */
  once(key: Key, work: () => Promise<Value>): Promise<Value>;
  clear(): void;
}

export function createSharedWork<Key, Value>(): SharedWork<Key, Value> {
  const results = new Map<Key, Promise<Value>>();
  return {
    once(key, work) {
      const known = results.get(key);
      if (known) return known;
      const result = work().catch((error: unknown) => {
        if (results.get(key) === result) results.delete(key);
        throw error;
      });
      results.set(key, result);
      return result;
    },
    clear: () => results.clear(),
  };
}
