// Most branches have no merges since they left each other. Then a few commits tell what Git would have to be started for.

import { join } from 'node:path';
import type { CommitObject } from '../objects/commit.ts';
import { readCommit } from './commits.ts';
import { existsAt } from './files.ts';
import type { GitStore } from './store.ts';

/** Each commit has to be read before the next is known, so for more of them Git is quicker. */
const longestLine = 32;

/** The commits since the base. Nothing where there is a merge among them, or too many. */
export async function commitsSince(
  store: GitStore,
  head: string,
  base: string,
): Promise<Map<string, CommitObject> | undefined> {
  if (await hasOtherParents(store)) return undefined;
  const commits = new Map<string, CommitObject>();
  for (let id = head; id !== base;) {
    const commit = await readCommit(store, id);
    const parent = onlyParentOf(commit);
    if (!commit || parent === undefined || commits.size === longestLine) return undefined;
    commits.set(id, commit);
    id = parent;
  }
  return commits;
}

/** The commit that both have gone on from. Nothing where there is a merge since then, or it is too far away. */
export async function forkOf(
  store: GitStore,
  one: string,
  other: string,
): Promise<string | undefined> {
  if (await hasOtherParents(store)) return undefined;
  const [ours, theirs] = [new Set([one]), new Set([other])];
  let [here, there]: (string | undefined)[] = [one, other];
  for (let steps = 0; steps < longestLine && (here ?? there) !== undefined; steps += 1) {
    if (here !== undefined && theirs.has(here)) return here;
    if (there !== undefined && ours.has(there)) return there;
    const commits = [here, there].map(async (id) => id && readCommit(store, id));
    [here, there] = (await Promise.all(commits)).map((commit) => onlyParentOf(commit || undefined));
    if (here !== undefined) ours.add(here);
    if (there !== undefined) theirs.add(there);
  }
  return undefined;
}

/** In a copy without the whole history, commits name parents that Git doesn't count. So they may where it has grafts. */
async function hasOtherParents({ gitFolder }: GitStore): Promise<boolean> {
  const lists = ['shallow', 'info/grafts'].map((name) => existsAt(join(gitFolder, name)));
  return (await Promise.all(lists)).includes(true);
}

function onlyParentOf(commit: CommitObject | undefined): string | undefined {
  return commit?.parents.length === 1 ? commit.parents[0] : undefined;
}
