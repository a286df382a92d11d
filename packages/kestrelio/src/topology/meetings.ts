/*
 * Finds the points where an edge or a wire meets other shapes, and where an edge crosses itself.
 * The kernel returns curve parameters, which become hits: a fraction of the length together with a
 * point. A wire collects the hits of its edges and rescales their fractions to its own length. All
 * results pass through merged, which sorts them and drops repeats before the fractions are thrown
 * away.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import type { BoundBox } from '../values/box.ts';
import { TOLERANCE } from '../values/records.ts';
import { _typeName } from '../values/text.ts';
import { type Vector, _vec } from '../values/vector.ts';
import { Edge } from './edge.ts';
import { Face } from './face.ts';
import { Shape } from './shape.ts';
import { Wire } from './wire.ts';
import { _isIterable } from '../values/checks.ts';

/** An edge, a wire, a face, a body, or any nesting of lists of them. */
export type Meetable = Shape | Iterable<Meetable>;

export interface MeetingOptions {
  /** Points closer together than this count as one, in millimetres. */
  tolerance?: number | null;
}
declareOptions<MeetingOptions>('Edge.intersections', 1, ['tolerance']);
declareOptions<MeetingOptions>('Edge.selfIntersections', 0, ['tolerance']);
declareOptions<MeetingOptions>('Wire.intersections', 1, ['tolerance']);

/** A place along an edge or a wire, as a fraction of its length. */
type Hit = readonly [fraction: number, point: Vector];

declare module './edge.ts' {
  interface Edge {
    /** The points where it meets another shape, in order along it. */
    intersections(other: Meetable, options?: MeetingOptions | null): Vector[];
    /** The points where it crosses itself, in order along it. */
    selfIntersections(options?: MeetingOptions | null): Vector[];
    /**
     * Shared by edges and wires. A null tolerance is worked out from the shapes, and the last
     * argument names the calling method in errors.
     */
    _hits(other: Meetable, tolerance: number | null, what: string): Hit[];
  }
}
declare module './wire.ts' {
  interface Wire {
    /** The points where it meets another shape, in order along it. */
    intersections(other: Meetable, options?: MeetingOptions | null): Vector[];
  }
}

attachMethods(Edge, {
  intersections(other, options) {
    _opts('Edge.intersections', options);
    const hits = this._hits(other, options?.tolerance ?? null, 'intersections');
    return hits.map(([, point]) => point);
  },

  selfIntersections(options) {
    _opts('Edge.selfIntersections', options);
    const tolerance = _hitTolerance(this, null, options?.tolerance ?? null);
    const [from, to] = this._range();
    const found = kernelCall('selfIntersections', () =>
      ext.self_intersections(this._curve(), from, to, tolerance),
    );
    const slack = 1e-9 * Math.max(1, to - from);
    // A closed edge meets itself where its end returns to its start, which is no crossing. On a
    // range from 0 to 6, a hit at 0 and 6 is dropped, one at 1 and 4 stays.
    const isClosing = ({ t }: { readonly t: readonly number[] }) =>
      Math.min(...t) - from <= slack && to - Math.max(...t) <= slack;
    const crossings = this.isClosed ? found.filter((one) => !isClosing(one)) : found;
    const hits = crossings.map(({ t, point }): Hit => [this._fraction(t[0]), _vec(point)]);
    return merged(hits, tolerance, this.isClosed).map(([, point]) => point);
  },

  _hits(other, given, what) {
    const tolerance = _hitTolerance(this, other, given);
    const [from, to] = this._range();
    // Points are taken from this edge's curve, so they lie on it even where the other shape is off
    // by up to the tolerance.
    const placesOn = (parameters: readonly number[]) =>
      parameters.map((parameter): Hit => [
        this._fraction(parameter),
        _vec(k.curve_evaluate(this._curve(), parameter)),
      ]);
    const hitsWith = (shape: Meetable): Hit[] => {
      if (shape instanceof Edge) {
        // This also applies to the same edge inside a wire or a list, since those come back here
        // one edge at a time.
        if (shape.equals(this)) {
          throw new RangeError(
            `${what}: an edge lies on itself everywhere; use selfIntersections() for the points where it crosses itself`,
          );
        }
        const found = kernelCall(what, () =>
          ext.intersect_curves(
            this._curve(),
            from,
            to,
            shape._curve(),
            ...shape._range(),
            tolerance,
          ),
        );
        // Each place holds a parameter on either curve, this edge's first. Where the two run along
        // each other, the stretch counts as its two ends.
        return placesOn(found.flatMap(({ t, end }) => (end ? [t[0], end[0]] : [t[0]])));
      }
      if (shape instanceof Wire) return shape._edges.flatMap(hitsWith);
      if (shape instanceof Face || (shape instanceof Shape && shape._isBody())) {
        const faces = [...shape.faces()].map((face) => face._f);
        const found = kernelCall(what, () =>
          ext.intersect_curve_faces(this._curve(), from, to, faces, tolerance),
        );
        // Here the parameters are plain numbers, so the end is compared with undefined: an end at
        // 0 is valid and a truth test would lose it.
        return placesOn(found.flatMap(({ t, end }) => (end === undefined ? [t] : [t, end])));
      }
      if (_isIterable(shape)) return [...shape].flatMap(hitsWith);
      throw new TypeError(
        `${what}: expected an Edge, Wire, Face or body (or a list of them), got ${_typeName(shape)}`,
      );
    };
    return merged(hitsWith(other), tolerance, this.isClosed);
  },
});

attachMethods(Wire, {
  intersections(other, options) {
    _opts('Wire.intersections', options);
    // Worked out once for the whole wire, so that all edges are measured alike and the final merge
    // uses the same value.
    const tolerance = _hitTolerance(this, other, options?.tolerance ?? null);
    // A wire of no length would otherwise divide by zero and give fractions that can't be sorted.
    const total = this.length || 1;
    let before = 0;
    const hits = this._edges.flatMap((edge) => {
      const { length } = edge;
      // With edges of 10 and 30, a hit halfway along the second lies at (10 + 15) / 40 = 0.625 of
      // the wire. The length is added after the edge's own hits, as it counts for the following
      // ones.
      const onEdge = edge
        ._hits(other, tolerance, 'intersections')
        .map(([fraction, point]): Hit => [(before + fraction * length) / total, point]);
      before += length;
      return onEdge;
    });
    // A hit on a corner is found on both edges that share it, and is made one here.
    return merged(hits, tolerance, this.isClosed).map(([, point]) => point);
  },
});

/** The given tolerance, or one that suits the size of the shapes. */
export function _hitTolerance(shape: Shape, other: unknown, tolerance: number | null): number {
  // Zero, negative, infinite and NaN tolerances are refused; null means none was given.
  if (tolerance !== null) {
    if (Number.isFinite(tolerance) && tolerance > 0) return tolerance;
    throw new RangeError(`the tolerance must be positive, got ${tolerance}`);
  }
  const others = other instanceof Shape || !_isIterable(other) ? [other] : [...other];
  const box = others
    .filter((one) => one instanceof Shape)
    .reduce((all: BoundBox, one) => all.union(one.bbox()), shape.bbox());
  // Rounding grows with the coordinates: a diagonal of 1,000,000 asks for at least 0.001.
  return Math.max(TOLERANCE, 1e-9 * box.diagonal);
}

/** The hits in order, those within the tolerance of each other once. */
function merged(hits: readonly Hit[], tolerance: number, isClosed: boolean): Hit[] {
  const ordered = hits.toSorted(([one], [other]) => one - other);
  const kept: Hit[] = [];
  for (const hit of ordered) {
    // Each hit is compared with the last one kept, not the last one seen. With tolerance 1, hits
    // at 0, 0.8 and 1.6 leave 0 and 1.6. A point passed again later stays if another hit lies
    // between.
    const last = kept.at(-1);
    if (!last || last[1].distanceTo(hit[1]) > tolerance) kept.push(hit);
  }
  const [first] = kept;
  const last = kept.at(-1);
  // A lone hit is both first and last, and must not remove itself.
  if (isClosed && first && last && first !== last && first[1].distanceTo(last[1]) <= tolerance) {
    // Only the closing point lies at both ends; a loop may cross itself elsewhere.
    if (first[0] <= 1e-6 && last[0] >= 1 - 1e-6) kept.pop();
  }
  return kept;
}
