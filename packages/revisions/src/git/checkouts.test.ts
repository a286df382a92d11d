import { existsSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createRepository, temporaryFolder } from '../fixtures/git-folder.ts';
import { checkoutIdOfBranch } from './checkouts.ts';
import { createNativeGitRevisionPort } from './port.ts';

test('a branch whose folder was half written when the program was killed gets a new one', async () => {
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=By hand');
  git('branch', 'other');
  const directory = join(temporaryFolder(), 'linked'); // Git tells real paths
  symlinkSync(temporaryFolder(), directory);
  const port = createNativeGitRevisionPort({
    repositoryPath: folder,
    checkouts: { projectId: 'project', directory },
  });
  const id = checkoutIdOfBranch('sha1', 'other');
  git('worktree', 'add', '--quiet', '--no-checkout', join(directory, '.new', id), 'other');

  const { root } = await port.addCheckout({ branch: 'other', fill: async () => undefined });
  expect(root).toBe(join(directory, id));
  expect(existsSync(root)).toBe(true);
  expect(await port.listWorktrees()).toMatchObject([{ id: 'live' }, { id, branch: 'other' }]);
});
