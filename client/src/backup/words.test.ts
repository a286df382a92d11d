/*
 * Checks the words that the backup panel shows: how an address is shortened, what a rewrite is
 * said to have removed, and when an error is told. Each table feeds one test, with no app or
 * network behind it.
 */
import { expect, test } from 'vitest';
import type { SyncFacet } from '@zorlen/revisions/channel';
import { addressOf, shortNameOf, wordsOf, wordsOfRewrite } from './words.ts';

test.each([
  ['file:///home/ada/my%20disk/plate.git', '/home/ada/my disk/plate.git', 'plate.git'],
  ['https://example.org/ada/plate.git', undefined, 'example.org'],
  ['https://github.com@example.org/plate.git', undefined, 'example.org'],
  ['git@example.org:ada/plate.git', undefined, 'example.org'],
  ['file://example.org/disk/plate.git', undefined, 'example.org'],
  ['file:///%zz', undefined, '%zz'],
  ['file://%/', undefined, '%'],
  ['', undefined, ''],
])('a project whose folder names %j is asked about', (url, address = url, name) => {
  expect(addressOf({ url })).toBe(address);
  expect(shortNameOf(url)).toBe(name);
});

test.each([
  ['here', 1, true, '1 save was taken out on this computer. The backup still has it.'],
  ['here', 2, false, '2 saves of main were taken out on this computer. The backup still has them.'],
  ['there', 2, true, 'The backup no longer has the last 2 saves.'],
] as const)('what is missing %s is told: %i', (missing, revisions, isOnlyBranch, words) => {
  const rewritten = { branch: 'main', missing, revisions };
  expect(wordsOfRewrite(rewritten, isOnlyBranch)).toContain(words);
});

test.each([
  [{ state: 'pending' }, 'Backing up …'],
  [{ state: 'pending', reason: 'largeFiles', error: 'One isn’t.' }, 'Backing up …'],
  [{ state: 'queued', reason: 'offline', error: 'Nobody answers.' }, 'Not backed up'],
  [{ state: 'checking', reason: 'offline', error: 'Nobody answers.' }, 'Not backed up'],
] as const)('what went wrong is told until a try has worked: %o', (changed, short) => {
  // The row is spread last, so its state, reason and error complete these neutral values.
  const sync: SyncFacet = {
    pullPhase: 'idle',
    hasAppliedRemote: false,
    chats: 'ready',
    online: true,
    pendingCount: 0,
    ...changed,
  };
  const words = wordsOf(sync);
  expect(words.short).toBe(short);
  // The error may be told exactly where isProblem is set. Pending with largeFiles is no such case,
  // although it carries an error.
  expect(words.long.includes('Nobody answers.')).toBe(words.isProblem);
});
