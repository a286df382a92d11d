/*
 * Puts together the note of origin that a revision carries: its source, its actor, the turn it
 * belongs to and the other runs that held leases at the time. The caller supplies the trigger and
 * the leases, the identity supplies the actor, and the time is taken when the note is made.
 */
import type { CutTrigger, RevisionActor, RevisionProvenance } from '../contract/provenance.ts';
import type { CutOfTurn } from '../workflows/facts.ts';

/** Tells who works here. */
export interface RevisionIdentity {
  resolve(of: {
    readonly runId?: string | undefined;
    readonly trigger: string;
  }): Promise<RevisionActor>;
  readonly via: string;
}

export interface ProvenanceOptions {
  readonly trigger: CutTrigger;
  readonly leaseIds: readonly string[];
  readonly turn?: CutOfTurn | undefined;
  readonly restoredFrom?: string | undefined;
}

export async function provenanceOf(
  identity: RevisionIdentity,
  { trigger, leaseIds, turn, restoredFrom }: ProvenanceOptions,
): Promise<RevisionProvenance> {
  // The turn's own run is left out, as it has its own field. Sorting makes the choice of the first
  // one below independent of the order of the leases.
  const heldRunIds = leaseIds.filter((runId) => runId !== turn?.key.runId).toSorted();
  // What the person had changed before a turn is theirs, and so is what they save beside one.
  const ownRunId = turn?.turnCut === 'result' ? turn.key.runId : undefined;
  // Without a turn, leases b and a ask for the actor of run a. With a turn that isn't a result, no
  // run is passed, even if others hold leases.
  const actor = await identity.resolve({ runId: turn ? ownRunId : heldRunIds[0], trigger });
  return {
    source: sourceOf(trigger, turn, restoredFrom),
    actor,
    capture: trigger,
    via: identity.via,
    ...(turn && {
      runId: turn.key.runId,
      attempt: turn.key.attempt,
      turnCut: turn.turnCut,
      turnId: turn.key.turnId,
    }),
    ...(heldRunIds.length > 0 && { heldRunIds }),
    ...(restoredFrom !== undefined && { restoredFrom }),
    createdAt: Date.now(),
  };
}

function sourceOf(
  trigger: CutTrigger,
  turn: CutOfTurn | undefined,
  restoredFrom: string | undefined,
): RevisionProvenance['source'] {
  // A turn's base falls through to the lines below, so it counts as the user's unless it restores
  // something.
  if (trigger === 'turn' && turn?.turnCut !== 'base') return 'agent';
  if (restoredFrom !== undefined) return 'restore';
  return trigger === 'merge' ? 'merge' : 'user';
}
