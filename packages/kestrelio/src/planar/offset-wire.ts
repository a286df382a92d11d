/*
 * Moves the edges of a flat wire sideways within its plane and closes or cuts the corners between
 * them. The edges first become segments in plane coordinates, and the distance becomes a signed
 * offset to the left. Lines and arcs alone then go through offsetChain as segments and turn back
 * into edges at the end, while a single other curve sends the whole wire through offsetCurves,
 * which trims kernel edges corner by corner. Both ways refuse a result that runs into itself,
 * unless the given wire did so already.
 */
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { ext, k } from '../kernel/module.ts';
import { _freed } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import { _disjoint } from '../values/box.ts';
import { _formatG } from '../values/text.ts';
import { type Vector, _vec } from '../values/vector.ts';
import { fmt } from './complex.ts';
import { boxOf, firstCrossing, signedArea } from './crossings.ts';
import { cutAtMeeting, withOneJoint } from './edge-joints.ts';
import { edgesOf, segOfEdge } from './edges.ts';
import type { Frame } from './frame.ts';
import { GeometryError } from './geometry-error.ts';
import { NeedBooleans, _OFFSET_REASONS, cornerSide, jointAt, offsetChain } from './offset-chain.ts';
import { refuseGaps, wireFrame } from './path-frames.ts';
import type { CornerStyle } from './pieces.ts';
import { Curve2, type Seg } from './segments.ts';
import { boxAround } from './winding.ts';

/**
 * The edges of a flat wire moved by a distance: an open one to its left, and a closed one outward. Lines stay
 * lines and arcs arcs; other curves are parallel to within a millionth of the wire's size.
 */
export function offsetWire(
  edges: readonly Edge[],
  distance: number,
  corners: CornerStyle,
  plane: unknown,
  what: string,
): Edge[] {
  const fr = wireFrame(edges, plane, what);
  const segs = edges.map((edge) => segOfEdge(edge, fr));
  const size = realSize(segs);
  // Below a size of 1 the gap stays at 1e-6, so tiny wires are not held to a finer fit than that.
  const gap = 1e-6 * Math.max(1, size);
  refuseGaps(segs, gap, `${what}: the wire`);
  const closed = segs.at(-1)!.end.sub(segs[0]!.start).abs() <= gap;
  // A counterclockwise wire has a positive area and its inside on the left, so outward is a
  // negative offset: distance 2 gives e = -2 there, and e = 2 for a clockwise wire.
  const e = closed ? -distance * Math.sign(enclosedArea(segs, size, what)) : distance;
  if (segs.some((s) => s instanceof Curve2)) {
    return offsetCurves(segs, fr, e, corners, closed, size, what, distance);
  }
  const tol = 1e-9 * Math.max(1, size);
  const moved = movedChain(segs, e, corners, closed, tol, what, distance);
  const crossing = firstCrossing(moved, closed, tol);
  // The given wire is tested only once a crossing was found; one that already crossed itself may
  // do so after the move too.
  if (crossing && !firstCrossing(segs, closed, tol)) {
    throw new ModelingError(_crossingProblem(what, distance, fr.fp(crossing[2]), closed));
  }
  return edgesOf(moved, fr);
}

/**
 * The sign of the area tells which side is outside. The limit grows with the square of the size
 * (1e-8 for a size of 100), and an area below it is refused, because its sign would be mere
 * rounding or zero, and zero would leave the wire unmoved.
 */
function enclosedArea(segs: readonly Seg[], size: number, what: string): number {
  const area = signedArea(segs);
  if (Math.abs(area) > 1e-12 * size * size) return area;
  throw new ModelingError(
    `${what}: the closed wire encloses no area, so it has no outside to move to`,
  );
}

/** The size of a chain, however small it is. A closed curve is larger than its ends tell. */
export function realSize(segs: readonly Seg[]): number {
  const box = boxAround(segs.map(boxOf));
  // Coordinates count as well as extents, since rounding errors grow with the distance from the
  // origin: a unit square at x from 1000 to 1001 has size 1001.
  return Math.max(box[2] - box[0], box[3] - box[1], ...box.map(Math.abs));
}

/**
 * Runs offsetChain and turns its two expected errors into a ModelingError that names the distance,
 * with the first error kept as the cause. Anything else passes through unchanged.
 */
function movedChain(
  segs: readonly Seg[],
  e: number,
  corners: CornerStyle,
  closed: boolean,
  tol: number,
  what: string,
  distance: number,
): Seg[] {
  try {
    return offsetChain(segs, e, corners, closed, tol);
  } catch (error) {
    const isKnown = error instanceof GeometryError || error instanceof NeedBooleans;
    if (!isKnown) throw error;
    // A GeometryError here stands for a side that shrank to nothing, so it shares the wording of
    // that reason.
    const reason = error instanceof NeedBooleans ? error.message : 'vanishes';
    throw new ModelingError(_offsetProblem(what, distance, reason, closed), { cause: error });
  }
}

/**
 * The reason is a key of the table of reasons or, where the table lacks it, the words to print.
 * Only a closed wire bounds a region, so only there is the region's offset suggested.
 */
export function _offsetProblem(
  what: string,
  distance: number,
  reason: string,
  closed: boolean,
  where = '',
): string {
  const region = closed
    ? '; the offset of the region it bounds (Sketch.offset) merges and drops parts instead'
    : '';
  const place = where ? ` at ${where}` : '';
  return `${what}: moved by ${fmt(Math.abs(distance))}, ${_OFFSET_REASONS[reason] ?? reason}${place}; use a smaller distance${region}`;
}

export function _crossingProblem(
  what: string,
  distance: number,
  where: string,
  closed: boolean,
): string {
  const region = closed
    ? '; the offset of the region it bounds (Sketch.offset) merges parts instead'
    : '';
  return `${what}: moved by ${fmt(Math.abs(distance))}, the wire runs into itself near ${where} (parts of it lie closer together than the distance allows); use a smaller distance${region}`;
}

/** The offset of a chain with other curves than lines and arcs. */
export function offsetCurves(
  segs: readonly Seg[],
  fr: Frame,
  e: number,
  corners: CornerStyle,
  closed: boolean,
  size: number,
  what: string,
  distance: number,
): Edge[] {
  const tol = 1e-6 * size;
  const moved = segs.map((s, i) => {
    if (s instanceof Curve2) return offsetCurveEdge(s.edge, e, fr, tol, what, i);
    const parallel = s.offset(e);
    if (!parallel) throw new ModelingError(_offsetProblem(what, distance, 'vanishes', closed));
    return edgesOf([parallel], fr)[0]!;
  });
  // Each corner may replace the end of its own edge and the start of the next one, so the edges
  // are read from `moved` again every time: edge 1 arrives at its second corner already trimmed by
  // its first.
  const joints = segs.map((s, i): Edge[] => {
    const next = (i + 1) % segs.length;
    if (next === 0 && !closed) return [];
    const [a, b] = [moved[i]!, moved[next]!];
    if (a.end.distanceTo(b.start) <= tol) {
      const [before, after] = withOneJoint(a, b);
      moved[next] = after;
      moved[i] = before; // last, because a closed curve is both
      return [];
    }
    // Corners that open get new edges between the sides; a smooth one gets none.
    if (cornerSide(s, segs[next]!, e) !== 'closes') {
      return edgesOf(jointAt(s, segs[next]!, e, corners), fr);
    }
    // A single closed curve is its own neighbour and cannot be cut against itself, so it counts as
    // not meeting.
    const met = i === next ? null : cutAtMeeting(a, b, fr.world(s.end), tol);
    if (!met) {
      throw new ModelingError(_offsetProblem(what, distance, 'apart', closed, fr.fp(s.end)));
    }
    [moved[i], moved[next]] = met;
    return [];
  });
  // Put together only after all corners are done, because the last corner of a closed wire still
  // changes the first edge.
  const chain = moved.flatMap((edge, i) => [edge, ...joints[i]!]);
  const crossing = chainCrossing(chain, closed, size);
  if (crossing && !chainCrossing(edgesOf(segs, fr), closed, size)) {
    throw new ModelingError(_crossingProblem(what, distance, fr.fp(fr.local(crossing)), closed));
  }
  return chain;
}

/** The parallel of a curve at `e` to its left. `index` is the edge's place in its wire. */
export function offsetCurveEdge(
  edge: Edge,
  e: number,
  fr: Frame,
  tol: number,
  what: string,
  index: number | null,
): Edge {
  const kind = edge.geomType;
  const name = index === null ? `the ${kind}` : `edge ${index + 1} (${kind})`;
  const [curve, deviation, fold] = _freed([edge._copyCurve()], ([copy]) => {
    const found = kernelCall(
      what,
      () => ext.offset_curve(copy!, fr.plane.zDir.toArray(), e, tol),
      'the curve may have a corner inside; split it there first',
    );
    // Without a curve, the third result is the parameter where the offset folds. It is evaluated
    // on the copy inside this callback and later names the place in the message.
    const place = found[0] === null ? _vec(k.curve_evaluate(copy!, found[2])) : null;
    return [found[0], found[1], place] as const;
  });
  if (curve === null) {
    throw new ModelingError(
      `${what}: ${name} bends more tightly than the distance ${fmt(Math.abs(e))} near ${fr.fp(fr.local(fold!))} on the side it moves to (its smallest radius of curvature is ${fmt(edge.minRadius)}), so its offset would fold over itself there; use a smaller distance`,
    );
  }
  const moved = Edge._fromCurve(curve);
  // The kernel may miss the asked tolerance by up to ten times: asked within 1e-4, a deviation of
  // 1e-3 still passes.
  if (deviation <= 10 * tol) return moved;
  throw new ModelingError(
    `${what}: the kernel's offset of ${name} is ${_formatG(deviation, 3)} off the distance (asked within ${_formatG(tol, 3)})`,
  );
}

// The share of each edge's parameter that counts as next to a joint of two edges.
const NEAR_JOINT = 1e-4;

/** A point where a chain of edges runs into itself, or null. */
export function chainCrossing(
  edges: readonly Edge[],
  closed: boolean,
  size: number,
): Vector | null {
  // The floor keeps the tolerance above zero for a chain of size zero.
  const tol = 1e-9 * Math.max(size, 1e-300);
  const boxes = edges.map((edge) => edge.bbox());
  const n = edges.length;
  // Sorted, so that the range rises even where the parameter falls along the edge.
  const rangeOf = (edge: Edge, from: number, to: number) =>
    [edge._param(from), edge._param(to)].toSorted((a, b) => a - b) as [number, number];
  for (const [i, a] of edges.entries()) {
    // A line or a circle cannot cross itself.
    if (!['line', 'circle'].includes(a.geomType)) {
      const [own] = a.selfIntersections({ tolerance: tol });
      if (own) return own;
    }
    for (let j = i + 1; j < n; j += 1) {
      if (_disjoint(boxes[i]!, boxes[j]!, 10 * tol)) continue;
      const b = edges[j]!;
      // In a closed chain of four, edges 0 and 1 follow each other and edges 0 and 3 close it. In
      // a closed chain of two, the one pair does both and is shortened at both ends.
      const [follows, closes] = [j === i + 1, closed && i === 0 && j === n - 1];
      // Neighbours share a point at their joint, which would be reported as a crossing, so a
      // ten-thousandth of each edge is left out there.
      const [u0, u1] = rangeOf(a, closes ? NEAR_JOINT : 0, follows ? 1 - NEAR_JOINT : 1);
      const [w0, w1] = rangeOf(b, follows ? NEAR_JOINT : 0, closes ? 1 - NEAR_JOINT : 1);
      if (!(u0 < u1 && w0 < w1)) continue;
      const [meeting] = kernelCall('offset', () =>
        ext.intersect_curves(a._curve(), u0, u1, b._curve(), w0, w1, tol),
      );
      if (meeting) return _vec(meeting.point);
    }
  }
  return null;
}
