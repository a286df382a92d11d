/*
 * Answers a request to move a mechanism with either the reached pose or a refusal in words that
 * tell what could be asked for instead. A named animation is sampled into coordinates, and from
 * there it takes the same path through evaluatePose as coordinates given directly. Both outcomes
 * are plain values told apart by their status.
 */
import { analyzeMechanism, evaluatePose, sampleAnimation } from '@zorlen/kinematics';
import type { MechanismDocument } from '@zorlen/types';

export interface PoseRequest {
  readonly animation?: { readonly id: string; readonly time: number } | undefined;
  /** Positions by degree of freedom, in the mechanism's units. */
  readonly coordinates?: Readonly<Record<string, number>> | undefined;
}

export type PoseOutcome = Pose | { readonly status: 'refused'; readonly message: string };

export interface Pose {
  readonly status: 'posed';
  readonly coordinates: Readonly<Record<string, number>>;
  readonly atLimit: readonly string[];
  readonly linkTransforms: Readonly<Record<string, readonly number[]>>;
}

/** Moves an admitted mechanism, or tells a model what it can ask for. */
export function evaluatePoseRequest(
  mechanism: MechanismDocument,
  { animation: request, coordinates = {} }: PoseRequest,
): PoseOutcome {
  const { animations = [] } = mechanism;
  const animation = request && animations.find(({ id }) => id === request.id);
  if (request && !animation) {
    const offered = animations.map(({ id }) => id).join(', ');
    const clause = offered === '' ? 'it has no animations' : `its animations are ${offered}`;
    return refused(`This model's mechanism has no animation ${request.id}; ${clause}.`);
  }
  // The animation wins when a request has both, and the coordinates are then ignored. A request
  // with neither evaluates the empty record.
  const drivers = animation ? sampleAnimation({ animation, time: request.time }) : coordinates;
  const posed = evaluatePose({ mechanism, coordinates: drivers });
  if (posed.status === 'invalid') {
    // Each message loses its final full stop, because the reasons are joined by semicolons and the
    // sentence gets its own stop below.
    const reasons = posed.issues
      .map(({ path, message }) => `${path} ${message.replace(/\.$/, '')}`)
      .join('; ');
    const ids = driversOf(mechanism).join(', ') || 'none';
    return refused(`${reasons}. Its driver coordinates are ${ids}.`);
  }
  const { coordinates: reached, linkTransforms } = posed.pose;
  return {
    status: 'posed',
    coordinates: { ...reached },
    atLimit: [...posed.atLimit],
    linkTransforms,
  };
}

function refused(message: string): PoseOutcome {
  return { status: 'refused', message };
}

/** The degrees of freedom that follow no other. */
function driversOf(mechanism: MechanismDocument): string[] {
  const analysis = analyzeMechanism(mechanism);
  // The empty list reaches the refusal as "none".
  if (analysis.status === 'invalid') return [];
  const { degreesOfFreedom, followers } = analysis.plan;
  const following = new Set(followers);
  // Followers are positions in degreesOfFreedom, not ids, so the filter must run before the ids
  // are taken.
  return degreesOfFreedom.filter((_, dof) => !following.has(dof)).map(({ id }) => id);
}
