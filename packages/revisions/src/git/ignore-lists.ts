// The ignore rules that stand outside of a project's files: the person's own, those of the repository, and of each checkout
// what goes on being left out.

import { dirname, join } from 'node:path';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { stayingLines, withStayingLines } from '../large-objects/generated-blocks.ts';
import { textAt } from './files.ts';
import { personsFile } from './persons-files.ts';
import type { GitStore } from './store.ts';
import { adminFolderOf } from './worktrees.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';

export type IgnoreLists = ReturnType<typeof createIgnoreLists>;

export function createIgnoreLists(store: GitStore) {
  const shared = join(store.gitFolder, 'info', 'exclude');

  /** Git reads the shared list for every checkout, so all others have a copy with lines of their own. */
  const listOf = async (root: string | undefined): Promise<string> => {
    const admin = root === undefined ? undefined : await adminFolderOf(store, root);
    return admin === undefined ? shared : join(admin, 'info', 'exclude');
  };

  /** What holds in the checkout, the shared list included. */
  const textOf = async (path: string): Promise<string> => {
    const common = (await textAt(shared)) ?? '';
    if (path === shared) return common;
    return withStayingLines(common, stayingLines(await textAt(path)));
  };

  const write = async (path: string, text: string): Promise<void> => {
    if ((await textAt(path)) === text) return;
    await makeRepositoryFolder(dirname(path));
    await writeFileAtomic(path, text);
  };

  const personsList = () => personsFile(store, 'ignore');

  return {
    /** What Git has to be told to follow all rules of the checkout. */
    async optionsFor(root: string | undefined) {
      const setting = `core.excludesFile=${(await personsList()) ?? ''}`;
      const path = await listOf(root);
      const text = await textOf(path);
      const isShared = path === shared || text === (await textAt(shared));
      if (isShared) return { setting, rules: ['--exclude-standard'] };
      await write(path, text);
      const persons = await personsList();
      const isThere = persons !== undefined && (await textAt(persons)) !== undefined;
      const files = [...(isThere ? [persons] : []), path]; // the last one counts most
      const lists = files.map((file) => `--exclude-from=${file}`);
      return { setting, rules: ['--exclude-per-directory=.gitignore', ...lists] };
    },

    /** All these rules in one text, in which the last one counts as it does for Git. */
    async linesFor(root: string | undefined): Promise<string> {
      const persons = await personsList();
      const texts = [
        persons === undefined ? undefined : await textAt(persons),
        await textOf(await listOf(root)),
      ];
      return texts.map((text = '') => text.replace(/(?<!\n)$/, '\n')).join('');
    },

    /** What goes on being left out of the checkout. */
    stayingIn: async (root: string | undefined): Promise<string[]> =>
      stayingLines(await textAt(await listOf(root))),

    async setStaying(root: string | undefined, lines: readonly string[]): Promise<void> {
      const path = await listOf(root);
      await write(path, withStayingLines(await textOf(path), lines));
    },
  };
}
