/*
 * Checks one joint of a document: its type, the links it names, its origin, the members special to
 * its type, and its limits. The type comes first, since it selects the member checks and the list
 * of motions from jointSpecs that decide everything after it. Past that point all problems are
 * gathered in one list. Links are checked just for being strings, not for being there.
 */
import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { MechanismIssue, MechanismJoint, MechanismVector } from '@zorlen/types';
import { issue, show, unknownKeys, type IssuePath } from '../issues.ts';
import { jointSpecs } from '../joints.ts';
import { dot, normalize } from '../vectors.ts';
import { checkLimits } from './check-limits.ts';
import { areFinite, isPositive } from './numbers.ts';

type JointType = MechanismJoint['type'];
type MemberCheck = (value: unknown, path: IssuePath) => MechanismIssue[];

/** What a joint of each type has besides its place and its limits. */
const memberChecks: Readonly<Record<JointType, Readonly<Record<string, MemberCheck>>>> = {
  fixed: {},
  revolute: { axis: checkDirection },
  prismatic: { axis: checkDirection },
  cylindrical: { axis: checkDirection },
  screw: { axis: checkDirection, handedness: checkHandedness, lead: checkLead },
  spherical: {},
  planar: { normal: checkDirection, xAxis: checkDirection },
};

/** The cosine that still counts as a right angle. Axes that were turned or rounded aren't exact. */
const RIGHT_ANGLE_TOLERANCE = 1e-4;

export function checkJoint(joint: unknown, path: IssuePath): MechanismIssue[] {
  if (!isPlainRecord(joint)) {
    const message = 'A joint must be an object { type, parent, child, origin, … }.';
    return [issue('INVALID_SHAPE', path, message, 'Say what the joint joins, and how it moves.')];
  }
  const { type, parent, child, origin, limits } = joint;
  // Without a known type neither the allowed members nor the motions can be looked up, so nothing
  // else is reported.
  if (!isJointType(type)) {
    const message = `Joint type ${show(type)} is not supported.`;
    const recovery = `Use one of ${Object.keys(jointSpecs).join(', ')}.`;
    return [issue('INVALID_SHAPE', [...path, 'type'], message, recovery)];
  }
  // The table does two jobs: its names extend the allowed keys, and its functions check the
  // values. A member added there is accepted and checked at once, and a missing one reaches its
  // check as undefined.
  const checks = Object.entries(memberChecks[type]);
  const members = ['type', 'parent', 'child', 'origin', ...checks.map(([name]) => name)];
  // A joint without motions has nothing to limit, so its limits are reported as an unknown key
  // instead of being checked.
  const isMoving = jointSpecs[type].length > 0;
  return [
    ...unknownKeys(joint, isMoving ? [...members, 'limits'] : members, path),
    ...checkLinkId(parent, [...path, 'parent']),
    ...checkLinkId(child, [...path, 'child']),
    ...checkOrigin(origin, type, [...path, 'origin']),
    ...checks.flatMap(([name, check]) => check(joint[name], [...path, name])),
    ...(type === 'planar' ? checkRightAngle(joint, path) : []),
    ...(isMoving ? checkJointLimits(limits, type, [...path, 'limits']) : []),
  ];
}

function isJointType(type: unknown): type is JointType {
  // Object.hasOwn keeps inherited names such as "toString" from passing as a joint type.
  return typeof type === 'string' && Object.hasOwn(jointSpecs, type);
}

function checkLinkId(id: unknown, path: IssuePath): MechanismIssue[] {
  if (typeof id === 'string') return [];
  const message = `A joint must name a link here; got ${show(id)}.`;
  return [issue('INVALID_SHAPE', path, message, 'Give the id of a link.')];
}

function checkOrigin(origin: unknown, type: JointType, path: IssuePath): MechanismIssue[] {
  const isTurning = jointSpecs[type].some(({ measure }) => measure === 'angle');
  // A pure slide is the same wherever its axis lies, so it may leave the origin out; a turn
  // depends on it. An origin that is given must be valid either way.
  if (isVector(origin) || (origin === undefined && !isTurning)) return [];
  const message = `An origin must be three finite numbers; got ${show(origin)}.`;
  const recovery = "Give a point on the joint's axis, where the model has its parts.";
  return [issue('INVALID_VALUE', path, message, recovery)];
}

function checkDirection(value: unknown, path: IssuePath): MechanismIssue[] {
  if (isDirection(value)) return [];
  const message = `A direction must be three finite numbers that are not all 0; got ${show(value)}.`;
  return [issue('INVALID_VALUE', path, message, 'Give a direction such as [0, 0, 1].')];
}

function checkHandedness(value: unknown, path: IssuePath): MechanismIssue[] {
  if (value === 'left' || value === 'right') return [];
  const message = `Handedness ${show(value)} is not left or right.`;
  return [issue('INVALID_VALUE', path, message, 'Most screws are "right".')];
}

function checkLead(value: unknown, path: IssuePath): MechanismIssue[] {
  // The sign of the motion comes from the handedness alone: with lead 2, half a turn moves a
  // left-handed screw by -1.
  if (isPositive(value)) return [];
  const message = `Lead must be positive and finite; got ${show(value)}.`;
  const recovery = 'Give the length that one turn advances; the handedness says which way.';
  return [issue('INVALID_VALUE', path, message, recovery)];
}

function checkRightAngle({ normal, xAxis }: PlainRecord, path: IssuePath): MechanismIssue[] {
  // A bad direction was already reported by its own check, and normalizing it here could give no
  // meaningful angle.
  if (!isDirection(normal) || !isDirection(xAxis)) return [];
  // Both are brought to length 1 first, so the product is the cosine whatever their lengths. For
  // the normal [0, 0, 2], an xAxis of [0, 1, 0.00005] passes, while [0, 1, 0.001] has a cosine of
  // about 0.001 and is refused.
  if (Math.abs(dot(normalize(normal), normalize(xAxis))) <= RIGHT_ANGLE_TOLERANCE) return [];
  const message = 'The x axis of a planar joint must lie in its plane.';
  const recovery = 'Give an xAxis that is perpendicular to the normal.';
  return [issue('INVALID_VALUE', [...path, 'xAxis'], message, recovery)];
}

function checkJointLimits(limits: unknown, type: JointType, path: IssuePath): MechanismIssue[] {
  // Motions without a limitKey add nothing. If no key is left, the bounds stand directly in
  // limits; otherwise limits holds one { lower, upper } for each key.
  const keys = jointSpecs[type].flatMap(({ limitKey }) => limitKey ?? []);
  if (keys.length === 0) return checkLimits(limits, path, { isSymmetric: type === 'spherical' });
  if (limits === undefined) return [];
  if (!isPlainRecord(limits)) {
    const message = `Limits of a ${type} joint must be an object { ${keys.join(', ')} }.`;
    const recovery = 'Give each motion that has limits its own { lower, upper }.';
    return [issue('INVALID_LIMITS', path, message, recovery)];
  }
  // Each key may be left out, as checkLimits takes undefined for no limits.
  return [
    ...unknownKeys(limits, keys, path),
    ...keys.flatMap((key) =>
      checkLimits(getOwn(limits, key), [...path, key], { isSymmetric: false }),
    ),
  ];
}

function isVector(value: unknown): value is MechanismVector {
  return Array.isArray(value) && value.length === 3 && areFinite(value);
}

function isDirection(value: unknown): value is MechanismVector {
  if (!isVector(value)) return false;
  const length = Math.hypot(...value);
  // Finite numbers can still have an infinite length: [1.7e308, 1.7e308, 0] overflows and couldn't
  // be scaled to length 1.
  return length > 0 && length < Infinity;
}
