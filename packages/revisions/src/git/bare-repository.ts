import { trunk } from '../history/branches.ts';
import { openGitStore } from './store.ts';

/** A repository without files of its own, which others push to. */
export async function createBareRepository(folder: string): Promise<void> {
  const store = openGitStore({ repositoryPath: folder });
  await store.output(['init', '--quiet', '--bare', `--initial-branch=${trunk}`]);
}

/** Whether a repository lies there that has all of these revisions, whoever it belongs to. */
export async function hasRevisions(folder: string, ids: readonly string[]): Promise<boolean> {
  const command = ['-c', 'safe.directory=*', 'rev-list', '--no-walk', '--quiet', ...ids];
  const store = openGitStore({ repositoryPath: folder });
  const answer = await store.run(command).catch(() => undefined); // it may be a file
  return answer?.exitCode === 0;
}
