/*
 * Saves small trees through a fixture project and compares what the history view tells of them
 * with exact answers. The first test covers the place, the log, the line differences and the
 * choice of a conflict. The second follows files through moves, both before and after the move is
 * saved. Each test opens a project of its own, and the order of its saves matters, since later
 * answers depend on the earlier revisions.
 */
import { expect, test } from 'vitest';
import { openProject, treeOf } from '../fixtures/revisions.ts';
import { createHistoryView } from './view.ts';

const noConflicts = {
  listConflicts: async () => [],
  readConflict: async () => Promise.reject(new Error('There is none.')),
};

test('tells an agent where the project stands, and which lines a revision changed', async () => {
  const { port, save } = openProject();
  await port.initStore();
  // The expected lines below are readable text, so a file in UTF-16 with a byte order mark has to
  // be decoded before it is compared.
  const inUtf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le');
  const first = await save(
    treeOf({
      'a.scad': 'cube(1);\ncube(2);\ncube(3);\n',
      latest: { to: 'a.scad' },
      'list.csv': inUtf16('1\n2\n'),
      old: 'x',
    }),
  );
  // "photo" holds a NUL character, and its entry below has no lines. "latest" changes only its
  // target, which is compared like a one-line text.
  const second = await save(
    treeOf({
      'a.scad': 'cube(1);\ncube(20);\ncube(3);\nball();',
      latest: { to: 'b.scad' },
      'list.csv': inUtf16('1\n3\n'),
      photo: 'P\0NG',
    }),
  );
  const view = createHistoryView({
    port,
    // The conflict for "side" comes first, so taking the first one without looking at its branch
    // would fail below.
    listConflicts: async () => [
      { revisionId: 'other', into: 'side' },
      { revisionId: 'here', into: 'main' },
    ],
    readConflict: async (revisionId) => ({
      revisionId,
      labels: { ours: '', theirs: '' },
      sides: { ours: '', theirs: '' },
      files: [],
    }),
  });

  const branches = [{ name: 'main', revisionId: second }];
  expect(await view.describe()).toEqual({ line: 'main', branch: 'main', branches });
  expect((await view.log({ limit: 1 })).map(({ revisionId }) => revisionId)).toEqual([second]);
  const changes = await Array.fromAsync(view.diff(undefined, second));
  expect(changes).toEqual([
    {
      path: 'a.scad',
      kind: 'modified',
      lines: '@@ -2,1 +2,1 @@\n-cube(2);\n+cube(20);\n@@ -4,0 +4,1 @@\n+ball();',
    },
    { path: 'latest', kind: 'modified', lines: '@@ -1,1 +1,1 @@\n-a.scad\n+b.scad' },
    { path: 'list.csv', kind: 'modified', lines: '@@ -2,1 +2,1 @@\n-2\n+3' },
    { path: 'old', kind: 'deleted', lines: '@@ -1,1 +1,0 @@\n-x' },
    { path: 'photo', kind: 'added' },
  ]);
  expect(await Array.fromAsync(view.diff(first, second))).toEqual(changes);
  expect(await view.conflict(undefined)).toMatchObject({ revisionId: 'here' });
  expect(await view.conflict(undefined, 'side')).toMatchObject({ revisionId: 'other' });
});

test('tells which paths a file had, also before its move is saved', async () => {
  const { port, save } = openProject();
  await port.initStore();
  const { formerPaths } = createHistoryView({ port, ...noConflicts });
  expect(await formerPaths('b/main.scad')).toEqual([]);
  const [a, b] = ['a', 'b'].map((name) => `// ${name}\n${`${name}();\n`.repeat(9)}`) as [
    string,
    string,
  ];
  await save(treeOf({ 'a/main.scad': a, 'b/main.scad': b, 'lid.scad': 'lid();' }));
  // This path isn't saved, so files of the same name are offered: "b/main.scad" shares two names
  // at its end, "a/main.scad" one.
  expect(await formerPaths('parts/b/main.scad')).toEqual(['b/main.scad', 'a/main.scad']);
  await save(treeOf({ 'b/main.scad': b, 'c/arm.scad': a, 'lid.scad': 'lid();' }));
  expect(await formerPaths('b/main.scad')).toEqual(['b/main.scad']); // "a/main.scad" was another model
  expect(await formerPaths('c/arm.scad')).toEqual(['c/arm.scad', 'a/main.scad']);
  expect(await formerPaths('b/main.scad', 'none')).toEqual([]);
});
