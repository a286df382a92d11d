import { RevisionPortError } from '../contract/errors.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import type { LeaseRecord } from '../records/lease.ts';
import type { RegistryEffects } from '../workflows/effects.ts';
import type { CheckoutRecord } from '../workflows/facts.ts';
import type { Leases } from './leases.ts';

export interface RegistryEffectsOptions {
  readonly port: Pick<RevisionPort, 'listWorktrees' | 'readRevision'> &
    Partial<Pick<RevisionPort, 'addCheckout' | 'removeCheckout'>>;
  readonly leases: Leases;
}

/** Reads and changes the list of a project's checkouts. */
export function createRegistryEffects({ port, leases }: RegistryEffectsOptions): RegistryEffects {
  const refuse = () => {
    const reason = 'Branches can’t have folders of their own yet.';
    throw new RevisionPortError('UNSUPPORTED_OPERATION', reason);
  };
  const recordOf = async (
    place: CheckoutPlace,
    all: readonly LeaseRecord[],
  ): Promise<CheckoutRecord> => {
    const { id, projectId, root, kind, branch, baseRevisionId } = place;
    const head = baseRevisionId && (await port.readRevision(baseRevisionId));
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
      return { checkouts: await Promise.all(places.map((place) => recordOf(place, all))) };
    },
    async addCheckout({ branch, from }) {
      const add = port.addCheckout ?? refuse;
      const place = await add({ branch, ...(from !== undefined && { from }) });
      return { checkout: await recordOf(place, []) };
    },
    async removeCheckout({ id }) {
      await (port.removeCheckout ?? refuse)(id);
    },
    retireLease: ({ key }) => leases.retireLease(key),
  };
}
