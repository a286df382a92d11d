/*
 * Checks that builds don't influence each other: one board is built beside others, after them and
 * in a process of its own, and the three results must be equal.
 */
import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { buildWithLightAt } from './fixtures/light-at.ts';

const places = ['12', '11', '10', '11.5', '10.5'];

test('a board is the same whatever was built before it or is built beside it', async () => {
  const atOnce = await Promise.all(places.map(buildWithLightAt));
  expect(atOnce.map(({ problems, traces }) => [problems, traces.length])).toEqual(
    places.map(() => [[], 13]),
  );
  const last = places.at(-1)!;
  // A new process shares no module state with this one, so its result is the measure for the other
  // two.
  const alone = await buildInOwnProcess(last);
  expect([atOnce.at(-1), await buildWithLightAt(last)]).toEqual([alone, alone]);
});

async function buildInOwnProcess(place: string) {
  const program = fileURLToPath(new URL('fixtures/light-at.ts', import.meta.url));
  const { stdout } = await promisify(execFile)(process.execPath, [program, place]);
  return JSON.parse(stdout) as Awaited<ReturnType<typeof buildWithLightAt>>;
}
