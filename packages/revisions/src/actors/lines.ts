/*
 * Gathers what a workflow needs to know of a project's lines: its branches and its open conflicts.
 * Local branches are joined by name with the copies known from the connected remote, and those
 * found only there are added without a head. That missing head then decides which branches are
 * looked up in the log of operations, to mark the discarded ones.
 */
import type { RevisionPort } from '../contract/port.ts';
import type { Conflicts } from './conflicts.ts';
import type { Operations } from './operations.ts';
import type { ProjectEffects } from '../workflows/effects.ts';
import type { ListedBranch } from '../workflows/facts.ts';

export function createProjectEffects({
  port,
  conflicts,
  operations,
}: {
  readonly port: Pick<RevisionPort, 'listRefs' | 'listRemotes'>;
  readonly conflicts: Pick<Conflicts, 'listConflicts'>;
  readonly operations: Pick<Operations, 'allEntries'>;
}): ProjectEffects {
  return {
    readLines: async () => ({
      branches: await withDiscarded(await listBranches(port), operations),
      conflicts: await conflicts.listConflicts(),
    }),
  };
}

/** All branches, also those that only the backup has. */
export async function listBranches(
  port: Pick<RevisionPort, 'listRefs' | 'listRemotes'>,
): Promise<ListedBranch[]> {
  const branches: ListedBranch[] = await port.listRefs();
  const remote = (await port.listRemotes()).find(({ isConnected }) => isConnected);
  if (!remote) return branches;
  const prefix = `refs/remotes/${remote.name}/`;
  const copies = new Map(
    (await port.listRefs(prefix)).map(({ name, head }) => [name.slice(prefix.length), head]),
  );
  // Under a remote's refs, HEAD is Git's pointer to the default branch and would be listed as a
  // branch of its own.
  copies.delete('HEAD');
  const here = branches.map(({ name, head }) => {
    const remoteHead = copies.get(name);
    // Taking out each match leaves only the branches that are missing here, so the next list has
    // to be built after this one.
    copies.delete(name);
    return { name, head, onRemote: remoteHead !== undefined, remoteHead };
  });
  const there = Array.from(copies, ([name, remoteHead]) => ({ name, onRemote: true, remoteHead }));
  return [...here, ...there];
}

/**
 * Marks branches that somebody has discarded. They stay in the backup, since others may be at work on them, and count again
 * once anybody has gone on there.
 */
async function withDiscarded(
  branches: readonly ListedBranch[],
  operations: Pick<Operations, 'allEntries'>,
): Promise<readonly ListedBranch[]> {
  // Only a branch without a local head can be marked, so the log needn't be read otherwise.
  if (branches.every(({ head }) => head !== undefined)) return branches;
  const entries = (await operations.allEntries()).toSorted((one, other) => one.at - other.at);
  return branches.map((branch) => {
    const { name, head, remoteHead } = branch;
    if (head !== undefined) return branch;
    // An entry without a new head is a deletion, and is compared by the head it deleted. If a
    // branch was deleted at A and the remote still has A, it is marked; once the remote is at B,
    // that entry no longer matches. A later move to A also outweighs the deletion.
    const last = entries.findLast(
      ({ ref, from, to = from }) => ref === `refs/heads/${name}` && to === remoteHead,
    );
    return last && last.to === undefined ? { ...branch, isDiscarded: true } : branch;
  });
}
