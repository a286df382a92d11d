import { bringBranch } from '../actors/backup-branches.ts';
import { agentOn } from '../actors/branch-places.ts';
import type { Leases } from '../actors/leases.ts';
import type { Operations } from '../actors/operations.ts';
import type { RevisionPort } from '../contract/port.ts';
import { checkoutIdOfBranch } from '../git/checkouts.ts';
import { askToRemoveCheckout, type CheckoutRemoval } from '../workflows/remove-checkout.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import type { PageView } from './page-view.ts';
import type { SaveCheckout } from './saves.ts';

export interface BranchCheckoutsOptions {
  readonly project: RunningProject;
  readonly port: Pick<
    RevisionPort,
    'describe' | 'listRemotes' | 'listWorktrees' | 'readRef' | 'updateRef'
  >;
  readonly operations: Pick<Operations, 'recordOperation'>;
  readonly leases: Pick<Leases, 'readLeases'>;
  readonly saveCheckout: SaveCheckout;
  readonly pages: Pick<PageView, 'tell'>;
}

/**
 * The folder of a branch is there for the agents that work in it. Without them, it is put away, and the person reaches the
 * branch from the project folder.
 */
export function createBranchCheckouts(options: BranchCheckoutsOptions) {
  const { project, port, operations, saveCheckout, pages } = options;

  const remove = async (removal: CheckoutRemoval): Promise<string | undefined> => {
    const isThere = (await port.listWorktrees()).some(({ id }) => id === removal.checkoutId);
    if (isThere) await saveCheckout(removal.checkoutId, 'close');
    return askToRemoveCheckout(project, removal);
  };

  const inUse = new Set(project.state.checkouts.map(({ id }) => id));
  const putAwayUnused = () => {
    for (const { id, kind, leaseRunIds } of project.state.checkouts) {
      if (leaseRunIds.length > 0) inUse.add(id);
      else if (kind === 'linked' && inUse.delete(id)) void remove({ checkoutId: id });
    }
  };
  putAwayUnused(); // what an earlier host has left
  const stop = project.statuses.subscribe(putAwayUnused);

  return {
    async idOf(branch: string): Promise<string> {
      // Whoever chooses a branch for a chat wants it here, also one that was deleted here before.
      await bringBranch(port, operations, branch);
      const { objectFormat } = await port.describe();
      return checkoutIdOfBranch(objectFormat, branch);
    },

    remove,

    async switchTo(request: { readonly requestId: string; readonly branch: string }) {
      const { requestId, branch } = request;
      const folder = project.state.checkouts.find(
        (one) => one.kind === 'linked' && one.branch === branch && one.leaseRunIds.length === 0,
      );
      const problem = folder && (await remove({ checkoutId: folder.id }));
      if (folder && problem !== undefined) {
        // The window shows the project folder alone, and the branch's files are in the other one.
        const leases = await options.leases.readLeases();
        const reason = leases.some(({ checkoutId }) => checkoutId === folder.id)
          ? agentOn(branch).message
          : `${branch} is open in ${folder.root}. ${problem}`;
        return pages.tell({ type: 'switchRefused', requestId, branch, reason });
      }
      project.send({ type: 'switch', requestId, branch });
    },

    stop,
  };
}
