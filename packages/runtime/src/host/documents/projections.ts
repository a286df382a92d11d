import type { ActionDigest, ComputeEvaluationResult } from '../../contracts/compute.ts';
import type { KernelRenderResult } from '../../contracts/kernel.ts';
import type { KernelSuccess } from '../../contracts/results.ts';

/** What a view last showed of an evaluation. The same request gets it again. */
export interface Projection {
  /** Names the request. */
  readonly key: string;
  readonly rendered: KernelSuccess<KernelRenderResult>;
}

/** Projections by view and instance. */
export type Projections = Map<string, Projection>;

/** Keeps projections that the result store doesn't have: two copies of a large mesh are one too many. */
export interface ProjectionKeeper {
  keep(
    projections: Projections,
    slot: string,
    projection: Projection,
    computed: ComputeEvaluationResult<unknown> | undefined,
  ): void;
  /** A result that was to be stored later is in the store now, or never will be. */
  settleProjectionRelease(actionDigest: ActionDigest, isHeld: boolean): void;
}

export function createProjectionKeeper(): ProjectionKeeper {
  const waiting = new Map<ActionDigest, (() => void)[]>();
  return {
    keep(projections, slot, projection, computed) {
      if (computed?.source === 'cache' || computed?.publication.status === 'stored') {
        projections.delete(slot); // it showed something else
        return;
      }
      projections.set(slot, projection);
      if (computed?.publication.status !== 'deferred') return;
      const release = () => {
        if (projections.get(slot) === projection) projections.delete(slot);
      };
      const { actionDigest } = computed;
      waiting.set(actionDigest, [...(waiting.get(actionDigest) ?? []), release]);
    },
    settleProjectionRelease(actionDigest, isHeld) {
      const releases = waiting.get(actionDigest) ?? [];
      waiting.delete(actionDigest);
      if (isHeld) for (const release of releases) release();
    },
  };
}
