import type { MechanismIssue } from '@zorlen/types';
import { moveFollowers } from './coordinates.ts';
import { issue } from './issues.ts';
import type { MechanismPlan } from './plan.ts';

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

/** Stops each root driver where it, or what is geared to it, meets a limit. A curve can't be turned back. */
export function stopAtLimits(plan: MechanismPlan, coordinates: Float64Array): void {
  for (const [dof, driver] of plan.source.entries()) {
    const gain = plan.gain[dof]!;
    const bias = plan.bias[dof]!;
    if (gain === 0) continue;
    const value = gain * coordinates[driver]! + bias;
    const held = Math.min(Math.max(value, plan.lower[dof]!), plan.upper[dof]!);
    if (Math.abs(value - held) > roundingOf(held)) coordinates[driver] = (held - bias) / gain;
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
