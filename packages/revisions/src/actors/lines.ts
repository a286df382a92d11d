import type { RevisionPort } from '../contract/port.ts';
import type { Conflicts } from './conflicts.ts';
import type { ProjectEffects } from '../workflows/effects.ts';
import type { ListedBranch } from '../workflows/facts.ts';

export function createProjectEffects({
  port,
  conflicts,
}: {
  readonly port: Pick<RevisionPort, 'listRefs' | 'listRemotes'>;
  readonly conflicts: Pick<Conflicts, 'listConflicts'>;
}): ProjectEffects {
  return {
    readLines: async () => ({
      branches: await listBranches(port),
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
  copies.delete('HEAD');
  const here = branches.map(({ name, head }) => {
    const remoteHead = copies.get(name);
    copies.delete(name);
    return { name, head, onRemote: remoteHead !== undefined, remoteHead };
  });
  const there = Array.from(copies, ([name, remoteHead]) => ({ name, onRemote: true, remoteHead }));
  return [...here, ...there];
}
