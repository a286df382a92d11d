/*
 * Adds to edges the angle and convexity between their two faces, and to edges and wires a
 * judgement of how smoothly they join. An edge has its gap, angle and curvature jump measured by
 * the kernel; a wire measures each joint between neighbouring edges itself and takes the worst of
 * each kind. Both end in judgeContinuity, which holds the measures against tolerances scaled to
 * the size and curvature at hand. The dihedral angle falls back on the normals of the faces where
 * the kernel gives no number.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext } from '../kernel/module.ts';
import { _opts, _renamed, declareOptions } from '../kernel/options.ts';
import { Continuity } from '../values/records.ts';
import { type Vector, _vec } from '../values/vector.ts';
import { type Convexity, SMOOTH, _convexities, _outerAngles } from './convexity.ts';
import { Edge } from './edge.ts';
import { Wire } from './wire.ts';

export interface ContinuityOptions {
  /** Degrees up to which the two sides count as tangent. */
  angleTolerance?: number;
  /** The share of the curvature by which the two sides may differ. */
  curvatureTolerance?: number;
}
declareOptions<ContinuityOptions>('Edge.continuity', 1, ['angleTolerance', 'curvatureTolerance']);
declareOptions<ContinuityOptions>('Wire.continuity', 0, ['angleTolerance', 'curvatureTolerance']);

/**
 * This tells the type checker alone; the members exist at run time once attachMethods below has
 * run, so both lists have to change together.
 */
declare module './edge.ts' {
  interface Edge {
    readonly convexity: Convexity;
    /** Degrees through the material at the middle: 90 on a box, 270 in an inner corner. */
    readonly dihedralAngle: number;
    /** How well the two faces meet, measured at some places along the edge. */
    continuity(samples?: number, options?: ContinuityOptions | null): Continuity;
    /** The convexity as the faces' normals tell it, where the kernel tells no angle. */
    _probedConvexity(at?: number, samples?: number): Convexity;
  }
}

declare module './wire.ts' {
  interface Wire {
    /** How well its edges join. */
    continuity(options?: ContinuityOptions | null): Continuity;
  }
}

function readTolerances(
  name: string,
  options: ContinuityOptions | null | undefined,
): Required<ContinuityOptions> {
  const given = _renamed<ContinuityOptions>(name, options, '0.6.0', {
    angleTol: 'angleTolerance',
    curvatureTol: 'curvatureTolerance',
  });
  _opts(name, given);
  const { angleTolerance = 0.5, curvatureTolerance = 0.01 } = given ?? {};
  return { angleTolerance, curvatureTolerance };
}

attachMethods(Edge, {
  get convexity() {
    return _convexities([this])[0] as Convexity;
  },

  get dihedralAngle() {
    const [outer] = _outerAngles([this]);
    // The kernel's angle runs outside the material: 270 around a box edge leaves 90 within.
    if (typeof outer === 'number') return 360 - outer;
    const [one, other, ...rest] = this.faces();
    if (!one || !other || rest.length > 0) {
      throw new RangeError('dihedralAngle: the edge does not lie between two faces');
    }
    const middle = this.center();
    const turn = one.normalAt(middle).angleTo(other.normalAt(middle));
    // The normals of a box edge are 90 apart, and so are those of an inner corner. The convexity
    // tells them apart: 180 - 90 = 90 for the one, 180 + 90 = 270 for the other.
    return this._probedConvexity(0.5, 1) === 'concave' ? 180 + turn : 180 - turn;
  },

  continuity(samples = 16, options) {
    const { angleTolerance, curvatureTolerance } = readTolerances('Edge.continuity', options);
    const { _e: edge } = this;
    if (!edge) {
      throw new RangeError(
        'continuity: the edge does not lie between two faces (it is a free curve)',
      );
    }
    const count = Math.trunc(samples);
    // Written as a negation so that NaN is refused too. Samples of 2.7 count as 2, while 0.5
    // becomes 0 and throws.
    if (!(count >= 1)) throw new RangeError('continuity: samples must be at least 1');
    const found = kernelCall('continuity', () => ext.edge_continuity(edge, count));
    // The curvature may differ by a share of itself, but a share of nothing would forbid any jump
    // between nearly flat faces, hence the floor. With curvature 0.1 and length 10, the larger of
    // 0.001 and 0.0001 counts.
    return judgeContinuity({
      ...found,
      jumpTolerance: Math.max(curvatureTolerance * found.curvature, 1e-3 / found.length),
      gapTolerance: Math.max(found.tolerance, 1e-7),
      angleTolerance,
    });
  },

  _probedConvexity(at = 0.5, samples = 5) {
    const [one, other, ...rest] = this.faces();
    // An edge without exactly two faces has no angle to probe and passes as convex.
    if (!one || !other || rest.length > 0) return 'convex';
    const turnAt = (fraction: number) => {
      const point = this.pointAt(fraction);
      return one.normalAt(point).angleTo(other.normalAt(point));
    };
    // Faces may touch smoothly at one place and still form a corner elsewhere. Five samples look
    // at 0.1, 0.3, 0.5, 0.7 and 0.9, and the sharpest place is then probed with one sample, so the
    // recursion goes no deeper.
    if (turnAt(at) < SMOOTH) {
      if (samples <= 1) return 'smooth';
      let sharpest = { fraction: 0, turn: -1 };
      for (let sample = 0; sample < samples; sample += 1) {
        const fraction = (sample + 0.5) / samples;
        const turn = turnAt(fraction);
        if (turn >= sharpest.turn) sharpest = { fraction, turn };
      }
      return sharpest.turn < SMOOTH ? 'smooth' : this._probedConvexity(sharpest.fraction, 1);
    }
    const point = this.pointAt(at);
    const step = Math.max(1e-4 * this.length, 1e-9);
    // This direction lies along the first face, square to the edge, but may point off the face or
    // into it. A small step each way settles that: the step that ends farther from the face led
    // off it.
    const aside = one.normalAt(point).cross(this.tangentAt(at)).normalized();
    const offBy = (distance: number) => one.distanceTo(point.add(aside.mul(distance)));
    const intoFace = offBy(step) > offBy(-step) ? aside.neg() : aside;
    // On a box, going from the edge into the top face leads away from the side face's outward
    // normal, so the product is negative and the edge convex.
    return other.normalAt(point).dot(intoFace) < 0 ? 'convex' : 'concave';
  },
});

attachMethods(Wire, {
  continuity(options) {
    const { angleTolerance, curvatureTolerance } = readTolerances('Wire.continuity', options);
    const edges = this._edges;
    // The slice starts at the second edge, so the index points at the one before it. Three edges
    // give two joints, and a third from last to first if closed; a single closed edge is joined to
    // itself.
    const joints = edges.slice(1).map((edge, at) => measureJoint(edges[at]!, edge));
    if (this.isClosed) joints.push(measureJoint(edges.at(-1)!, edges[0]!));
    if (joints.length === 0) {
      throw new RangeError('continuity: the wire has no joints (one open edge)');
    }
    const worst = (measure: 'gap' | 'angle' | 'jump') =>
      joints.reduce((most, joint) => (joint[measure] > most[measure] ? joint : most));
    // The worst gap, angle and jump may come from three different joints, so each keeps its own
    // point.
    const [gap, angle, jump] = [worst('gap'), worst('angle'), worst('jump')];
    const { length } = this;
    const curvature = Math.max(...joints.map((joint) => joint.curvature));
    return judgeContinuity({
      gap: gap.gap,
      angle: angle.angle,
      jump: jump.jump,
      gap_at: gap.point.toArray(),
      angle_at: angle.point.toArray(),
      jump_at: jump.point.toArray(),
      gapTolerance: Math.max(1e-6, 1e-9 * length),
      angleTolerance,
      jumpTolerance: Math.max(curvatureTolerance * curvature, 1e-3 / length),
    });
  },
});

interface Joint {
  readonly point: Vector;
  readonly gap: number;
  readonly angle: number;
  readonly jump: number;
  readonly curvature: number;
}

function measureJoint(before: Edge, after: Edge): Joint {
  const point = before.end;
  // Curvatures are compared as vectors, so a change of side counts: two arcs of radius 10 that
  // form an S have 0.1 each, but a jump of 0.2.
  const [bendBefore, bendAfter] = [curvatureAt(before, 1), curvatureAt(after, 0)];
  return {
    point,
    gap: point.distanceTo(after.start),
    angle: before.tangentAt(1).angleTo(after.tangentAt(0)),
    jump: bendBefore.sub(bendAfter).length,
    curvature: Math.max(bendBefore.length, bendAfter.length),
  };
}

/** A vector towards the centre of curvature, as long as the curvature. */
function curvatureAt(edge: Edge, fraction: number): Vector {
  return _vec(ext.curve_geometry(edge._curve(), edge._param(fraction)).curvature);
}

/** What was measured at a joint, and how much of each still counts as none. */
interface JointMeasures {
  readonly gap: number;
  readonly angle: number;
  readonly jump: number;
  readonly gap_at: readonly number[];
  readonly angle_at: readonly number[];
  readonly jump_at: readonly number[];
  readonly gapTolerance: number;
  readonly angleTolerance: number;
  readonly jumpTolerance: number;
}

function judgeContinuity(joint: JointMeasures): Continuity {
  const { gap, angle, jump } = joint;
  const record = (level: 'G0' | 'G1' | 'G2' | null, point: readonly number[]) =>
    new Continuity(level, gap, angle, jump, _vec(point as never));
  // The order matters, as each level presupposes the one before: sides that don't touch get null,
  // however well their directions agree. The point is where the deciding measure was worst, even
  // when the result is G2.
  if (gap > joint.gapTolerance) return record(null, joint.gap_at);
  if (angle > joint.angleTolerance) return record('G0', joint.angle_at);
  return record(jump <= joint.jumpTolerance ? 'G2' : 'G1', joint.jump_at);
}
