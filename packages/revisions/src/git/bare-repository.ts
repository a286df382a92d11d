import { trunk } from '../history/branches.ts';
import { openGitStore } from './store.ts';

/** A repository without files of its own, which others push to. */
export async function createBareRepository(folder: string): Promise<void> {
  const store = openGitStore({ repositoryPath: folder });
  await store.output(['init', '--quiet', '--bare', `--initial-branch=${trunk}`]);
}
