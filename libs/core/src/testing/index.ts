import { setTimeout as wait } from 'node:timers/promises';

export { canRun } from './programs.ts';
export { playScanner } from './scanner.ts';

/** Returns whole numbers below the end, the same in each run with the seed. */
export function createRandom(seed: number): (end: number) => number {
  let state = seed;
  return (end) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % end;
  };
}

/**
 * The seeds of a random trial: the usual ones, which have found a fault once or show the most, or those that somebody
 * tries by hand, such as "SEEDS=1-100" or "SEEDS=4,9,20-30".
 */
export function trialSeeds(...usual: readonly number[]): readonly number[] {
  const chosen = process.env['SEEDS'];
  if (!chosen) return usual;
  return chosen.split(',').flatMap((range) => {
    const [, first, last = first] = /^(\d+)(?:-(\d+))?$/.exec(range) ?? [];
    const count = Number(last) - Number(first) + 1;
    if (!(count > 0)) throw new RangeError(`SEEDS=${chosen} has no seeds. Write SEEDS=1-100.`);
    return Array.from({ length: count }, (_, index) => Number(first) + index);
  });
}

/** Times each run, in milliseconds. The runs take turns, since a machine is seldom left alone. */
export async function fastestOf(...runs: (() => unknown)[]): Promise<number[]> {
  const fastest = runs.map(() => Infinity);
  for (let round = 0; round < 5; round += 1) {
    for (const [index, run] of runs.entries()) {
      const start = performance.now();
      await run();
      fastest[index] = Math.min(fastest[index]!, performance.now() - start);
    }
  }
  return fastest;
}

const PATIENCE_MILLISECONDS = 60_000; // less than a test may take, so that its error tells what is missing

/** Returns what the check gives once it passes, however busy the machine is. */
export async function eventually<Result>(check: () => Result | Promise<Result>): Promise<Result> {
  const deadline = performance.now() + PATIENCE_MILLISECONDS;
  for (;;) {
    try {
      return await check();
    } catch (error) {
      if (performance.now() > deadline) throw error;
    }
    await wait(5);
  }
}
