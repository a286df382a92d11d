import type { ActionDigest, ComputeCapability } from '../../contracts/compute.ts';
import type { WorkerState } from '../state.ts';
import type { EvaluationSlot } from './evaluation-slot.ts';

type Publications = Pick<WorkerState, 'pendingBuildPublications'>;

/**
 * Notes which builds are still to be stored. Their snapshots are taken only then, so their handles have to
 * stay until it is done.
 */
export function trackBuildPublication(
  { pendingBuildPublications }: Publications,
  capability: ComputeCapability,
  slot: EvaluationSlot,
): ComputeCapability {
  if (capability.status === 'off') return capability;
  return {
    ...capability,
    async evaluate(evaluation) {
      const result = await capability.evaluate(evaluation);
      if (result.source === 'cache' || !slot.live) return result;
      const { status } = result.publication;
      if (status === 'stored') slot.buildPublication = status;
      if (status === 'deferred') {
        slot.buildPublication ??= 'pending';
        slot.pendingPublications += 1;
        const { actionDigest } = result;
        const waiting = pendingBuildPublications.get(actionDigest) ?? [];
        pendingBuildPublications.set(actionDigest, [...waiting, slot]);
      }
      return result;
    },
  };
}

/** The oldest build that waits under the digest is stored now, or never will be. */
export function settleBuildPublication(
  { pendingBuildPublications }: Publications,
  actionDigest: ActionDigest,
  isStored: boolean,
): void {
  const [slot, ...others] = pendingBuildPublications.get(actionDigest) ?? [];
  if (!slot) return;
  if (others.length > 0) pendingBuildPublications.set(actionDigest, others);
  else pendingBuildPublications.delete(actionDigest);
  slot.pendingPublications -= 1;
  if (isStored) slot.buildPublication = 'stored';
  else if (slot.buildPublication === 'pending' && slot.pendingPublications === 0) {
    slot.buildPublication = undefined;
  }
}
