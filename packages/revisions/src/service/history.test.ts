/*
 * Drives a real project folder through saves, deletions, renames and returns, and compares what
 * the history answers with what plain Git and the files say. Questions go through ask and actions
 * through do, whose results are the messages a person would get. Rows and titles come newest
 * first, so the expected lists read backwards against the writes above them. Several tests leave
 * an edit unsaved on purpose before they bring something back, since a return must neither lose it
 * nor mix it into its own commit.
 */
import { chmodSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { serializeParameterRecord } from '@zorlen/parameters';
import { expect, test } from 'vitest';
import { maximumHeldFileBytes } from '../capture/holding.ts';
import type { RevisionRequest } from '../channel/requests.ts';
import type { RevisionRow } from '../contract/history.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

test('finds a deleted file by its name, and brings it back alone', async () => {
  const project = await openWorkedProject(undefined, {
    'gear.step': 'teeth',
    'foot.replicad.ts': 'width = 60;',
    'notes.md': 'one',
  });
  const { folder, write, read, save, git } = project;
  const history = async (wanted: { readonly search?: string; readonly path?: string }) =>
    (await project.ask({ type: 'history', ...wanted })) as RevisionRow[];
  // Only the names as a person reads them: without the language where that is clear, and with
  // "(deleted)" where a file went.
  const filesOf = (rows: readonly RevisionRow[]) => rows.map(({ changed }) => changed?.names);

  write('foot.replicad.ts', 'width = 80;');
  // The record of a model's values counts as the model itself: this save of two files is titled
  // just "foot" below.
  write('.qiv/parameters/foot.replicad.ts.json', '{}');
  await save();
  rmSync(join(folder, 'gear.step'));
  write('notes.md', 'two');
  await save();
  renameSync(join(folder, 'foot.replicad.ts'), join(folder, 'stand.replicad.ts'));
  await save();
  write('stand.replicad.ts', 'width = 90;');
  await save();

  // Part of a name is enough, in capitals or not. The two rows are the deletion and the start,
  // where the file first appeared.
  const [deleted, start] = await history({ search: 'GEAR.st' });
  expect(start).toMatchObject({ start: true });
  expect(start?.changed?.names[0]).toBe('gear.step');
  expect(deleted).toMatchObject({
    isSave: true,
    changed: { names: ['gear.step (deleted)', 'notes.md'], count: 2 },
  });
  expect(project.titles().slice(0, 4)).toEqual([
    'stand',
    'foot (deleted), stand',
    'gear.step (deleted), notes.md',
    'foot',
  ]);
  // Both words occur in the history, but no single revision has both, and that is what a search
  // asks for.
  expect(await history({ search: 'gear stand' })).toEqual([]);
  // The path is followed back through the rename, so the two older rows bear the name the file had
  // then.
  const ofStand = await history({ path: 'stand.replicad.ts' });
  expect(filesOf(ofStand)).toEqual([
    ['stand'],
    ['stand'],
    ['foot'],
    ['foot'], // the start
  ]);
  const names = ['stand', 'stand', 'foot', 'foot'];
  expect(ofStand.map(({ path }) => path)).toEqual(names.map((name) => `${name}.replicad.ts`));

  expect(await project.ask({ type: 'lastChange' })).toMatchObject({
    changed: { names: ['stand'] },
  });

  write('notes.md', 'three'); // not saved yet
  // The state just before the deletion, which is the last one that still has gear.step.
  const before = deleted!.before!;
  const missing: RevisionRequest = { type: 'restore', revisionId: before, paths: ['none'] };
  expect(await project.do(missing)).toMatchObject({ message: 'There was no none at that point.' });
  expect(
    await project.do({ type: 'restore', revisionId: before, paths: ['gear.step'] }),
  ).toMatchObject({ type: 'toast.restored', paths: ['gear.step'] });
  expect([read('gear.step'), read('notes.md')]).toEqual(['teeth', 'three']);
  // The commit holds the returned file alone. The unsaved "three" in notes.md is no part of it.
  expect(git('show', '--format=%s', '--name-status')).toBe(
    'Brought back gear.step\n\nA\tgear.step',
  );

  write('notes.md', 'four'); // edited since, and not saved yet
  await project.do({ type: 'undoRestore' });
  expect(() => read('gear.step')).toThrow('ENOENT');
  expect(read('notes.md')).toBe('four');
  // Nothing is left over for Git to report, so the edit "four" has been saved along with the undo.
  expect(git('status', '--porcelain')).toBe('');

  write('gear.step/tooth.scad', ''); // a folder of the same name
  expect(
    await project.do({ type: 'restore', revisionId: before, paths: ['gear.step'] }),
  ).toMatchObject({ message: 'There is a folder called gear.step now. Rename it first.' });
});

test('a model comes back with the values that were in force then, and today’s other groups stay', async () => {
  const record = '.qiv/parameters/box.scad.json';
  const label = '-'.repeat(maximumHeldFileBytes); // the bytes of such a record stay in the store
  // A width of 0 stands for a group without any values, as the default group has where no record
  // existed.
  const groupsOf = (widths: Readonly<Record<string, number>>) =>
    Object.fromEntries(
      Object.entries(widths).map(([name, width]) => [
        name,
        { values: width ? { width, label } : {} },
      ]),
    );
  const project = await openWorkedProject(undefined, { 'box.scad': 'first' });
  const { write, read, save, git } = project;
  // Saves a model together with its record and gives the commit, as a point to return to.
  const point = async (text: string, activeGroup: string, widths: Record<string, number>) => {
    write('box.scad', text);
    write(record, serializeParameterRecord({ activeGroup, groups: groupsOf(widths) }));
    await save();
    return git('rev-parse', 'HEAD');
  };
  const start = git('rev-parse', 'HEAD');
  const july = await point('second', 'Ada', { default: 60, Ada: 94, Grace: 50, gone: 40 });
  await point('third', 'Grace', { default: 60, Ada: 76, Grace: 55, new: 30 });
  // Makes Ada's width 77 in the file alone, so a return that took today's values from the last
  // commit would show 76.
  write(record, read(record).replace('76', '77')); // not saved yet
  const now = () => [read('box.scad'), JSON.parse(read(record))];
  const today = now();

  // In July, Ada was active with 94, so that value returns. Grace keeps today's 55 instead of 50,
  // "gone" comes back because today lacks it, and "new" stays. At the start there was no record:
  // the default group becomes active without values, and Ada keeps the unsaved 77.
  for (const [revisionId, text, activeGroup, widths] of [
    [july, 'second', 'Ada', { default: 60, Ada: 94, Grace: 55, gone: 40, new: 30 }],
    [start, 'first', 'default', { default: 0, Ada: 77, Grace: 55, new: 30 }],
  ] as const) {
    const paths = ['box.scad', record];
    const request: RevisionRequest = { type: 'restore', revisionId, paths };
    expect(await project.do(request)).toMatchObject({ type: 'toast.restored', paths });
    expect(now()).toEqual([text, { activeGroup, groups: groupsOf(widths) }]);
    const head = git('rev-parse', 'HEAD');
    await project.do(request);
    expect(git('rev-parse', 'HEAD')).toBe(head); // nothing is left to bring back
    await project.do({ type: 'undoRestore' });
    // The undo gives back the unsaved 77 as well, so the second round starts from the same state
    // as the first.
    expect(now()).toEqual(today);
  }

  // By itself, a record comes back whole.
  await project.do({ type: 'restore', revisionId: july, paths: [record] });
  // Nothing is mixed here: Grace has the 50 of July again, "new" is gone, and the model keeps the
  // text "third".
  const widths = { default: 60, Ada: 94, Grace: 50, gone: 40 };
  expect(now()).toEqual(['third', { activeGroup: 'Ada', groups: groupsOf(widths) }]);
  expect(await project.do({ type: 'restore', revisionId: start, paths: [record] })).toMatchObject({
    message: `There was no ${record} at that point.`,
  });
});

test('a model that has only got a further group of values stays, and so does what was brought back before', async () => {
  const record = '.qiv/parameters/ring.scad.json';
  const recordWith = (...names: readonly string[]) => {
    const groups = Object.fromEntries(names.map((name) => [name, { values: { width: 60 } }]));
    return Buffer.from(serializeParameterRecord({ activeGroup: 'default', groups })).toString();
  };
  const project = await openWorkedProject(undefined, { 'lid.scad': 'flat', 'ring.scad': 'ring' });
  const { write, read, save, git } = project;
  const start = git('rev-parse', 'HEAD');
  write('lid.scad', 'round');
  write(record, recordWith('default'));
  await save();
  const point = git('rev-parse', 'HEAD');
  write(record, recordWith('default', 'Ada'));
  await save();

  const lid: RevisionRequest = { type: 'restore', revisionId: start, paths: ['lid.scad'] };
  expect(await project.do(lid)).toMatchObject({ type: 'toast.restored', isUnchanged: false });
  const head = git('rev-parse', 'HEAD');
  const paths = ['ring.scad', record];
  const ring: RevisionRequest = { type: 'restore', revisionId: point, paths };
  // For the ring, the text and the active default group are as they were, and Ada's further group
  // is no difference. The lid has been flat since the first request. So neither makes a commit.
  for (const request of [ring, lid]) {
    expect(await project.do(request)).toMatchObject({ type: 'toast.restored', isUnchanged: true });
  }
  expect(git('rev-parse', 'HEAD')).toBe(head);
  expect(read('lid.scad')).toBe('flat');
  // The two requests without effect must not take the place of the first return, which is the one
  // undone here. Ada's group outlives it.
  await project.do({ type: 'undo' });
  expect([read('lid.scad'), read(record)]).toEqual(['round', recordWith('default', 'Ada')]);
});

test('tells models apart that share a name but for their language or folder', async () => {
  const project = await openWorkedProject(undefined, { 'notes.md': 'one' });
  // Two files are called lid and two are called main, so these need their ending or folder to be
  // told apart. Only rim is short enough by itself.
  for (const path of ['lid.scad', 'lid.replicad.ts', 'jar/main.ts', 'box/main.ts', 'rim.ts']) {
    project.write(path, 'width = 60;');
    await project.save();
  }
  // Only the record changes, and its row must still say which of the two lids it belongs to.
  project.write('.qiv/parameters/lid.scad.json', '{}');
  await project.save();

  const rows = (await project.ask({ type: 'history' })) as RevisionRow[];
  expect(rows.slice(0, 6).map(({ changed }) => changed?.names)).toEqual([
    ['lid.scad'],
    ['rim'],
    ['box/main.ts'],
    ['jar/main.ts'],
    ['lid.replicad.ts'],
    ['lid.scad'],
  ]);
  expect(await project.ask({ type: 'lastChange' })).toMatchObject({
    changed: { names: ['lid.scad'] },
  });
});

test('shows texts of any encoding, and tells what they don’t show', async () => {
  const inUtf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le');
  const project = await openWorkedProject(undefined, { 'run.sh': 'go\n' });
  const { folder, write, save, git } = project;
  const link = join(folder, 'latest');
  symlinkSync('run.sh', link);
  // Compares the last two commits at the time of the call, so nothing may be saved between the
  // calls that belong together.
  const compare = async (path: string) =>
    project.ask({
      type: 'compareFile',
      from: git('rev-parse', 'HEAD~1'),
      to: git('rev-parse', 'HEAD'),
      path,
    });
  write('list.csv', inUtf16('one'));
  await save();
  chmodSync(join(folder, 'run.sh'), 0o755);
  write('list.csv', inUtf16('two\n'));
  // A link can't be made over an existing one, so the old one goes first.
  rmSync(link);
  symlinkSync('list.csv', link);
  await save();
  expect(await compare('run.sh')).toMatchObject({
    kind: 'modified',
    notices: ['executable-added'],
  });
  // A link is compared by the path it holds, not by the text of the file it leads to. Neither path
  // ends in a newline, so there is no notice.
  const whereItLeads = { original: 'run.sh', modified: 'list.csv' };
  expect(await compare('latest')).toEqual({ path: 'latest', kind: 'modified', ...whereItLeads });
  expect(await compare('list.csv')).toEqual({
    path: 'list.csv',
    kind: 'modified',
    original: 'one',
    modified: 'two\n',
    notices: ['final-newline'],
  });
});
