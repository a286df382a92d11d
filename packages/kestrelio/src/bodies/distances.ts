import type { NearestPair } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import { _warn } from '../kernel/warnings.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { Shape } from '../topology/shape.ts';
import { Vertex, _point } from '../topology/vertex.ts';
import { Wire } from '../topology/wire.ts';
import { _formatG, _typeName } from '../values/text.ts';
import { type PointLike, type Vector, _vec } from '../values/vector.ts';
import { _Body } from '../topology/body.ts';

/** The nearest points of a body and another shape. */
export class ClosestPoints {
  readonly point: Vector;
  readonly otherPoint: Vector;
  readonly distance: number;
  /** The body's face at `point`; at an edge, one of those that meet there. */
  readonly face: Face | null;
  /** The other shape's face at `otherPoint`; none on an edge or a wire. */
  readonly otherFace: Face | null;

  constructor(
    point: Vector,
    otherPoint: Vector,
    distance: number,
    face: Face | null = null,
    otherFace: Face | null = null,
  ) {
    this.point = point;
    this.otherPoint = otherPoint;
    this.distance = distance;
    this.face = face;
    this.otherFace = otherFace;
  }
}

declare module '../topology/body.ts' {
  interface _Body {
    /**
     * The distance to a point, a body, a face, an edge or a wire: 0 where bodies touch or overlap. From
     * inside, it is the distance to the nearest wall.
     */
    distanceTo(other: PointLike | Shape): number;
    /** Where this body and a body, a face, an edge or a wire come closest. */
    closestPoints(other: Shape): ClosestPoints;
  }
}

attachMethods(_Body, {
  distanceTo(other) {
    if (other instanceof Face || other instanceof Edge || other instanceof Wire) {
      return this.closestPoints(other).distance;
    }
    if (other instanceof Shape && other._isBody()) return _bodyDistance(this, other);
    if (other instanceof Shape && !(other instanceof Vertex)) {
      throw new TypeError(
        `distanceTo takes a point, a body, a face, an edge or a wire, not a ${_typeName(other)}`,
      );
    }
    const point = _point(other as PointLike | Vertex).toArray();
    return kernelCall('distance', () => ext.nearest_point(this._brep, point)).distance;
  },

  closestPoints(other) {
    if (other instanceof Face) {
      const sheet = other.toShell();
      try {
        const { point, otherPoint, distance, face } = _nearestBodies(this, sheet);
        return new ClosestPoints(point, otherPoint, distance, face, other);
      } finally {
        sheet.dispose();
      }
    }
    if (other instanceof Edge || other instanceof Wire) return _curveDistance(this, other);
    if (other instanceof Shape && other._isBody()) return _nearestBodies(this, other);
    throw new TypeError(
      `closestPoints takes a body, a face, an edge or a wire, not a ${_typeName(other)}`,
    );
  },
});

export function _bodyDistance(a: _Body, b: _Body): number {
  return _nearestBodies(a, b).distance;
}

export function _nearestBodies(a: _Body, b: _Body): ClosestPoints {
  requireFaces(a);
  requireFaces(b);
  const found = kernelCall('distance', () => ext.nearest_bodies(a._brep, b._brep));
  return new ClosestPoints(
    _vec(found.a),
    _vec(found.b),
    found.distance,
    found.face_a && new Face(a, found.face_a),
    found.face_b && new Face(b, found.face_b),
  );
}

/**
 * The closest points of a body and a curve: from the best of some evenly spread places on each edge,
 * the kernel goes on to the nearest ones.
 */
export function _curveDistance(
  body: _Body,
  curve: Edge | Wire,
  samples = 64,
  seeds = 4,
): ClosestPoints {
  requireFaces(body);
  let best: (NearestPair & { readonly gain: number }) | undefined;
  for (const edge of curve.edges()) {
    const [from, to] = edge._range();
    for (const seed of seedsOn(body, edge, samples, seeds)) {
      const found = kernelCall('distanceTo', () =>
        ext.nearest_curve_points(body._brep, edge._curve(), from, to, seed),
      );
      if (!best || found.distance < best.distance) best = found;
    }
  }
  const { distance, gain, a, b, face_a: face } = best!;
  const scale = Math.max(body._looseBox().diagonal, curve.bbox().diagonal, 1);
  if (gain > 1e-9 * scale) {
    _warn(
      `distanceTo: the nearest points did not settle; the distance ${_formatG(distance)} may be too large (the last step still gained ${gainText(gain)})`,
    );
  }
  const settled = distance <= 1e-12 * scale ? 0 : distance;
  return new ClosestPoints(_vec(a), _vec(b), settled, face && new Face(body, face), null);
}

/** The parameters of the samples that lie nearest to the body, no two of them neighbours. */
function seedsOn(body: _Body, edge: Edge, samples: number, count: number): number[] {
  const [from, to] = edge._range();
  const step = (to - from) / samples;
  const curve = edge._curve();
  const nearestFirst = Array.from({ length: samples + 1 }, (_, at) => {
    const parameter = at === samples ? to : from + at * step;
    const point = k.curve_evaluate(curve, parameter);
    return { parameter, distance: ext.nearest_point(body._brep, point).distance };
  }).toSorted((one, other) => one.distance - other.distance || one.parameter - other.parameter);
  const seeds: number[] = [];
  for (const { parameter } of nearestFirst) {
    if (seeds.length === count) break;
    // A neighbour's parameter may come out a rounding error farther than a step.
    if (seeds.every((seed) => Math.abs(seed - parameter) > step * (1 + 1e-9)))
      seeds.push(parameter);
  }
  return seeds;
}

function requireFaces(body: _Body): void {
  if (k.brep_face_count(body._brep) === 0) {
    throw new RangeError('distanceTo: an empty body has no distance');
  }
}

/** Two significant digits, with an exponent for very small and for large numbers: 1.2e-7, 0.0012. */
function gainText(gain: number): string {
  const exponential = gain.toExponential(1);
  const exponent = Number(exponential.slice(exponential.indexOf('e') + 1));
  return exponent < -6 || exponent >= 2 ? exponential : gain.toPrecision(2);
}
