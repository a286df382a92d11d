import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { GitStore } from './store.ts';

/** A folder with files of the repository, as Git lists it. */
export interface Worktree {
  readonly root: string;
  readonly isProject: boolean;
  readonly head?: string;
  /** The full ref. Absent while it is on no branch. */
  readonly branchRef?: string;
}

/** The project folder comes first. */
export async function listGitWorktrees(store: GitStore): Promise<Worktree[]> {
  const listed = await store.text(['worktree', 'list', '--porcelain']);
  return listed.split(/\n\n+/).flatMap((block, index) => {
    const root = fieldOf(block, 'worktree');
    const head = fieldOf(block, 'HEAD');
    const branchRef = fieldOf(block, 'branch');
    if (root === undefined) return [];
    return {
      root,
      isProject: index === 0,
      ...(head !== undefined && !/^0+$/.test(head) && { head }),
      ...(branchRef !== undefined && { branchRef }),
    };
  });
}

function fieldOf(block: string, name: string): string | undefined {
  return new RegExp(`^${name} (.*)$`, 'm').exec(block)?.[1];
}

/** Where Git keeps the index and the state of a checkout. */
export async function adminFolderOf(store: GitStore, root?: string): Promise<string | undefined> {
  if (root === undefined) return store.gitFolder;
  const pointer = await readFile(join(root, '.git'), 'utf8').catch(() => '');
  const named = /^gitdir: (.*)$/m.exec(pointer)?.[1];
  return named === undefined ? undefined : resolve(root, named.trim());
}

/** What a command on this checkout begins with. */
export function placeOf(root?: string): readonly string[] {
  return root === undefined ? [] : ['-C', root];
}
