import { after } from '@zorlen/core';

export interface Liveness {
  /** A message arrived, whatever it was. */
  heard(): void;
  stop(): void;
}

/** Calls `expire` once the far end has been silent for `timeout` milliseconds since it last spoke. */
export function watchLiveness({
  timeout,
  keepaliveGap = timeout / 4,
  expire,
}: {
  readonly timeout: number;
  readonly keepaliveGap?: number | undefined;
  readonly expire: () => void;
}): Liveness {
  let lastFrameAt: number | undefined;
  let forgaveFreeze = false;
  let stop: () => void;

  const schedule = (delay: number): void => {
    const dueAt = performance.now() + delay;
    stop = after(delay, () => check(dueAt));
  };
  const check = (dueAt: number): void => {
    const now = performance.now();
    const idle = lastFrameAt === undefined ? 0 : now - lastFrameAt;
    if (idle < timeout) {
      schedule(timeout - idle);
    } else if (!forgaveFreeze && now - dueAt > keepaliveGap) {
      forgaveFreeze = true; // this process stood still, so the silence may be its own
      schedule(timeout);
    } else {
      expire();
    }
  };

  schedule(timeout);
  return {
    heard() {
      lastFrameAt = performance.now();
      forgaveFreeze = false;
    },
    stop: () => stop(),
  };
}
