// How a model's parts move, as records. `@zorlen/kinematics` checks, poses and animates them.

/**
 * Rigid links that hang on each other by joints, what drives what, and motions to play back. Points and
 * lengths are in the frame and unit of the vertices that the mechanism moves.
 */
export interface MechanismDocument {
  readonly schemaVersion: 1;
  readonly units: MechanismUnits;
  /** The link that stands still. */
  readonly root: string;
  readonly links: Readonly<Record<string, MechanismLink>>;
  readonly joints: Readonly<Record<string, MechanismJoint>>;
  readonly couplings?: readonly MechanismCoupling[];
  readonly animations?: readonly MechanismAnimation[];
}

export interface MechanismUnits {
  readonly length: 'm' | 'mm';
  readonly angle: 'rad' | 'deg';
}

export interface MechanismLink {
  /** Ids of the delivered geometry's components that move as one. */
  readonly components: readonly string[];
}

/** What a joint lets its child do, seen from its parent. Every coordinate is 0 where the model put the parts. */
export type MechanismJoint = JointPlace &
  (
    | { readonly type: 'fixed' }
    | {
        readonly type: 'revolute' | 'prismatic';
        readonly axis: MechanismVector;
        readonly limits?: MotionLimits;
      }
    | {
        readonly type: 'cylindrical';
        readonly axis: MechanismVector;
        readonly limits?: {
          readonly rotation?: MotionLimits;
          readonly translation?: MotionLimits;
        };
      }
    | {
        readonly type: 'screw';
        readonly axis: MechanismVector;
        readonly handedness: 'left' | 'right';
        /** How far one turn advances. */
        readonly lead: number;
        /** The limits of the joint's angle. */
        readonly limits?: MotionLimits;
      }
    | {
        readonly type: 'spherical';
        /** The limits of each of the joint's three angles, the same to both sides. */
        readonly limits?: MotionLimits;
      }
    | {
        readonly type: 'planar';
        readonly normal: MechanismVector;
        readonly xAxis: MechanismVector;
        readonly limits?: {
          readonly x?: MotionLimits;
          readonly y?: MotionLimits;
          readonly rotation?: MotionLimits;
        };
      }
  );

export interface JointPlace {
  readonly parent: string;
  readonly child: string;
  /** A point on the joint's axis. Joints that turn nothing can do without. */
  readonly origin?: MechanismVector;
}

export type MechanismVector = readonly [x: number, y: number, z: number];

/** A missing bound is open. */
export interface MotionLimits {
  readonly lower?: number;
  readonly upper?: number;
}

/** One degree of freedom that follows another. */
export type MechanismCoupling = {
  readonly driver: string;
  readonly follower: string;
} & (
  | {
      /** Follower units for each driver unit. */
      readonly ratio: number;
      readonly offset?: number;
    }
  | { readonly curve: CouplingCurve }
);

/** One turn of a cam: evenly spaced values of the follower, the first one at 0, the last one joining the first. */
export interface CouplingCurve {
  readonly driverPeriod: number;
  readonly values: readonly number[];
}

export interface MechanismAnimation {
  readonly id: string;
  readonly name?: string;
  /** In seconds, as are the times of the keyframes. */
  readonly duration: number;
  readonly loop?: 'none' | 'repeat' | 'pingPong';
  readonly keyframes: readonly MechanismKeyframe[];
}

export interface MechanismKeyframe {
  readonly time: number;
  /** The coordinates of driving degrees of freedom only. */
  readonly coordinates: Readonly<Record<string, number>>;
}

/** One fault of a mechanism, told to the person who wrote it. */
export interface MechanismIssue {
  readonly code: MechanismIssueCode;
  /** JSON pointer into the checked document; "" is the document itself. */
  readonly path: string;
  readonly message: string;
  /** A sentence on how to mend it, shown after the message. */
  readonly recovery: string;
}

export type MechanismIssueCode =
  | 'CYCLIC_COUPLING'
  | 'CYCLIC_GRAPH'
  | 'DISCONNECTED_LINK'
  | 'DRIVEN_FOLLOWER'
  | 'DUPLICATE_COMPONENT'
  | 'DUPLICATE_ID'
  | 'EXPORT_FAILED'
  | 'INVALID_ANIMATION'
  | 'INVALID_LIMITS'
  | 'INVALID_SHAPE'
  | 'INVALID_UNIT'
  | 'INVALID_VALUE'
  | 'UNKNOWN_COMPONENT'
  | 'UNKNOWN_DEGREE_OF_FREEDOM'
  | 'UNKNOWN_LINK'
  | 'UNSUPPORTED_FRAME'
  | 'UNSUPPORTED_SCHEMA';
