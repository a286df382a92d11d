import type { MechanismDocument, MechanismIssue } from '@zorlen/types';
import { analyzeMechanism, type MechanismRefusal } from './analysis.ts';
import { moveFollowers } from './coordinates.ts';
import { isAtLimit, stopAtLimits } from './limits.ts';
import type { MechanismPlan } from './plan.ts';
import { drivenFollower, unknownDof } from './relations.ts';
import { checkCoordinates } from './shape/check-coordinates.ts';
import { writeTransforms } from './link-transforms.ts';

export interface MechanismPose {
  /**
   * How far each link is displaced from where the model has it: 4 × 4 matrices by columns, in the mechanism's
   * own frame and length unit.
   */
  readonly linkTransforms: Readonly<Record<string, readonly number[]>>;
  /** Every degree of freedom, in document units. */
  readonly coordinates: Readonly<Record<string, number>>;
}

export type PoseResult =
  | MechanismRefusal
  | {
      readonly status: 'posed';
      readonly pose: MechanismPose;
      /** The degrees of freedom that can't go further. */
      readonly atLimit: readonly string[];
    };

/** Moves a mechanism to the given coordinates, or as far as its limits let it. What isn't given stays at 0. */
export function evaluatePose(request: {
  readonly mechanism: MechanismDocument;
  readonly coordinates: Readonly<Record<string, number>>;
}): PoseResult {
  const analysis = analyzeMechanism(request.mechanism);
  if (analysis.status === 'invalid') return analysis;
  const { plan } = analysis;
  const issues = checkRequest(plan, request.coordinates);
  if (issues.length > 0) return { status: 'invalid', issues };

  const coordinates = new Float64Array(plan.degreesOfFreedom.length);
  for (const [id, value] of Object.entries(request.coordinates)) {
    coordinates[plan.dofIndex.get(id)!] = value;
  }
  stopAtLimits(plan, coordinates);
  moveFollowers(plan, coordinates);
  const transforms = new Float64Array(12 * plan.linkIds.length);
  writeTransforms(plan, coordinates, transforms);
  return {
    status: 'posed',
    pose: toPose(plan, coordinates, transforms),
    atLimit: plan.degreesOfFreedom
      .filter((_, dof) => isAtLimit(plan, dof, coordinates[dof]!))
      .map(({ id }) => id),
  };
}

function checkRequest(
  plan: MechanismPlan,
  coordinates: Readonly<Record<string, number>>,
): MechanismIssue[] {
  const drivers = Object.keys(coordinates).flatMap((id) => {
    const dof = plan.dofIndex.get(id);
    if (dof === undefined) return [unknownDof(id, ['coordinates', id])];
    return plan.source[dof] === dof ? [] : [drivenFollower(id, ['coordinates', id], 'set')];
  });
  return [...drivers, ...checkCoordinates(coordinates, ['coordinates'])];
}

function toPose(
  plan: MechanismPlan,
  coordinates: Float64Array,
  transforms: Float64Array,
): MechanismPose {
  const linkTransforms = emptyRecord<number[]>();
  for (const [slot, id] of plan.linkIds.entries()) {
    linkTransforms[id] = toMatrix(transforms, 12 * slot);
  }
  const values = emptyRecord<number>();
  for (const [dof, { id }] of plan.degreesOfFreedom.entries()) values[id] = coordinates[dof]!;
  return { linkTransforms, coordinates: values };
}

/** Without a prototype any id is safe, and a thousand members are set five times as fast. */
function emptyRecord<T>(): Record<string, T> {
  return Object.create(null) as Record<string, T>;
}

function toMatrix(transforms: Float64Array, start: number): number[] {
  const matrix: number[] = [];
  for (let column = start; column < start + 12; column += 3) {
    const last = column === start + 9 ? 1 : 0;
    matrix.push(transforms[column]!, transforms[column + 1]!, transforms[column + 2]!, last);
  }
  return matrix;
}
