import type { CutTrigger, RevisionActor } from '../contract/provenance.ts';
import { branchOfRef, fullRefOf } from '../git/refs.ts';
import {
  opsRefs,
  type KnownEntry,
  type OperationLog,
  type OpsEntry,
} from '../records/operation-log.ts';
import type { RevisionIdentity } from './provenance.ts';
import type { RemovedCheckouts } from './removed-checkouts.ts';

/** What is known of a revision that was written here, until a branch moves to it. */
export interface MintedOperation {
  readonly kind: CutTrigger;
  /** The revisions that it took back. */
  readonly undone?: readonly string[] | undefined;
  readonly actor: RevisionActor;
}

const mostNamed = 500; // revisions in one line of the log

export type Operations = ReturnType<typeof createOperations>;

/** Notes each move of a branch. */
export function createOperations(
  log: OperationLog,
  removed: RemovedCheckouts,
  identity: RevisionIdentity,
  computer: string,
  warn: (message: string, error: unknown) => void,
) {
  const minted = new Map<string, MintedOperation>();
  const pending = new Set<Promise<void>>();

  const record = async (
    ref: string,
    from?: string,
    to?: string,
    rewrite: Pick<OpsEntry, 'gone' | 'came'> = {},
  ): Promise<void> => {
    const operation = to === undefined ? undefined : minted.get(to);
    if (to !== undefined) minted.delete(to);
    try {
      const actor = operation?.actor ?? (await identity.resolve({ trigger: 'save' }));
      const entry: OpsEntry = {
        v: 1,
        ref,
        ...(from !== undefined && { from }),
        ...(to !== undefined && { to }),
        kind: operation?.kind ?? 'move',
        ...rewrite,
        actor: actor.id,
        computer,
        at: Date.now(),
      };
      const { undone = [] } = operation ?? {};
      // A line names one revision, as earlier versions on other computers read it.
      const lines = undone.length > 0 ? undone.map((undoes) => ({ ...entry, undoes })) : [entry];
      for (const line of lines) await log.append(actor, line);
      if (from === undefined || to === undefined) {
        await removed.note(branchOfRef(ref)!, to === undefined);
      }
    } catch (error) {
      warn('A move of a branch was not noted.', error);
    }
  };

  return {
    noteMinted(revisionId: string, operation: MintedOperation): void {
      minted.set(revisionId, operation);
    },

    /** Nobody has to wait: the branch has moved already, and a line that is lost harms nothing else. */
    async recordOperation(name: string, from?: string, to?: string): Promise<void> {
      const ref = fullRefOf(name);
      if (!ref.startsWith('refs/heads/')) return;
      const recorded = record(ref, from, to);
      pending.add(recorded);
      await recorded;
      pending.delete(recorded);
    },

    /** Notes that the person has agreed to take revisions out of a branch, so that their other computers do it too. */
    async recordRewrite(
      branch: string,
      { from, to, gone, came }: Required<Pick<OpsEntry, 'from' | 'to' | 'gone' | 'came'>>,
    ): Promise<void> {
      const isShort = gone.length + came.length <= mostNamed; // otherwise the other computers ask
      await record(fullRefOf(branch), from, to, isShort ? { gone, came } : {});
    },

    /** What the person did here, in the order they did it. */
    async entries(): Promise<OpsEntry[]> {
      await Promise.all(pending);
      return log.read(await identity.resolve({ trigger: 'restore' }));
    },

    /** What was done here and, as far as the backup has told of it, on other computers. */
    async allEntries(): Promise<KnownEntry[]> {
      await Promise.all(pending);
      return log.readAll();
    },

    /** Whether the branch that had this checkout was deleted here. */
    async isRemoved(checkoutId: string): Promise<boolean> {
      await Promise.all(pending);
      return removed.has(checkoutId);
    },

    devices: async () => log.devices(await identity.resolve({ trigger: 'merge' })),

    /** Gives this device another name, since a remote has another log under this one. */
    retire: (ref: string) => log.retire(ref.slice(`${opsRefs}/`.length)),

    /** Git found that something is missing. */
    lookAgain: log.lookAgain,

    async settled(): Promise<void> {
      await Promise.all(pending);
    },
  };
}
