/*
 * Tests which change an undo picks and what it leaves in the files. The first test gives plain log
 * entries to the selection alone. The next two write real revisions to a store and plan an undo
 * from entries made by hand, so that a log can say exactly what a case needs. The last drives a
 * whole project with saves, agent turns and undos, and reads the file after each step.
 */
import { eventually } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import type { FileSystemProvider } from '@zorlen/types';
import { expect, test } from 'vitest';
import type { TurnCut } from '../contract/provenance.ts';
import { openProject, revisionOf, textsOf, treeOf } from '../fixtures/revisions.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';
import type { OpsEntry } from '../records/operation-log.ts';
import { planUndo, undoable } from './undo.ts';

/**
 * A save on main unless the fields say otherwise. It has no "from", which a case must add where
 * the undo needs a state to go back to.
 */
const entry = (to: string, fields: Partial<OpsEntry> = {}): OpsEntry => ({
  v: 1,
  ref: 'refs/heads/main',
  to,
  kind: 'save',
  actor: 'ada',
  at: 1,
  ...fields,
});

test('only changes that still hold can be taken back, the latest first', () => {
  const entries = [
    entry('moved', { kind: 'move' }),
    entry('a'),
    entry('elsewhere', { ref: 'refs/heads/side' }),
    entry('b'),
    entry('undo b', { kind: 'restore', undoes: 'b' }),
    entry('c'),
    entry('undo c', { kind: 'restore', undoes: 'c' }),
    entry('redo c', { kind: 'restore', undoes: 'undo c' }),
  ];
  // Read from the end, "redo c" cancels "undo c" before that one can cancel c, so c holds again.
  // "undo b" still stands and takes b out, and the move and the entry of the other branch never
  // count.
  expect(undoable(entries, 'refs/heads/main').map(({ to }) => to)).toEqual(['c', 'a']);
});

// The number left is the position of the revision that the undo goes back to, since the nth cut
// writes n into the file. In the first case the walk passes results 3 and 2 and stops at the base,
// which leaves 1. In the last it stops at once at base 2, so the first result of the same turn
// stays.
test.each<[what: string, cuts: [turnId: string, turnCut: TurnCut][], left: string]>([
  [
    'all that an agent did before and after a question',
    [
      ['a', 'base'],
      ['a', 'result'],
      ['a', 'result'],
    ],
    '1',
  ],
  [
    'one of two wishes',
    [
      ['a', 'result'],
      ['b', 'result'],
    ],
    '1',
  ],
  [
    'what came after a change of the person',
    [
      ['a', 'result'],
      ['a', 'base'],
      ['a', 'result'],
    ],
    '2',
  ],
])('an undo takes back %s', async (_what, cuts, left) => {
  const { folder: root, port } = openProject();
  await port.initStore();
  const entries: OpsEntry[] = [];
  let head: string | undefined;
  for (const [at, [turnId, turnCut]] of cuts.entries()) {
    // Each revision has the one before as its parent, which is the way the undo walks back through
    // a wish.
    const revision = revisionOf(treeOf({ part: `${at + 1}` }), head === undefined ? [] : [head]);
    const provenance = { ...revision.provenance, turnId, turnCut };
    const { commitId } = await port.writeRevision({ ...revision, provenance });
    await port.updateRef({ name: 'main', expectedHead: head, head: commitId });
    // The first entry has no "from", as nothing came before it.
    entries.push(entry(commitId, { ...(head !== undefined && { from: head }), kind: 'turn' }));
    head = commitId;
  }
  const options = { port, operations: { entries: async () => entries }, mergeOptions: {} };
  const place = { id: 'live', projectId: 'p', root, kind: 'live', branch: 'main' } as const;
  const { changes } = await planUndo(options, { ...place, baseRevisionId: head! });
  // Laid over an empty tree, the planned changes show by themselves, so a file that the undo
  // leaves alone would be missing here.
  expect(textsOf(treeOf({}).with(changes))).toEqual({ part: left });
});

test('an undo takes back what was saved just before others’ changes came, but no merge', async () => {
  const { folder: root, port } = openProject();
  await port.initStore();
  const write = async (files: Readonly<Record<string, string>>, ...parents: string[]) =>
    (await port.writeRevision(revisionOf(treeOf(files), parents))).commitId;
  const from = await write({ lid: '1', pin: '1' });
  const theirs = await write({ lid: '1', pin: '2' }, from);
  const own = await write({ lid: '2', pin: '1' }, from);
  // Both sides meet here: the lid is the person's own change, the pin that of the others.
  const head = await write({ lid: '2', pin: '2' }, own, theirs);
  await port.updateRef({ name: 'main', head });
  const plan = (...entries: OpsEntry[]) =>
    planUndo(
      { port, operations: { entries: async () => entries }, mergeOptions: {} },
      { id: 'live', projectId: 'p', root, kind: 'live', branch: 'main', baseRevisionId: head },
    );
  // Noted as a merge, yet its revision has a single parent, and that is what the undo goes by.
  const saved = entry(own, { from, kind: 'merge' });
  // The move is passed over, so the saved change is the one taken back. Only the lid returns to 1,
  // and the others' pin isn't among the changes.
  const { changes } = await plan(saved, entry(head, { from: own, kind: 'move' }));
  expect(textsOf(treeOf({}).with(changes))).toEqual({ lid: '1' });
  // The same head noted as a merge is now the latest change, and it has two parents. The undo
  // refuses there instead of going on to the older save.
  const asked = plan(saved, entry(head, { from: own, kind: 'merge' }));
  await expect(asked).rejects.toMatchObject({ code: 'UNDO_PAST_MERGE' });
});

test('after a wish in which the agent had to ask, undo goes on through the person’s own changes', async () => {
  const project = await openWorkedProject(undefined, {
    'box.scad': 'width = 30;',
    '.qiv/chats/1/events.jsonl': '',
  });
  const { revisions, write, read, save, git } = project;
  for (const width of [31, 32, 33]) {
    write('box.scad', `width = ${width};`);
    await save();
  }
  const port = revisions.turns.placement<FileSystemProvider>({
    open: ({ root, view }) => view.over(new NodeFsProvider(root)),
    leave: () => undefined,
  });
  for (const [index, width] of [40, 45, 50].entries()) {
    // The three attempts share one turn id, which makes them a single wish: widths 40, 45 and 50
    // go back together to 33.
    const key = { chatId: '1', turnId: 'wider', runId: 'wider', attempt: index + 1 };
    const answer = await port.admit({ requestId: 'a', key, request: 'Make it wider' });
    if (answer.status === 'refused') throw new Error(answer.message);
    await answer.placement.tools.writeFile('box.scad', Buffer.from(`width = ${width};`));
    await port.complete({ requestId: 'b', key, cut: true });
    await port.acknowledge({ requestId: 'c', key });
  }
  const undo = async () => {
    expect(await project.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
    return read('box.scad');
  };
  // The head with the agent's last width, to which the undo itself is taken back further down.
  const before = git('rev-parse', 'HEAD');
  await eventually(undo); // refused until the window knows that the agent is done
  expect(read('box.scad')).toBe('width = 33;');
  await project.do({ type: 'undoMerge', revisionId: git('rev-parse', 'HEAD'), before });
  expect(read('box.scad')).toBe('width = 50;');
  // The wish counts again after its undo was taken back, so the first step repeats the way from 50
  // to 33. The other three go through the person's saves one at a time.
  for (const width of [33, 32, 31, 30]) expect(await undo()).toBe(`width = ${width};`);
  // Width 30 is what the project was opened with, and no change of the person lies before it.
  expect(await project.do({ type: 'undo' })).toMatchObject({ code: 'NOTHING_TO_UNDO' });
});
