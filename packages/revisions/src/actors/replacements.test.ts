/*
 * Lets two instances on one folder look at the same checkout in loops, while the first also takes
 * its lock twenty times. Neither look may make the other side fail.
 */
import { pause } from '@zorlen/core';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { createReplacements } from './replacements.ts';

test('looking whether another copy is at work keeps nobody from replacing files', async () => {
  const folder = temporaryFolder();
  const own = createReplacements(folder);
  const other = createReplacements(folder);
  const over = new AbortController();
  const lookEvery = async ({ elsewhereSince }: typeof own, milliseconds: number) => {
    const seen = new Set<number | undefined>();
    while (!over.signal.aborted) {
      seen.add(await elsewhereSince('live'));
      await pause(milliseconds);
    }
    return seen;
  };
  const looks = [lookEvery(own, 1), lookEvery(other, 20)];
  // Runs only if whileAlone has used up its tries for the lock.
  const refuse = () => expect.fail('It passed for another copy’s work.');
  for (let count = 0; count < 20; count += 1) {
    await own.whileAlone('live', () => pause(5), refuse);
  }
  over.abort();
  expect(await looks[0]).toEqual(new Set([undefined]));
  // Awaited for its errors alone: this copy may well see the first one at work.
  await looks[1];
});
