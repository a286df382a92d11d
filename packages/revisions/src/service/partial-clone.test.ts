/*
 * Checks a return to an earlier revision in a clone made without old file contents: it first fails
 * with the Git command that gets them, leaves the file as it was, and succeeds once that command
 * has run.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

test('in a clone without its older files, a return tells how to get them, and works then', async () => {
  const { folder: host, git: there } = createRepository();
  // Without this the host ignores the filter, and the clone has every blob from the start.
  there('config', 'uploadpack.allowFilter', 'true');
  for (const text of ['1', '2']) {
    const oid = there('hash-object', '-w', '--stdin', { input: text });
    there('update-index', '--add', '--cacheinfo', `100644,${oid},plate.scad`);
    there('commit', '--quiet', `--message=${text}`);
  }
  const folder = join(temporaryFolder(), 'clone');
  // A plain path would make a local clone, which ignores the filter. The checkout fetches “2”, so
  // only “1” is missing.
  gitIn(host)('clone', '--quiet', '--filter=blob:none', `file://${host}`, folder);
  const project = await openWorkedProject(folder, {}, { warn: () => undefined });
  const restore = { type: 'restore', revisionId: there('rev-parse', 'HEAD~1') } as const;
  const command = ['fetch', '--refetch', '--no-filter'];
  expect(await project.do(restore)).toMatchObject({
    type: 'toast.error',
    message: expect.stringContaining(`git ${command.join(' ')}`),
  });
  expect(project.read('plate.scad')).toBe('2');
  project.git(...command);
  await project.do(restore);
  expect(project.read('plate.scad')).toBe('1');
});
