import { after } from '@zorlen/core';

export interface ModuleCacheScheduleOptions<Cache> {
  /** A cache that was built before. */
  readonly initial?: Cache | undefined;
  /** Returns nothing when it could build none. */
  readonly build: (signal: AbortSignal) => Promise<Cache | undefined>;
  /** A build begins once no launch has run for so long, in milliseconds. */
  readonly idleDelay?: number;
  readonly attempts?: number;
}

export interface ModuleCacheSchedule<Cache> {
  current(): Cache | undefined;
  /** Allows builds from here on. */
  start(): void;
  /** Keeps builds from running beside a launch, until the returned function is called. */
  claim(): Promise<() => void>;
  /** Waits for the build that runs now, if any. */
  settled(): Promise<void>;
}

/** Builds a cache in the background, never beside a launch. */
export function createPowerShellModuleCacheSchedule<Cache>({
  initial,
  build,
  idleDelay = 10_000,
  attempts = 2,
}: ModuleCacheScheduleOptions<Cache>): ModuleCacheSchedule<Cache> {
  let current = initial;
  let isStarted = false;
  let active = 0;
  let failures = 0;
  let running: { readonly stop: AbortController; readonly done: Promise<void> } | undefined;
  let callOff = () => {};

  const isWanted = () =>
    isStarted && current === undefined && !running && active === 0 && failures < attempts;
  const schedule = (delay: number) => {
    callOff();
    if (isWanted()) callOff = after(delay, run);
  };
  const run = () => {
    if (!isWanted()) return;
    const stop = new AbortController();
    const done = (async () => {
      const cache = await Promise.try(build, stop.signal).catch(() => undefined);
      if (cache !== undefined) current = cache;
      else if (!stop.signal.aborted) failures += 1;
      running = undefined;
      schedule(idleDelay);
    })();
    running = { stop, done };
  };
  return {
    current: () => current,
    start() {
      isStarted = true;
      schedule(0);
    },
    async claim() {
      active += 1;
      callOff();
      running?.stop.abort();
      await running?.done;
      let isReleased = false;
      return () => {
        if (isReleased) return;
        isReleased = true;
        active -= 1;
        schedule(idleDelay);
      };
    },
    settled: async () => running?.done,
  };
}
