/*
 * Adds trimming, splitting and reshaping of ends to Edge. Trim and split turn places into
 * parameters of the underlying curve, where a reversed edge runs from high to low, and cut pieces
 * from it. Match instead deforms a temporary B-spline copy and wraps the result in a new edge.
 * Curves made on the way must be freed or handed to an edge.
 */
import type { CurveId } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { ext } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _isPositive } from '../values/checks.ts';
import { _formatG } from '../values/text.ts';
import { type PointLike, _vec } from '../values/vector.ts';
import { _freed } from './curves.ts';
import { Edge } from './edge.ts';
import { type Vertex, _point } from './vertex.ts';

export interface MatchOptions {
  /** Where the edge begins. */
  start?: PointLike | Vertex | null;
  end?: PointLike | Vertex | null;
  /** The direction in which the edge runs there. */
  startTangent?: PointLike | null;
  endTangent?: PointLike | null;
}
declareOptions<MatchOptions>('Edge.match', 0, ['start', 'end', 'startTangent', 'endTangent']);

declare module './edge.ts' {
  interface Edge {
    /** The stretch between two places: fractions of the length, or points on the edge. */
    trim(start: number | PointLike | Vertex, end: number | PointLike | Vertex): Edge;
    /** The edge before a place, and the edge after it. */
    split(at: number | PointLike | Vertex): [before: Edge, after: Edge];
    /** The same edge with other ends, or other directions there. What isn't given stays. */
    match(options: MatchOptions): Edge;
    /** A new B-spline of the edge, of degree 3 at least and in its direction. The caller frees it. */
    _plainBspline(): CurveId;
  }
}

attachMethods(Edge, {
  trim(start, end) {
    const places = [this._at(start, 'trim'), this._at(end, 'trim')] as const;
    // On a reversed edge the start has the greater parameter, so the two are swapped to give an
    // ascending range.
    const [low, high] = this._rev ? places.toReversed() : places;
    const [from, to] = this._range();
    // The negated comparison also rejects NaN, which a plain "less than or equal" would let
    // through.
    if (!(high! - low! > 1e-12 * Math.max(1, to - from))) {
      throw new RangeError(
        'trim: the start must come before the end along the edge (fractions from 0 at its start to 1 at its end)',
      );
    }
    return this._piece(low!, high!, 'trim');
  },

  split(at) {
    const place = this._at(at, 'split');
    const [from, to] = this._range();
    const { length } = this;
    // Measured as length, not as parameter, because equal steps of the parameter needn't cover
    // equal lengths.
    const before = place === from ? 0 : ext.curve_length(this._curve(), from, place);
    // Either piece must be longer than the tolerance: on an edge of length 50 a place within 5e-8
    // of an end is refused.
    if (Math.min(before, length - before) <= 1e-9 * Math.max(1, length)) {
      throw new RangeError('split: the point is an end of the edge; there is nothing to split');
    }
    const low = this._piece(from, place, 'split');
    const high = this._piece(place, to, 'split');
    // The pieces are cut in the order of the curve's parameters; a reversed edge meets the high
    // one first.
    return this._rev ? [high, low] : [low, high];
  },

  match(options) {
    _opts('Edge.match', options, arguments.length);
    const { start, end, startTangent, endTangent } = options ?? {};
    const ends = [pointTarget(start, 'start'), pointTarget(end, 'end')] as const;
    const directions = [
      directionTarget(startTangent, 'startTangent'),
      directionTarget(endTangent, 'endTangent'),
    ] as const;
    // The kernel call takes these by position: start, end, start direction, end direction. An
    // empty array marks one that wasn't given.
    const targets = [...ends, ...directions] as const;
    if (targets.every((target) => target.length === 0)) {
      throw new RangeError('match: give start, end, startTangent or endTangent');
    }
    // The temporary B-spline is freed whether or not the deformation succeeds; the new curve
    // outlives it.
    const [curve, miss] = kernelCall('Edge.match', () =>
      _freed([this._plainBspline()], ([plain]) => ext.deform_ends(plain!, ...targets)),
    );
    // The new curve goes to an edge before the miss is checked, so it has an owner even when the
    // error below is thrown.
    const matched = Edge._fromCurve(curve);
    // The tolerance grows with the edge and with the target coordinates: a short edge pulled to x
    // = 2000 may miss by 2e-6. Directions don't count towards it.
    const size = Math.max(1, this.bbox().diagonal, ...ends.flat().map(Math.abs));
    if (miss <= 1e-9 * size) return matched;
    throw new ModelingError(
      `match: the ends came no closer than ${_formatG(miss, 3)} to their targets`,
    );
  },

  _plainBspline() {
    // Only the intermediate copy is freed here; the elevated curve passes to the caller.
    return _freed([this._copyCurve()], ([copy]) => ext.elevated_curve(copy!, 3));
  },
});

function pointTarget(target: PointLike | Vertex | null | undefined, what: string): number[] {
  if (!target) return [];
  const point = _point(target);
  // One infinite or NaN coordinate makes the length non-finite, so a single test covers all three.
  if (Number.isFinite(point.length)) return point.toArray();
  throw new RangeError(`match: ${what} must be finite`);
}

function directionTarget(target: PointLike | null | undefined, what: string): number[] {
  if (!target) return [];
  const direction = _vec(target);
  // The direction is passed on with its length as given; it isn't normalised here.
  if (_isPositive(direction.length)) return direction.toArray();
  throw new RangeError(`match: ${what} must be a direction (not zero)`);
}
