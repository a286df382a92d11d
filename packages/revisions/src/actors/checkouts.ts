import type { FileSystemProvider } from '@zorlen/types';
import { RevisionPortError } from '../contract/errors.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import { readHistory } from '../history/listings.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import type { CheckoutEffects, CheckoutHead } from '../workflows/effects.ts';
import type { RevisionRow } from '../contract/history.ts';
import type { Captures } from './captures.ts';
import { createHandles } from './handles.ts';
import type { Leases } from './leases.ts';
import type { Operations } from './operations.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';
import type { Recordable, Recording } from './recording.ts';
import { titleOf } from './titles.ts';

export interface CheckoutEffectsOptions {
  readonly port: Pick<
    RevisionPort,
    | 'listWorktrees'
    | 'gitOperation'
    | 'readRevision'
    | 'writeRevision'
    | 'updateRef'
    | 'readHead'
    | 'readRef'
    | 'log'
    | 'listTags'
    | 'firstParentChanges'
  >;
  readonly captures: Captures;
  readonly recording: Recording;
  readonly leases: Leases;
  readonly operations: Operations;
  readonly identity: RevisionIdentity;
  readonly writerOf: (
    place: CheckoutPlace,
  ) => Required<Pick<FileSystemProvider, 'writeFileChecked'>>;
  readonly warn: (message: string, error: unknown) => void;
}

/** Saves the files of checkouts. */
export function createCheckoutEffects(options: CheckoutEffectsOptions): CheckoutEffects {
  const { port, captures, recording, leases, operations, identity, writerOf, warn } = options;
  const cuts = createHandles<Recordable>('cut');

  const placeOf = async (checkoutId: string): Promise<CheckoutPlace> => {
    const place = (await port.listWorktrees()).find(({ id }) => id === checkoutId);
    if (place) return place;
    throw new RevisionPortError('CHECKOUT_CONFLICT', `No checkout is registered as ${checkoutId}.`);
  };
  const headOf = async ({ branch, baseRevisionId }: CheckoutPlace): Promise<CheckoutHead> => {
    const head = baseRevisionId && (await port.readRevision(baseRevisionId));
    return head ? { branch, revisionId: head.id, treeId: head.receipt.treeId } : { branch };
  };

  return {
    async prepareCut({ checkoutId, changedPaths }, signal) {
      const place = await placeOf(checkoutId);
      const root = place.kind === 'live' ? undefined : place.root;
      const waitFor = await port.gitOperation(root);
      if (waitFor) return { treeId: '', cutId: '', waitFor };
      const tree = await captures.capture(place, changedPaths, signal);
      const recordable = await recording.recordable(tree, place.baseRevisionId);
      const { treeId } = recordable;
      if (place.baseRevisionId === undefined && tree.size === 0) {
        return { treeId, cutId: '', nothingToSave: true };
      }
      return { treeId, cutId: cuts.put(checkoutId, recordable) };
    },

    async writeCut({ cutId, treeId, checkoutId, parents, ...cut }) {
      const { tree, attributesOnDisk } = cuts.take(cutId);
      if (!cut.turn) {
        const lease = (await leases.readLeases()).find((one) => one.checkoutId === checkoutId);
        if (lease) {
          const { chatId, turnId, runId, attempt } = lease;
          return { status: 'held', heldBy: { chatId, turnId, runId, attempt } };
        }
      }
      const provenance = await provenanceOf(identity, cut);
      const receipt = await port.writeRevision({
        tree,
        parents,
        provenance,
        summary: { generated: await titleOf(cut, (revisionId) => rowOnLine(port, revisionId)) },
      });
      const { actor } = provenance;
      operations.noteMinted(receipt.commitId, { kind: cut.trigger, actor });
      if (receipt.treeId !== treeId) {
        throw new RevisionPortError(
          'ENGINE_FAILED',
          `The store recorded tree ${receipt.treeId} for a cut computed as ${treeId}.`,
        );
      }
      if (attributesOnDisk !== undefined) {
        const write = {
          path: attributesFileName,
          data: tree.get(attributesFileName)!,
          preconditions: [{ path: attributesFileName, expected: attributesOnDisk }],
        };
        // Where the person has changed the file meanwhile, the next save owes the lines again.
        await writerOf(await placeOf(checkoutId))
          .writeFileChecked(write)
          .catch((error: unknown) =>
            warn('The recorded attributes file could not be written to the checkout.', error),
          );
      }
      return { status: 'written', revisionId: receipt.commitId };
    },

    async publishHead({ checkoutId, branch, expectedHead, revisionId }) {
      const { status } = await port.updateRef({ name: branch, expectedHead, head: revisionId });
      if (status === 'updated') {
        captures.headSaved(checkoutId, revisionId);
        void operations.recordOperation(branch, expectedHead, revisionId);
      }
      return { status };
    },

    async compareCheckout({ checkoutId, changedPaths }, signal) {
      const place = await placeOf(checkoutId);
      const tree = await captures.capture(place, changedPaths, signal);
      return recording.recordable(tree, place.baseRevisionId);
    },

    readHead: async ({ checkoutId }) => headOf(await placeOf(checkoutId)),

    async checkOperation({ checkoutId }) {
      const place = await placeOf(checkoutId);
      const waitFor = await port.gitOperation(place.kind === 'live' ? undefined : place.root);
      return { ...(await headOf(place)), ...(waitFor && { waitFor }) };
    },
  };
}

/** How far back people mostly look. */
const firstPage = 200;

async function rowOnLine(
  port: CheckoutEffectsOptions['port'],
  revisionId: string,
): Promise<RevisionRow | undefined> {
  const isIt = (row: RevisionRow) => row.revisionId === revisionId;
  const page = await readHistory(port, { limit: firstPage });
  const found = page.find(isIt);
  return found || page.length < firstPage ? found : (await readHistory(port)).find(isIt);
}
