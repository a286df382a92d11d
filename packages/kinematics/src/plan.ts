import type {
  MechanismCoupling,
  MechanismDocument,
  MechanismJoint,
  MotionLimits,
} from '@zorlen/types';
import { dofId, jointMotions, jointSpecs, type DegreeOfFreedomSpec } from './joints.ts';
import { findRanges, type DriverRanges } from './limits.ts';
import type { PlacedJoint } from './tree.ts';
import { unitScale } from './unit-scale.ts';

export interface DegreeOfFreedom extends DegreeOfFreedomSpec {
  readonly id: string;
  readonly joint: string;
}

/**
 * A checked mechanism in flat lists, so that posing it allocates nothing. Joints stand breadth first from the
 * root, and the degrees of freedom of a joint stand together. A "dof" is the place of a degree of freedom.
 */
export interface MechanismPlan extends JointPlan, MotionPlan, CouplingPlan, DriverRanges {
  readonly mechanism: MechanismDocument;
  readonly degreesOfFreedom: readonly DegreeOfFreedom[];
  readonly dofIndex: ReadonlyMap<string, number>;
}

interface JointPlan {
  /** The root, then the child of each joint. */
  readonly linkIds: readonly string[];
  /** The place of each joint's parent in `linkIds`. */
  readonly jointParent: Int32Array;
  /** The origins of the joints, three numbers each. */
  readonly jointOrigin: Float64Array;
  readonly jointDofStart: Int32Array;
  readonly jointDofCount: Int32Array;
}

/** How coordinates move links. All lists go by dof. */
export interface MotionPlan {
  /** The limits in document units; an open bound is infinite. */
  readonly lower: Float64Array;
  readonly upper: Float64Array;
  /** Takes a coordinate to radians or to the document's length unit. */
  readonly internalScale: Float64Array;
  /** The axes, three numbers each; zeros where nothing turns or shifts. */
  readonly rotationAxis: Float64Array;
  readonly translationAxis: Float64Array;
}

/** How coordinates drive each other. All lists go by dof, except for `followers`. */
export interface CouplingPlan {
  /** 1 where a coordinate is `gain` × that of its `source` + `bias`; 0 where a curve lies between them. */
  readonly linear: Uint8Array;
  readonly gain: Float64Array;
  readonly bias: Float64Array;
  /** The dof that drives the coordinate in the end, by itself or through others. */
  readonly source: Int32Array;
  /** How a coordinate that isn't linear follows the dof that drives it directly. */
  readonly steps: readonly (CouplingStep | undefined)[];
  /** The dofs that follow others, each after the one that drives it. */
  readonly followers: Int32Array;
}

export type CouplingStep = { readonly driver: number } & (
  | { readonly ratio: number; readonly offset: number }
  | { readonly values: readonly number[]; readonly period: number }
);

export function compile(
  mechanism: MechanismDocument,
  joints: readonly PlacedJoint[],
  couplings: readonly MechanismCoupling[],
): MechanismPlan {
  const degreesOfFreedom = joints.flatMap(({ id, joint }) =>
    jointSpecs[joint.type].map((spec) => ({ ...spec, id: dofId(id, spec), joint: id })),
  );
  const dofIndex = new Map(degreesOfFreedom.map(({ id }, dof) => [id, dof]));
  const motions = compileMotions(mechanism, joints, degreesOfFreedom.length);
  const folded = foldCouplings(couplings, dofIndex);
  return {
    mechanism,
    degreesOfFreedom,
    dofIndex,
    ...compileJoints(mechanism.root, joints),
    ...motions,
    ...folded,
    ...findRanges({ ...motions, ...folded }),
  };
}

function compileJoints(root: string, joints: readonly PlacedJoint[]): JointPlan {
  const linkIds = [root, ...joints.map(({ joint }) => joint.child)];
  const slotOf = new Map(linkIds.map((id, slot) => [id, slot]));
  const jointDofCount = Int32Array.from(joints, ({ joint }) => jointSpecs[joint.type].length);
  let dofs = 0;
  return {
    linkIds,
    jointParent: Int32Array.from(joints, ({ joint }) => slotOf.get(joint.parent)!),
    jointOrigin: Float64Array.from(joints.flatMap(({ joint }) => joint.origin ?? [0, 0, 0])),
    jointDofStart: jointDofCount.map((count) => (dofs += count) - count),
    jointDofCount,
  };
}

function compileMotions(
  { units }: MechanismDocument,
  joints: readonly PlacedJoint[],
  count: number,
): MotionPlan {
  const plan = {
    lower: new Float64Array(count),
    upper: new Float64Array(count),
    internalScale: new Float64Array(count),
    rotationAxis: new Float64Array(3 * count),
    translationAxis: new Float64Array(3 * count),
  };
  let dof = 0;
  for (const { joint } of joints) {
    const motions = jointMotions(joint);
    for (const [index, spec] of jointSpecs[joint.type].entries()) {
      const { lower = -Infinity, upper = Infinity } = limitsOf(joint, spec);
      plan.lower[dof] = lower;
      plan.upper[dof] = upper;
      plan.internalScale[dof] = spec.measure === 'angle' ? unitScale(units.angle, 'rad') : 1;
      plan.rotationAxis.set(motions[index]?.rotation ?? [], 3 * dof);
      plan.translationAxis.set(motions[index]?.translation ?? [], 3 * dof);
      dof += 1;
    }
  }
  return plan;
}

function limitsOf(joint: MechanismJoint, { limitKey }: DegreeOfFreedomSpec): MotionLimits {
  const limits = 'limits' in joint ? joint.limits : undefined;
  if (limitKey === undefined) return (limits ?? {}) as MotionLimits;
  return (limits as Readonly<Record<string, MotionLimits>> | undefined)?.[limitKey] ?? {};
}

/** Folds chains of linear couplings into one gain and one bias on the coordinate that drives them all. */
function foldCouplings(
  couplings: readonly MechanismCoupling[],
  dofIndex: ReadonlyMap<string, number>,
): CouplingPlan {
  const count = dofIndex.size;
  const linear = new Uint8Array(count).fill(1);
  const gain = new Float64Array(count).fill(1);
  const bias = new Float64Array(count);
  const source = Int32Array.from({ length: count }, (_, dof) => dof);
  const steps = Array.from<CouplingStep | undefined>({ length: count });
  const followers = Int32Array.from(couplings, ({ follower }) => dofIndex.get(follower)!);
  for (const [index, coupling] of couplings.entries()) {
    const follower = followers[index]!;
    const driver = dofIndex.get(coupling.driver)!;
    const step = stepOf(coupling, driver);
    source[follower] = source[driver]!;
    if (linear[driver] && 'ratio' in step) {
      gain[follower] = step.ratio * gain[driver]!;
      bias[follower] = step.ratio * bias[driver]! + step.offset;
    } else {
      linear[follower] = 0;
      gain[follower] = 0;
      steps[follower] = step;
    }
  }
  return { linear, gain, bias, source, steps, followers };
}

function stepOf(coupling: MechanismCoupling, driver: number): CouplingStep {
  if ('ratio' in coupling) return { driver, ratio: coupling.ratio, offset: coupling.offset ?? 0 };
  const { values, driverPeriod: period } = coupling.curve;
  return { driver, values, period };
}
