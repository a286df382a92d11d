import { CodedError } from '@zorlen/core';

export interface RevocableView {
  /** The same files, as long as the view isn't revoked. */
  over<Files extends object>(files: Files): Files;
  readonly isRevoked: boolean;
  /** Settles once nothing that was begun through the view can write any more. */
  revoke(): Promise<void>;
}

const writes = /^(?:write|mkdir|rmdir|unlink|rename|copy|delete|apply|set)/;

/** Files for tools that may work in them for a time. `changed` hears of each write. */
export function createRevocableView(changed: () => void): RevocableView {
  const running = new Set<Promise<unknown>>();
  let isRevoked = false;

  const call = (name: string, operation: () => unknown): unknown => {
    if (isRevoked) {
      const refusal = new CodedError('EACCES', 'This turn is over, and its tools with it.');
      if (name.endsWith('Stream')) throw refusal;
      return Promise.reject(refusal);
    }
    const result = operation();
    if (!(result instanceof Promise)) return result;
    const settled = result.then(
      () => writes.test(name) && changed(),
      () => undefined,
    );
    running.add(settled);
    void settled.finally(() => running.delete(settled));
    return result;
  };

  return {
    over: (files) =>
      new Proxy(files, {
        get(target, name) {
          const value: unknown = Reflect.get(target, name, target);
          if (typeof value !== 'function' || typeof name === 'symbol') return value;
          return (...parameters: readonly unknown[]) =>
            call(name, () => Reflect.apply(value, target, parameters));
        },
      }),
    get isRevoked() {
      return isRevoked;
    },
    async revoke() {
      isRevoked = true;
      await Promise.all(running);
    },
  };
}
