import type { MechanismJoint, MechanismVector } from '@zorlen/types';
import { cross, normalize, scaled } from './vectors.ts';

export interface DegreeOfFreedomSpec {
  /** What the coordinate measures. */
  readonly measure: 'angle' | 'length';
  /** Tells the degrees of freedom of one joint apart. */
  readonly suffix?: string;
  /** The member of the joint's limits that bounds it; without one, the limits themselves do. */
  readonly limitKey?: string;
}

export const jointSpecs: Readonly<Record<MechanismJoint['type'], readonly DegreeOfFreedomSpec[]>> =
  {
    fixed: [],
    revolute: [{ measure: 'angle' }],
    prismatic: [{ measure: 'length' }],
    cylindrical: [
      { measure: 'angle', suffix: 'rotation', limitKey: 'rotation' },
      { measure: 'length', suffix: 'translation', limitKey: 'translation' },
    ],
    screw: [{ measure: 'angle' }],
    spherical: [
      { measure: 'angle', suffix: 'x' },
      { measure: 'angle', suffix: 'y' },
      { measure: 'angle', suffix: 'z' },
    ],
    planar: [
      { measure: 'length', suffix: 'x', limitKey: 'x' },
      { measure: 'length', suffix: 'y', limitKey: 'y' },
      { measure: 'angle', suffix: 'rotation', limitKey: 'rotation' },
    ],
  };

/** "hinge" for a joint with one degree of freedom, "ball.x" for one of several. */
export function dofId(jointId: string, { suffix }: DegreeOfFreedomSpec): string {
  return suffix === undefined ? jointId : `${jointId}.${suffix}`;
}

/** What one degree of freedom does for each unit of its coordinate, in radians and document lengths. */
export interface JointMotion {
  readonly rotation?: MechanismVector;
  readonly translation?: MechanismVector;
}

/** The joint's motions in the order of its type's degrees of freedom. */
export function jointMotions(joint: MechanismJoint): JointMotion[] {
  switch (joint.type) {
    case 'fixed':
      return [];
    case 'revolute':
      return [{ rotation: normalize(joint.axis) }];
    case 'prismatic':
      return [{ translation: normalize(joint.axis) }];
    case 'cylindrical':
      return [{ rotation: normalize(joint.axis) }, { translation: normalize(joint.axis) }];
    case 'screw': {
      const axis = normalize(joint.axis);
      const advance = (joint.handedness === 'right' ? joint.lead : -joint.lead) / (2 * Math.PI);
      return [{ rotation: axis, translation: scaled(axis, advance) }];
    }
    case 'spherical':
      return [{ rotation: [1, 0, 0] }, { rotation: [0, 1, 0] }, { rotation: [0, 0, 1] }];
    case 'planar': {
      const normal = normalize(joint.normal);
      const xAxis = normalize(joint.xAxis);
      return [{ translation: xAxis }, { translation: cross(normal, xAxis) }, { rotation: normal }];
    }
  }
}
