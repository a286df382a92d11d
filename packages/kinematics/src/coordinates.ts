import type { MechanismPlan } from './plan.ts';

/**
 * Sets every follower from the root drivers, which are there already. This takes one pass, since a chain of curves may
 * be as long as the mechanism is large.
 */
export function moveFollowers(plan: MechanismPlan, coordinates: Float64Array): void {
  for (const dof of plan.followers) coordinates[dof] = coordinateValue(plan, coordinates, dof);
}

/** One coordinate in document units, from those that drive it. */
function coordinateValue(plan: MechanismPlan, coordinates: Float64Array, dof: number): number {
  const step = plan.steps[dof];
  if (!step) return plan.gain[dof]! * coordinates[plan.source[dof]!]! + plan.bias[dof]!;
  const driver = coordinates[step.driver]!;
  if ('ratio' in step) return step.ratio * driver + step.offset;
  const { values, period } = step;
  const position = curvePosition(driver, period, values.length);
  const lower = Math.floor(position);
  const value = values[lower]!;
  return value + (position - lower) * (values[(lower + 1) % values.length]! - value);
}

/** Where a driver is among the samples of its curve, which starts again after each period. */
function curvePosition(driver: number, period: number, samples: number): number {
  const turns = driver / period;
  return ((turns - Math.floor(turns)) * samples) % samples; // a hair below 0 rounds to a full turn
}
