/*
 * Rewrites a mechanism for new units and a new frame without changing how it moves. The frame is
 * checked first; then a map from each old degree of freedom to its new name and factor is built.
 * Joint geometry goes through the scales and the matrix, while couplings and animations go through
 * that map, so that they agree on names and signs. The lookups in the map rely on a mechanism that
 * was admitted before.
 */
import type {
  MechanismAnimation,
  MechanismCoupling,
  MechanismDocument,
  MechanismIssue,
  MechanismJoint,
  MechanismUnits,
  MotionLimits,
} from '@zorlen/types';
import { admitMechanism, type MechanismRefusal } from './analysis.ts';
import { issue } from './issues.ts';
import { dofId, jointSpecs, type DegreeOfFreedomSpec } from './joints.ts';
import {
  axisPermutation,
  movePoint,
  rigidityDefect,
  turnVector,
  type Matrix,
  type SignedAxis,
} from './matrices.ts';
import { unitScale } from './unit-scale.ts';
import { scaled } from './vectors.ts';

/** What the numbers of the old document are multiplied by. */
type Scales = Readonly<Record<DegreeOfFreedomSpec['measure'], number>>;

/** What a degree of freedom is called in the new frame, and what its coordinates are multiplied by. */
interface CoordinateChange {
  readonly id: string;
  /**
   * Negative when the axis of a ball joint lands opposite to a new one.
   */
  readonly factor: number;
}
type Changes = ReadonlyMap<string, CoordinateChange>;

const identity: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

/**
 * Expresses an admitted mechanism in other units and in the frame that the matrix maps into. What it moves must
 * have been changed likewise.
 */
export function transformMechanism({
  mechanism,
  units,
  matrix = identity,
}: {
  readonly mechanism: MechanismDocument;
  readonly units: MechanismUnits;
  /** A turn and a shift, 4 × 4 by columns. The shift is in the new length unit. */
  readonly matrix?: Matrix | undefined;
}): MechanismRefusal | { readonly status: 'transformed'; readonly mechanism: MechanismDocument } {
  const axes = axisPermutation(matrix);
  // Has to come before the changes are built: without axes these would keep the names and signs of
  // a ball, which is wrong in a turned frame.
  const issues = checkFrame(mechanism, matrix, axes);
  if (issues.length > 0) return { status: 'invalid', issues };

  const scales: Scales = {
    length: unitScale(mechanism.units.length, units.length),
    angle: unitScale(mechanism.units.angle, units.angle),
  };
  const changes = coordinateChanges(mechanism, scales, axes);
  const joints = mapValues<MechanismJoint>(mechanism.joints, (joint) =>
    transformJoint(joint, scales, matrix),
  );
  // The result is admitted once more, since a number may have left the range of numbers.
  const admission = admitMechanism({
    ...mechanism,
    units,
    joints,
    couplings: mechanism.couplings?.map((coupling) => transformCoupling(coupling, changes)),
    animations: mechanism.animations?.map((animation) => transformAnimation(animation, changes)),
  });
  if (admission.status === 'invalid') return admission;
  return { status: 'transformed', mechanism: admission.mechanism };
}

/**
 * A matrix that isn't rigid gives one issue for the whole document; only a rigid one is held
 * against the spherical joints.
 */
function checkFrame(
  { joints }: MechanismDocument,
  matrix: Matrix,
  axes: readonly SignedAxis[] | undefined,
): MechanismIssue[] {
  const defect = rigidityDefect(matrix);
  if (defect !== undefined) {
    const message = `A mechanism can't be put into this frame: ${defect}.`;
    const recovery = 'Use a matrix that only turns and shifts; the length unit is given apart.';
    return [issue('UNSUPPORTED_FRAME', [], message, recovery)];
  }
  if (axes) return [];
  return Object.entries(joints)
    .filter(([, { type }]) => type === 'spherical')
    .map(([id]) =>
      issue(
        'UNSUPPORTED_FRAME',
        ['joints', id],
        `Spherical joint "${id}" turns about the axes of its frame, which the new frame lacks.`,
        'Use a frame whose axes lie along those of the old one.',
      ),
    );
}

function coordinateChanges(
  { joints }: MechanismDocument,
  scales: Scales,
  axes: readonly SignedAxis[] | undefined,
): Changes {
  const changes = new Map<string, CoordinateChange>();
  for (const [jointId, { type }] of Object.entries(joints)) {
    const specs = jointSpecs[type];
    // For a ball, the index of a degree of freedom doubles as that of its axis, so its specs have
    // to be in the order x, y, z.
    for (const [index, spec] of specs.entries()) {
      // Other joints take their axes along; the turns of a ball are about those of the frame.
      const image = type === 'spherical' ? axes?.[index] : undefined;
      // If old y lies along new −z, ball.y becomes ball.z with the factor −1, and a coordinate of
      // 21 degrees becomes −21.
      changes.set(dofId(jointId, spec), {
        id: dofId(jointId, specs[image?.axis ?? index]!),
        factor: (image?.sign ?? 1) * scales[spec.measure],
      });
    }
  }
  return changes;
}

/**
 * The origin is a point, so it is scaled, then turned and shifted; directions are only turned and
 * keep their length. Handedness stays, since a mirroring matrix was refused.
 */
function transformJoint(joint: MechanismJoint, scales: Scales, matrix: Matrix): object {
  const { origin } = joint;
  return {
    ...joint,
    ...(origin && { origin: movePoint(matrix, scaled(origin, scales.length)) }),
    ...('axis' in joint && { axis: turnVector(matrix, joint.axis) }),
    ...('normal' in joint && {
      normal: turnVector(matrix, joint.normal),
      xAxis: turnVector(matrix, joint.xAxis),
    }),
    ...('lead' in joint && { lead: joint.lead * scales.length }),
    ...('limits' in joint && { limits: transformLimits(joint, scales) }),
  };
}

function transformLimits(
  { type, limits = {} }: Extract<MechanismJoint, { limits?: unknown }>,
  scales: Scales,
): object {
  return mapValues<number | MotionLimits>(limits, (value, key) => {
    const specs = jointSpecs[type];
    // A bound right under limits, such as the upper 400 of a crank, falls back to the measure of
    // the first degree of freedom; a nested range, such as that of x, is looked up by its key.
    const { measure } = specs.find(({ limitKey }) => limitKey === key) ?? specs[0]!;
    if (typeof value === 'number') return value * scales[measure];
    return mapValues<number>(value, (bound) => bound * scales[measure]);
  });
}

function transformCoupling(coupling: MechanismCoupling, changes: Changes): object {
  const driver = changes.get(coupling.driver)!;
  const follower = changes.get(coupling.follower)!;
  const ends = { driver: driver.id, follower: follower.id };
  if ('ratio' in coupling) {
    // The follower is ratio × driver + offset, so the ratio takes both factors and the offset only
    // the follower's. From millimetres to metres, 0.1 becomes 0.0001 and 2 becomes 0.002: a driver
    // at 33 degrees then gives 0.0053 instead of 5.3.
    const ratio = coupling.ratio * (follower.factor / driver.factor);
    return { ...ends, ratio, offset: coupling.offset && coupling.offset * follower.factor };
  }
  const { driverPeriod, values } = coupling.curve;
  // The first sample belongs to driver 0, which a change of sign leaves in place: with a negative
  // driver factor, [0, 10, 60, 5] becomes [0, 5, 60, 10].
  const [first, ...others] = values.map((value) => value * follower.factor);
  return {
    ...ends,
    curve: {
      driverPeriod: driverPeriod * Math.abs(driver.factor),
      // A driver that runs the other way meets the samples in reverse, but still starts at the first.
      values: [first, ...(driver.factor < 0 ? others.toReversed() : others)],
    },
  };
}

function transformAnimation(animation: MechanismAnimation, changes: Changes): MechanismAnimation {
  const keyframes = animation.keyframes.map(({ time, coordinates }) => ({
    time,
    coordinates: Object.fromEntries(
      Object.entries(coordinates).map(([id, value]) => {
        // The coordinates of a ball may trade names, but two never get the same one, so no entry
        // overwrites another.
        const change = changes.get(id)!;
        return [change.id, value * change.factor];
      }),
    ),
  }));
  return { ...animation, keyframes };
}

/**
 * Keeps the keys and their order. The caller vouches for T; nothing checks it here.
 */
function mapValues<T>(record: object, change: (value: T, key: string) => unknown): object {
  const entries: [key: string, value: T][] = Object.entries(record);
  return Object.fromEntries(entries.map(([key, value]) => [key, change(value, key)]));
}
