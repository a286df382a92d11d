import { onAbort } from '@zorlen/core';

export interface Gate {
  /** Returns what lets the next one in, to be called once. Nothing when the signal aborted first. */
  enter(signal: AbortSignal): Promise<(() => void) | undefined>;
}

/** Admits so many at a time, in the order in which they came. */
export function createGate(limit: number): Gate {
  let holders = 0;
  const line: (() => void)[] = [];
  const release = () => {
    const next = line.shift();
    if (next) next();
    else holders -= 1;
  };
  return {
    async enter(signal) {
      if (signal.aborted) return undefined;
      if (holders < limit) {
        holders += 1;
        return release;
      }
      const { promise, resolve } = Promise.withResolvers<(() => void) | undefined>();
      const forget = onAbort(signal, () => {
        line.splice(line.indexOf(admit), 1);
        resolve(undefined);
      });
      const admit = () => {
        forget();
        resolve(release);
      };
      line.push(admit);
      return promise;
    },
  };
}
