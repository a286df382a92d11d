/*
 * Checks how couplings are built: each ties a follower to a driver, either by a ratio with an
 * optional offset or by a sampled curve. The presence of a curve decides which of the two forms a
 * coupling is held to. Whether driver and follower exist, and whether couplings form a circle,
 * isn't looked at here.
 */
import { isPlainRecord } from '@zorlen/core';
import type { MechanismIssue } from '@zorlen/types';
import { issue, show, unknownKeys, type IssuePath } from '../issues.ts';
import { areFinite, isPositive } from './numbers.ts';

export function checkCouplingShapes(couplings: unknown): MechanismIssue[] {
  if (couplings === undefined) return [];
  if (!Array.isArray(couplings)) {
    const recovery = 'List the couplings, or leave the member out.';
    return [issue('INVALID_SHAPE', ['couplings'], 'Couplings must be an array.', recovery)];
  }
  return Array.from(couplings, (coupling: unknown, index) =>
    checkCoupling(coupling, ['couplings', index]),
  ).flat();
}

function checkCoupling(coupling: unknown, path: IssuePath): MechanismIssue[] {
  if (
    !isPlainRecord(coupling) ||
    typeof coupling['driver'] !== 'string' ||
    typeof coupling['follower'] !== 'string'
  ) {
    return [
      issue(
        'INVALID_SHAPE',
        path,
        'A coupling must be an object { driver, follower, ratio, offset? } or { driver, follower, curve }.',
        'Name the degree of freedom that drives and the one that follows.',
      ),
    ];
  }
  const { ratio, offset, curve } = coupling;
  // Any value but undefined selects the curve form, so a null curve is reported as a bad curve. A
  // ratio or offset next to a curve is then an unknown key, as the two forms can't be mixed.
  if (curve !== undefined) {
    return [
      ...unknownKeys(coupling, ['driver', 'follower', 'curve'], path),
      ...checkCurve(curve, [...path, 'curve']),
    ];
  }
  const issues = unknownKeys(coupling, ['driver', 'follower', 'ratio', 'offset'], path);
  // A missing ratio fails here too, since undefined isn't finite. With 0 the follower would stand
  // still wherever its driver went.
  if (!Number.isFinite(ratio) || ratio === 0) {
    const message = `Coupling ratio must be finite and non-zero; got ${show(ratio)}.`;
    const recovery = 'Say how far the follower moves for each unit of its driver.';
    issues.push(issue('INVALID_VALUE', [...path, 'ratio'], message, recovery));
  }
  if (offset !== undefined && !Number.isFinite(offset)) {
    const message = `Coupling offset must be finite; got ${show(offset)}.`;
    const recovery = 'Say where the follower is when its driver is at 0, or leave it out.';
    issues.push(issue('INVALID_VALUE', [...path, 'offset'], message, recovery));
  }
  return issues;
}

function checkCurve(curve: unknown, path: IssuePath): MechanismIssue[] {
  // Without an array of values there is nothing more to measure, so this is the one issue given
  // for the curve.
  if (!isPlainRecord(curve) || !Array.isArray(curve['values'])) {
    const message = 'A coupling curve must be an object { driverPeriod, values: number[] }.';
    const recovery = "Sample the follower evenly over one period of the driver's motion.";
    return [issue('INVALID_SHAPE', path, message, recovery)];
  }
  const { driverPeriod } = curve;
  const values: unknown[] = curve['values'];
  const issues = unknownKeys(curve, ['driverPeriod', 'values'], path);
  if (!isPositive(driverPeriod)) {
    const message = `Curve driverPeriod must be positive and finite; got ${show(driverPeriod)}.`;
    const recovery = 'Say after which distance of the driver the curve begins again.';
    issues.push(issue('INVALID_VALUE', [...path, 'driverPeriod'], message, recovery));
  }
  // The samples are spread evenly over the period, and the last leads back to the first, which
  // therefore isn't repeated at the end: 0, 10, 20, 30 over 360 are 90 apart. A single sample
  // would describe no motion.
  if (values.length < 2 || !areFinite(values)) {
    const message = `Curve values must be at least two finite numbers; got ${values.length} entries.`;
    const recovery = 'Give the samples as plain numbers.';
    issues.push(issue('INVALID_VALUE', [...path, 'values'], message, recovery));
  }
  return issues;
}
