import type { RevisionPort } from '../contract/port.ts';
import { headHereOrInBackup } from '../actors/backup-branches.ts';
import { RevisionPortError } from '../contract/errors.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import type { RevisionFolders, RevisionFoldersOptions } from './revision-folders.ts';

export interface BranchFoldersOptions extends Pick<
  RevisionFoldersOptions,
  'admitFolder' | 'foldersAdmitted'
> {
  readonly port: Pick<RevisionPort, 'readRef' | 'listRemotes'>;
  readonly project: RunningProject;
  readonly revisionFolders: Pick<RevisionFolders, 'open'>;
}

/** Lets people look at the files of other branches, while their own stay as they are. */
export function createBranchFolders({
  port,
  project,
  revisionFolders,
  admitFolder,
  foldersAdmitted,
}: BranchFoldersOptions) {
  /** The folders of agents that pages may build models of, by their checkouts. */
  const admitted = new Map<string, () => void>();
  const withAgents = () =>
    project.state.checkouts.filter(
      ({ kind, leaseRunIds }) => kind === 'linked' && leaseRunIds.length > 0,
    );
  const releaseAllBut = (kept: ReadonlySet<string>) => {
    for (const [checkoutId, release] of admitted) {
      if (!kept.has(checkoutId) && admitted.delete(checkoutId)) release();
    }
  };
  const stop = project.statuses.subscribe(() =>
    releaseAllBut(new Set(withAgents().map(({ id }) => id))),
  );

  return {
    /** The folder in which an agent works on the branch, or else one with what was saved of it last. */
    async open(branch: string): Promise<{ readonly root: string }> {
      const checkout = withAgents().find((one) => one.branch === branch);
      if (checkout) {
        const { id, root } = checkout;
        admitted.getOrInsertComputed(id, () => admitFolder(root));
        await foldersAdmitted?.();
        return { root };
      }
      const head = await headHereOrInBackup(port, branch);
      if (head !== undefined) return revisionFolders.open(head);
      throw new RevisionPortError('UNKNOWN_REVISION', `${branch} has no revision yet.`);
    },

    close(): void {
      stop();
      releaseAllBut(new Set());
    },
  };
}
