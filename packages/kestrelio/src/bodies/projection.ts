/*
 * Adds `project` to bodies: each edge of a curve is sent through the kernel against all faces, and
 * the pieces that come back are grouped by face and joined where a seam cut them. With `nearest`,
 * rays cast from the source then decide which stretches of each piece are reached first, and the
 * rest is trimmed off. To find where visibility may change, the pieces are compared with the
 * body's outline in a plane across the direction. Tolerances grow with the common size of body and
 * curve, so they suit large and small models alike.
 */
import type { CurveId } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { _orElse } from '../kernel/fallback.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Line } from '../curves/lines.ts';
import { _canonicalCurve, _freed } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import '../topology/edge-edits.ts';
import { Face } from '../topology/face.ts';
import '../topology/meetings.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { Wire } from '../topology/wire.ts';
import { type Axis, Z } from '../values/axis.ts';
import { BoundBox, _disjoint } from '../values/box.ts';
import { type PointLike, type Vector, _direction, _vec } from '../values/vector.ts';
import { _Body } from '../topology/body.ts';
import './rays.ts';

/**
 * Without `nearest`, pieces on the far side and on walls along the direction stay in the result.
 */
export interface ProjectOptions {
  /** Whether only what the curve reaches first remains. */
  nearest?: boolean;
}
// Keep this list in step with `ProjectOptions`: a misspelled name such as `nearst` is refused with
// an error.
declareOptions<ProjectOptions>('_Body.project', 2, ['nearest']);

declare module '../topology/body.ts' {
  interface _Body {
    /** Where a curve that moves along a direction meets the body's faces, front and back. */
    project(
      curve: Edge | Wire,
      direction?: Axis | PointLike,
      options?: ProjectOptions | null,
    ): ShapeList<Edge>;
  }
}

/** A free edge on one face of the body. */
interface Piece {
  readonly edge: Edge;
  readonly face: Face;
}

attachMethods(_Body, {
  // Has to stay a method and not become an arrow function, since it needs its own `this` and
  // `arguments`.
  project(curve, direction = Z.direction.neg(), options) {
    _opts('_Body.project', options, arguments.length);
    const along = _direction(direction, 'project');
    return scope(() => {
      const faces = this.faces();
      // The diagonal of the box around both body and curve, at least 1 so that tiny models don't
      // push the tolerances towards zero.
      const size = Math.max(1, this._looseBox().union(curve.bbox()).diagonal);
      return _list(
        [...curve.edges()].flatMap((edge) => {
          const found = _freed([edge._copyCurve()], ([copy]) =>
            kernelCall('project', () =>
              ext.project_curve(
                [...faces].map(({ _f }) => _f),
                copy!,
                along.toArray(),
                1e-7 * size,
              ),
            ),
          );
          // The second entry of each result is an index into `faces`, so the list must keep the
          // order in which it was handed to the kernel.
          const byFace = Map.groupBy(found, ([, face]) => face);
          const pieces = [...byFace].flatMap(([at, ofFace]) => {
            const edges = ofFace.map(([piece]) => Edge._fromCurve(piece));
            // Joining allows ten times the gap of the projection itself, whose tolerance is 1e-7
            // of the size.
            const joined = found.length > 1 ? _acrossSeams(edges, 1e-6 * size) : edges;
            return joined.map((one): Piece => ({ edge: one, face: faces[at]! }));
          });
          return options?.nearest
            ? visiblePieces(this, edge, pieces, along, size)
            : pieces.map((piece) => piece.edge);
        }),
      );
    });
  },
});

/** Pieces of one curve on one face, with those joined that the face's seam cut apart. */
function _acrossSeams(pieces: readonly Edge[], tolerance: number): Edge[] {
  // Each join starts over with one piece fewer, so the recursion ends; three arcs in a row become
  // two, then one.
  for (const [at, one] of pieces.entries()) {
    for (const other of pieces.slice(at + 1)) {
      // Pieces may run either way, so the last two arrangements cover those that touch end to end
      // or start to start.
      const arrangements = [
        [one, other],
        [other, one],
        [one, other.reversed()],
        [one.reversed(), other],
      ] as const;
      for (const [before, after] of arrangements) {
        if (!goesOn(before, after, tolerance)) continue;
        // If the two can't become one edge, they stay apart and the search goes on.
        const joined = _orElse(null, () => Wire._raw([before, after]).toEdge());
        if (!joined) continue;
        const rest = pieces.filter((piece) => piece !== one && piece !== other);
        return _acrossSeams([...rest, joined], tolerance);
      }
    }
  }
  return [...pieces];
}

/**
 * Touching ends aren't enough: the tangents must agree too, or a real corner would be merged away.
 */
const goesOn = (before: Edge, after: Edge, tolerance: number): boolean =>
  before.end.distanceTo(after.start) <= tolerance &&
  before.tangentAt(1).sub(after.tangentAt(0)).length <= 1e-4;

/**
 * The samples sit in the middle of equal stretches, at 1/34, 3/34 and so on to 33/34, and so keep
 * off the ends.
 */
const SAMPLES = 17;

/** What of the pieces the source reaches first on its way along the direction. */
function visiblePieces(
  body: _Body,
  source: Edge,
  pieces: readonly Piece[],
  direction: Vector,
  size: number,
): Edge[] {
  if (pieces.length === 0) return [];
  const tolerance = 1e-6 * size;
  // Looks back from the point to find where the source set out, then casts a ray forward from
  // there; the point is seen if nothing is hit clearly before it.
  const isSeen = (point: Vector, face: Face): boolean => {
    if (Math.abs(face.normalAt(point).dot(direction)) < 1e-9) return false; // it is seen edge-on
    // Starts a little past the point, so that a source touching the face is still crossed, and
    // reaches back well beyond the common box.
    const sight = Line(point.add(direction.mul(tolerance)), point.sub(direction.mul(4 * size)));
    const distances = sight
      .intersections(source, { tolerance: 10 * tolerance })
      .map((start) => point.sub(start).dot(direction))
      .filter((distance) => distance >= -10 * tolerance);
    if (distances.length === 0) return true;
    // An upright curve can cross the sight line several times; the crossing closest to the point
    // counts.
    const way = Math.min(...distances);
    const hits = body.raycast(point.sub(direction.mul(way)), direction);
    // The margin keeps the point's own face from hiding it through rounding.
    return !hits.some((hit) => hit.distance < way - 10 * tolerance);
  };
  // Only where a piece passes behind an edge or a contour, another part of the body can come before it.
  const outline = kernelCall('project', () =>
    k.project_brep_onto_plane(body._brep, [0, 0, 0], direction.toArray()),
  );
  return _freed(outline, (lines) =>
    pieces.flatMap(({ edge, face }) => {
      const marks = [0, ...crossings(edge, lines, direction, tolerance), 1];
      // Takes the middle of each stretch between marks, so marks 0, 0.2, 0.6 and 1 give 0.1, 0.4
      // and 0.8. Narrow obstacles that fall between the fixed samples are caught this way.
      const between = marks
        .slice(1)
        .flatMap((to, at) => (to - marks[at]! > 1e-9 ? [(marks[at]! + to) / 2] : []));
      const fixed = Array.from({ length: SAMPLES }, (_, at) => (at + 0.5) / SAMPLES);
      // `visibleParts` compares neighbours, so the places must be in ascending order.
      const places = [...new Set([...fixed, ...between])].toSorted((a, b) => a - b);
      return visibleParts(edge, places, (at) => isSeen(edge.pointAt(at), face));
    }),
  );
}

function visibleParts(
  edge: Edge,
  places: readonly number[],
  isSeenAt: (at: number) => boolean,
): Edge[] {
  const seen = places.map(isSeenAt);
  // Handing back the edge untrimmed keeps a fully visible circle whole.
  if (!seen.includes(false)) return [edge];
  if (!seen.includes(true)) return [];
  const cuts = places.slice(1).flatMap((right, at) => {
    if (seen[at] === seen[at + 1]) return [];
    let [low, high] = [places[at]!, right];
    // `low` keeps the state of the left place and `high` that of the right one; 40 halvings narrow
    // the gap about 1e12 times.
    for (let round = 0; round < 40; round += 1) {
      const middle = (low + high) / 2;
      if (isSeenAt(middle) === seen[at]) low = middle;
      else high = middle;
    }
    return [{ at: (low + high) / 2, isSeen: seen[at + 1]! }];
  });
  // Each stretch lasts until the next cut, or to 1. If the view is lost at 0.3 and regained at
  // 0.5, the parts 0 to 0.3 and 0.5 to 1 remain.
  const stretches = [{ at: 0, isSeen: seen[0]! }, ...cuts];
  return stretches.flatMap(({ at: start, isSeen }, index) => {
    const end = stretches[index + 1]?.at ?? 1;
    return isSeen && end - start > 1e-9 ? [edge.trim(start, end)] : [];
  });
}

/** Where an edge, seen along the direction, crosses lines of the view, as fractions of its length. */
function crossings(
  edge: Edge,
  lines: readonly CurveId[],
  direction: Vector,
  tolerance: number,
): number[] {
  // Drops the part along the direction, which must have length 1: seen along [0, 0, -1], [3, 4,
  // 20] becomes [3, 4, 0].
  const flatten = (point: PointLike) => {
    const pole = _vec(point);
    return pole.sub(direction.mul(pole.dot(direction))).toArray();
  };
  // Flattening the poles flattens the curve while knots and weights stay, so a parameter found on
  // the flat curve also holds for the edge.
  const { poles, knots, degree, weights } = ext.curve_data(edge._curve(), true);
  const flatPoles = poles.map(flatten);
  const box = BoundBox.ofPoints(flatPoles);
  const flat = kernelCall('project', () => _canonicalCurve(flatPoles, knots, degree, weights));
  return _freed([flat], () => {
    const range = k.curve_parameter_range(flat);
    return lines
      .flatMap((line) => {
        const along = k.curve_parameter_range(line);
        const sides = ext.curve_box(line, ...along);
        // Skips outline curves whose boxes lie apart, before the costlier intersection.
        if (_disjoint(box, new BoundBox(sides.slice(0, 3), sides.slice(3)), tolerance)) return [];
        // Where the curves overlap for a stretch, both its ends become marks. The ends of the edge
        // itself are left out below, as the caller adds 0 and 1.
        return kernelCall('project', () =>
          ext.intersect_curves(flat, ...range, line, ...along, tolerance),
        ).flatMap(({ t, end }) => [t[0], ...(end ? [end[0]] : [])]);
      })
      .map((parameter) => edge._fraction(parameter))
      .filter((fraction) => fraction > 0 && fraction < 1)
      .toSorted((a, b) => a - b);
  });
}
