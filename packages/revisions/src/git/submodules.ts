import { join, resolve } from 'node:path';
import { mapInLanes } from '@zorlen/core';
import { liesWithin } from '@zorlen/filesystem/location';
import { realPathOf, textAt } from './files.ts';
import { listRefsBelow } from './refs.ts';
import type { GitStore } from './store.ts';
import { placeOf } from './worktrees.ts';

/** Branches looked at side by side. */
const lookingLanes = 4;

/**
 * Tells submodules from other folders that have a repository of their own, whose files are saved like all others. On a
 * branch that lacks the submodule, its folder stays where it is.
 */
export function createSubmoduleLooks(store: GitStore) {
  const entryIn = async (place: readonly string[], revision: string, folder: string) => {
    const [, type] =
      (await store.textIfAny([...place, 'ls-tree', '--full-tree', revision, '--', folder]))?.split(
        /\s/,
      ) ?? [];
    return type;
  };

  return {
    async isSubmodule(folder: string, root?: string): Promise<boolean> {
      const place = placeOf(root);
      const type = await entryIn(place, 'HEAD', folder);
      if (type !== undefined) return type === 'commit';

      const path = join(root ?? store.repositoryPath, folder);
      const target = /^gitdir: (.*)$/m.exec((await textAt(join(path, '.git'))) ?? '')?.[1];
      if (target !== undefined) {
        const repository = await realPathOf(resolve(path, target.trim()));
        if (liesWithin(repository, await realPathOf(store.gitFolder))) return true;
      }
      const staged = ['--literal-pathspecs', 'ls-files', '--stage', '--', folder];
      if ((await store.textIfAny([...place, ...staged]))?.startsWith('160000')) return true;
      const heads = new Set((await listRefsBelow(store, 'refs/heads')).map(({ head }) => head));
      const types = await mapInLanes([...heads], lookingLanes, (head) => entryIn([], head, folder));
      return types.includes('commit');
    },
  };
}
