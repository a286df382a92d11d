import { renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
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

  const [deleted] = await history({ search: 'GEAR.st' });
  expect(deleted).toMatchObject({
    isSave: true,
    changed: { names: ['gear (deleted)', 'notes'], count: 2 },
  });
  expect(project.titles().slice(0, 4)).toEqual([
    'stand',
    'foot (deleted), stand',
    'gear (deleted), notes',
    'foot',
  ]);
  expect(await history({ search: 'gear stand' })).toEqual([]);
  expect(filesOf(await history({ path: 'stand.replicad.ts' }))).toEqual([
    ['stand'],
    ['stand'],
    ['foot'],
    ['foot'], // the start
  ]);

  write('notes.md', 'three'); // not saved yet
  const [before] = [deleted!.before!];
  const missing = { type: 'restore', revisionId: before, paths: ['none'] } as const;
  expect(await project.do(missing)).toMatchObject({ message: 'There was no none at that point.' });
  expect(
    await project.do({ type: 'restore', revisionId: before, paths: ['gear.step'] }),
  ).toMatchObject({ type: 'toast.restored', paths: ['gear.step'] });
  expect([read('gear.step'), read('notes.md')]).toEqual(['teeth', 'three']);
  expect(git('show', '--format=%s', '--name-status')).toBe('Brought back gear\n\nA\tgear.step');

  await project.do({ type: 'undoRestore' });
  expect(() => read('gear.step')).toThrow('ENOENT');
  expect(read('notes.md')).toBe('three');
  expect(git('status', '--porcelain')).toBe('');
});
