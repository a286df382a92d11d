import type { MechanismIssue } from '@zorlen/types';
import { moveFollowers } from './coordinates.ts';
import { issue } from './issues.ts';
import type { CouplingPlan, MechanismPlan, MotionPlan } from './plan.ts';

/** Coordinates are the sums of rounded products, all the more once a mechanism was put into another unit. */
const ROUNDING = 1e-9;

/** Reports each coordinate that the couplings put outside its limits where the model has its parts. */
export function checkReference(plan: MechanismPlan): MechanismIssue[] {
  const coordinates = new Float64Array(plan.degreesOfFreedom.length);
  moveFollowers(plan, coordinates);
  return plan.degreesOfFreedom.flatMap(({ id, joint, limitKey }, dof) => {
    const value = coordinates[dof]!;
    const lower = plan.lower[dof]!;
    const upper = plan.upper[dof]!;
    const isWithin = value >= lower - roundingOf(lower) && value <= upper + roundingOf(upper);
    if (Number.isFinite(value) && isWithin) return [];
    return [
      issue(
        'INVALID_LIMITS',
        ['joints', joint, 'limits', ...(limitKey === undefined ? [] : [limitKey])],
        `"${id}" is ${value} at the as-built pose, outside its limits [${lower}, ${upper}].`,
        'Widen the limits, or change the couplings that put it there.',
      ),
    ];
  });
}

/** How far each root driver can go before it, or what is geared to it, meets a limit. All lists go by dof. */
export interface DriverRanges {
  readonly lowest: Float64Array;
  readonly highest: Float64Array;
  /** The dof whose limits narrowed the range last. Where a driver can't move, this one keeps it from moving. */
  readonly narrowedBy: Int32Array;
}

/** Goes by limits that can be turned back to the driver, which those behind a curve can't. */
export function findRanges(plan: MotionPlan & CouplingPlan): DriverRanges {
  const lowest = plan.lower.slice();
  const highest = plan.upper.slice();
  const narrowedBy = Int32Array.from(lowest.keys());
  for (const dof of plan.followers) {
    const gain = plan.gain[dof]!;
    if (gain === 0) continue;
    const turnBack = (bound: number) => {
      const room = bound - plan.bias[dof]!; // a rounding error isn't any: where both ends are 0, nothing moves
      return Math.abs(room) < roundingOf(bound) ? 0 : room / gain;
    };
    const ends = [turnBack(plan.lower[dof]!), turnBack(plan.upper[dof]!)];
    const driver = plan.source[dof]!;
    const from = Math.max(lowest[driver]!, Math.min(...ends));
    const to = Math.min(highest[driver]!, Math.max(...ends));
    if (from > lowest[driver]! || to < highest[driver]!) narrowedBy[driver] = dof;
    lowest[driver] = from;
    highest[driver] = to;
  }
  return { lowest, highest, narrowedBy };
}

export function stopAtLimits(plan: MechanismPlan, coordinates: Float64Array): void {
  for (const [dof, value] of coordinates.entries()) {
    const held = Math.min(Math.max(value, plan.lowest[dof]!), plan.highest[dof]!);
    if (Math.abs(value - held) > roundingOf(held)) coordinates[dof] = held;
  }
}

export function isAtLimit(plan: MechanismPlan, dof: number, value: number): boolean {
  const lower = plan.lower[dof]!;
  const upper = plan.upper[dof]!;
  return value <= lower + roundingOf(lower) || value >= upper - roundingOf(upper);
}

function roundingOf(bound: number): number {
  return ROUNDING * Math.max(1, Math.abs(bound));
}
