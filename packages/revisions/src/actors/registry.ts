/*
 * Joins the port's worktrees with the stored leases into checkout records, and adds or removes
 * checkouts. Adding goes through the branch's order and lock, and removal through the tree writes,
 * before either reaches the port. Nothing is cached here, so each answer is built from what the
 * port and the leases say at that moment.
 */
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import type { LeaseRecord } from '../records/lease.ts';
import type { RegistryEffects } from '../workflows/effects.ts';
import type { CheckoutRecord } from '../workflows/facts.ts';
import type { BranchPlaces } from './branch-places.ts';
import type { Leases } from './leases.ts';
import type { TreeWrites } from './tree-writes.ts';

export interface RegistryEffectsOptions {
  readonly port: Pick<
    RevisionPort,
    'listWorktrees' | 'readRevision' | 'addCheckout' | 'removeCheckout'
  >;
  readonly branchPlaces: Pick<BranchPlaces, 'inOrder' | 'placeOn' | 'whileLocked'>;
  readonly leases: Leases;
  /** Writes the files of a revision into an empty folder. */
  readonly fillCheckout: (root: string, revisionId: string) => Promise<void>;
  readonly treeWrites: Pick<TreeWrites, 'whileSaved'>;
}

/** Reads and changes the list of a project's checkouts. */
export function createRegistryEffects(options: RegistryEffectsOptions): RegistryEffects {
  const { port, branchPlaces, leases, fillCheckout: fill, treeWrites } = options;
  const recordOf = async (
    place: CheckoutPlace,
    all: readonly LeaseRecord[],
  ): Promise<CheckoutRecord> => {
    const { id, projectId, root, kind, branch, baseRevisionId } = place;
    // A checkout without a base revision, or with one that the port doesn't find, gets a record
    // without the two head fields.
    const head = baseRevisionId && (await port.readRevision(baseRevisionId));
    // Two runs of one chat give two run ids, but one chat id.
    const here = all.filter(({ checkoutId }) => checkoutId === id);
    return Object.freeze({
      id,
      projectId,
      root,
      kind,
      ...(branch !== undefined && { branch }),
      ...(head && { headRevisionId: head.id, headTreeId: head.receipt.treeId }),
      leaseRunIds: here.map(({ runId }) => runId),
      leaseChatIds: [...new Set(here.map(({ chatId }) => chatId))],
    });
  };

  return {
    async readRegistry() {
      const places = await port.listWorktrees();
      // Each save reads them again, and names the one that can't be read.
      const all = await leases.readLeases().catch(() => []);
      // If the leases couldn't be read, the checkouts still come, with empty run and chat lists.
      return { checkouts: await Promise.all(places.map((place) => recordOf(place, all))) };
    },
    async addCheckout({ branch, from }) {
      const add = () => port.addCheckout({ branch, fill, ...(from !== undefined && { from }) });
      // The look for an existing place comes first within the branch's turn. Where there is one,
      // it is returned and nothing is added.
      const place = await branchPlaces.inOrder(
        branch,
        async () =>
          (await branchPlaces.placeOn(branch)) ?? (await branchPlaces.whileLocked(branch, add)),
      );
      return { checkout: await recordOf(place, await leases.readLeases()) };
    },
    async removeCheckout({ id }) {
      // An id that is no longer listed is passed over, so a repeated removal ends quietly.
      const isThere = (await port.listWorktrees()).some((place) => place.id === id);
      if (isThere) await treeWrites.whileSaved(id, 'the removal', () => port.removeCheckout(id));
    },
    retireLease: ({ key }) => leases.retireLease(key),
  };
}
