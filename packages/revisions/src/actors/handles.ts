import { RevisionPortError } from '../contract/errors.ts';

/** Whoever prepares something nearly always takes it at once. */
const handleLimit = 32;

/** Values that wait between two calls, such as a captured tree until it is written. Each can be taken once. */
export interface Handles<Value> {
  /** Drops what the scope had put before. */
  put(scope: string, value: Value): string;
  take(id: string): Value;
}

export function createHandles<Value>(prefix: string): Handles<Value> {
  const held = new Map<string, { readonly scope: string; readonly value: Value }>();
  const latest = new Map<string, string>();
  let count = 0;

  const remove = (id: string): Value | undefined => {
    const handle = held.get(id);
    held.delete(id);
    if (handle && latest.get(handle.scope) === id) latest.delete(handle.scope);
    return handle?.value;
  };

  return {
    put(scope, value) {
      const earlier = latest.get(scope);
      if (earlier !== undefined) remove(earlier);
      count += 1;
      const id = `${prefix}-${count}`;
      held.set(id, { scope, value });
      latest.set(scope, id);
      if (held.size > handleLimit) remove(held.keys().next().value!);
      return id;
    },
    take(id) {
      if (held.has(id)) return remove(id)!;
      throw new RevisionPortError('ENGINE_FAILED', `The ${prefix} handle is no longer held.`);
    },
  };
}
