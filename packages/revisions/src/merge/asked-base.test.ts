import { expect, test } from 'vitest';
import { openProject, revisionOf, treeOf } from '../fixtures/revisions.ts';
import { baseOfAskedMerge, undoneHistoryOf, type HistoryPoint } from './asked-base.ts';

/** Revisions from the oldest on: "id: parents", and behind "=" the one whose files it returns to. */
function pointsOf(text: string): HistoryPoint[] {
  const lines = text.trim().split(/\s*\n\s*/);
  return lines.toReversed().map((line) => {
    const [, id = '', parents = '', returnsTo] = /^(\S+): ([^=]*?)(?: = (\S+))?$/.exec(line)!;
    return { id, parents: parents.split(' '), returnsTo };
  });
}

// "s" came from another branch, whose first revision it was. "m" are merges, and "r" restores.
test.each([
  ['merged, and still there', 'm: a s', undefined],
  ['taken back', 'm: a s\n r: m = a', 'r'],
  ['taken back, with edits since', 'm: a s\n r: m = a\n b: r', 'r'],
  ['taken back, and merged again', 'm: a s\n r: m = a\n m2: r s\n b: m2', undefined],
  ['merged again and taken back again', 'm: a s\n r: m = a\n m2: r s\n r2: m2 = r', 'r'],
  ['the restore itself was taken back', 'm: a s\n r: m = a\n r2: r = m', undefined],
  ['a return to a point behind the merge', 'm: a s\n b: m\n c: b\n r: c = b', undefined],
  [
    'here the branch went on, another device took it back',
    'm: a s\n b: m\n r: m = a\n p: b r',
    'r',
  ],
  ['the same from the other side', 'm: a s\n b: m\n r: m = a\n p: r b', 'r'],
  [
    'taken back by one device, merged again by the other',
    'm: a s\n r: m = a\n b: r\n m2: r s\n p: b m2',
    undefined,
  ],
])('knows whether what came by a merge is there: %s', (_what, text, restoreId) => {
  const points = pointsOf(text);
  expect(undoneHistoryOf(points, points[0]!.id, 's')?.restoreId).toBe(restoreId);
});

test('a branch that took our work back from itself doesn’t take it from us', async () => {
  const { port } = openProject();
  await port.initStore();
  const save = async (text: string, parents: readonly string[], restoredFrom?: string) => {
    const revision = revisionOf(treeOf({ a: text }), parents);
    const provenance = { ...revision.provenance, ...(restoredFrom && { restoredFrom }) };
    return (await port.writeRevision({ ...revision, provenance })).commitId;
  };
  const start = await save('start', []);
  const [main, side] = [await save('main', [start]), await save('side', [start])];
  const merged = await save('both', [side, main]);
  const undone = await save('side', [merged], side);
  expect(await baseOfAskedMerge(port, main, merged)).toBe(main);
  expect(await baseOfAskedMerge(port, main, undone)).toBe(start);
  expect(await baseOfAskedMerge(port, undone, main)).toBe(start);
  // What was returned to on the own line counts as any other change, and so does a change that was taken back alone.
  const returned = await save('start', [main], start);
  expect(await baseOfAskedMerge(port, returned, main)).toBe(main);
  const corrected = await save('other', [merged], merged);
  expect(await baseOfAskedMerge(port, corrected, main)).toBe(main);
});
