import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { buildWithLightAt } from './fixtures/light-at.ts';

const places = ['12', '11', '10', '11.5', '10.5'];

test('a board is the same whatever was built before it or is built beside it', async () => {
  const alone = await Promise.all(places.map(buildInOwnProcess));
  expect(alone.map(({ problems, traces }) => [problems, traces.length])).toEqual(
    places.map(() => [[], 13]),
  );
  const inTurn = [];
  for (const place of places) inTurn.push(await buildWithLightAt(place));
  expect(inTurn).toEqual(alone);
  expect(await Promise.all(places.map(buildWithLightAt))).toEqual(alone);
});

async function buildInOwnProcess(place: string) {
  const program = fileURLToPath(new URL('fixtures/light-at.ts', import.meta.url));
  const { stdout } = await promisify(execFile)(process.execPath, [program, place]);
  return JSON.parse(stdout) as Awaited<ReturnType<typeof buildWithLightAt>>;
}
