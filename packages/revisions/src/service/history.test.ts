import { chmodSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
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
  const filesOf = (rows: readonly RevisionRow[]) => rows.map(({ changed }) => changed?.names);

  write('foot.replicad.ts', 'width = 80;');
  write('.qiv/parameters/foot.replicad.ts.json', '{}');
  await save();
  rmSync(join(folder, 'gear.step'));
  write('notes.md', 'two');
  await save();
  renameSync(join(folder, 'foot.replicad.ts'), join(folder, 'stand.replicad.ts'));
  await save();
  write('stand.replicad.ts', 'width = 90;');
  await save();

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
  expect(await history({ search: 'gear stand' })).toEqual([]);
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
  const before = deleted!.before!;
  const missing: RevisionRequest = { type: 'restore', revisionId: before, paths: ['none'] };
  expect(await project.do(missing)).toMatchObject({ message: 'There was no none at that point.' });
  expect(
    await project.do({ type: 'restore', revisionId: before, paths: ['gear.step'] }),
  ).toMatchObject({ type: 'toast.restored', paths: ['gear.step'] });
  expect([read('gear.step'), read('notes.md')]).toEqual(['teeth', 'three']);
  expect(git('show', '--format=%s', '--name-status')).toBe(
    'Brought back gear.step\n\nA\tgear.step',
  );

  write('notes.md', 'four'); // edited since, and not saved yet
  await project.do({ type: 'undoRestore' });
  expect(() => read('gear.step')).toThrow('ENOENT');
  expect(read('notes.md')).toBe('four');
  expect(git('status', '--porcelain')).toBe('');

  write('gear.step/tooth.scad', ''); // a folder of the same name
  expect(
    await project.do({ type: 'restore', revisionId: before, paths: ['gear.step'] }),
  ).toMatchObject({ message: 'There is a folder called gear.step now. Rename it first.' });
});

test('tells models apart that share a name but for their language or folder', async () => {
  const project = await openWorkedProject(undefined, { 'notes.md': 'one' });
  for (const path of ['lid.scad', 'lid.replicad.ts', 'jar/main.ts', 'box/main.ts', 'rim.ts']) {
    project.write(path, 'width = 60;');
    await project.save();
  }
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
  rmSync(link);
  symlinkSync('list.csv', link);
  await save();
  expect(await compare('run.sh')).toMatchObject({
    kind: 'modified',
    notices: ['executable-added'],
  });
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
