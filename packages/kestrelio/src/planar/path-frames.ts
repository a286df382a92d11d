/*
 * Finds the plane of a path or wire and checks that the edges fit it and follow each other without
 * gaps. Level points get a raised XY plane before any plane is fitted, so left and right do not
 * depend on how a flat drawing runs. Paths go through pathSegments, which also yields their
 * segments; wires get only a frame from wireFrame, which accepts a given plane and otherwise
 * settles which way the normal points.
 */
import { ModelingError } from '../kernel/errors.ts';
import { Edge } from '../topology/edge.ts';
import { _asPlane } from '../topology/as-plane.ts';
import { ShapeList } from '../topology/shape-list.ts';
import { Wire, _fitPlane } from '../topology/wire.ts';
import { Plane } from '../values/plane.ts';
import { _typeName } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';
import { fmt } from './complex.ts';
import { extent } from './crossings.ts';
import { segOfEdge } from './edges.ts';
import { Frame } from './frame.ts';
import type { Seg } from './segments.ts';

/*
 * The planes that paths and wires are drawn in. Their normal tells left from right.
 */

const sizeOf = (points: readonly Vector[]) =>
  points.reduce((size, { x, y, z }) => Math.max(size, Math.abs(x), Math.abs(y), Math.abs(z)), 1);

/** The raised XY plane where all points are on one level. */
function levelPlane(points: readonly Vector[], size: number): Plane | null {
  const heights = points.map(({ z }) => z);
  const isLevel = Math.max(...heights) - Math.min(...heights) <= 1e-9 * size;
  return isLevel ? Plane.XY.offset(heights[0]!) : null;
}

/**
 * A hundred times looser than the test for level points: at size 50 a point may be 5e-6 off.
 */
const isOff = (plane: Plane, points: readonly Vector[], size: number) =>
  points.some((point) => Math.abs(plane.distanceTo(point)) > 1e-7 * size);

/** Whether points lie on one line, or all in one place. */
export function areInLine(points: readonly Vector[]): boolean {
  const [first] = points as [Vector];
  const far = points.reduce((a, b) => (b.distanceTo(first) > a.distanceTo(first) ? b : a));
  const way = far.sub(first);
  // The cross product's length is the distance from the line times the length of `way`, hence that
  // factor here. Where all points coincide both sides are zero, and the answer is true.
  const margin = 1e-9 * sizeOf(points) * way.length;
  return points.every((point) => point.sub(first).cross(way).length <= margin);
}

/**
 * Three points for each edge, with the middle one there to notice arcs that leave the plane of
 * their ends.
 */
export function pathFrame(edges: readonly Edge[]): Frame {
  const points = edges.flatMap((edge) => [edge.start, edge.pointAt(0.5), edge.end]);
  const size = sizeOf(points);
  const plane = levelPlane(points, size) ?? _fitPlane(points, false);
  if (isOff(plane, points, size)) throw new RangeError('Stroke: the path does not lie in a plane');
  return new Frame(plane);
}

/** A path in the coordinates of its plane. */
export function pathSegments(path: unknown, what: string): readonly [Frame, Seg[]] {
  const edges = edgesOfPath(path, what);
  const fr = pathFrame(edges);
  const segs = edges.map((edge) => segOfEdge(edge, fr));
  refuseGaps(segs, 1e-6 * extent(segs), `${what}: the path`);
  return [fr, segs];
}

function edgesOfPath(path: unknown, what: string): readonly Edge[] {
  if (path instanceof Edge) return [path];
  if (path instanceof Wire) return path._edges;
  const items: readonly unknown[] = path instanceof ShapeList ? [...path] : [];
  // An empty list would pass `every`, so it is ruled out first and ends in the TypeError.
  if (items.length > 0 && items.every((item) => item instanceof Edge)) {
    return new Wire(items)._edges;
  }
  const type = _typeName(path);
  const instead = type === 'Profile' ? ' (call .wire() on a Profile)' : '';
  throw new TypeError(`${what}: the path is an Edge or a Wire, not a ${type}${instead}`);
}

/**
 * Compares each start with the end before it; the gap from the last edge back to the first is left
 * to the caller. Index 0 stands for the first pair, reported as edges 1 and 2.
 */
export function refuseGaps(segs: readonly Seg[], tolerance: number, what: string): void {
  for (const [i, s] of segs.slice(1).entries()) {
    const gap = s.start.sub(segs[i]!.end).abs();
    if (gap <= tolerance) continue;
    throw new ModelingError(
      `${what} has a gap of ${fmt(gap)} between edge ${i + 1} and edge ${i + 2}`,
    );
  }
}

/**
 * Samples nine points on each edge, its ends and the eighths between.
 */
export function wireFrame(edges: readonly Edge[], plane: unknown, what: string): Frame {
  const points = edges.flatMap((edge) => [
    edge.start,
    edge.end,
    ...[1, 2, 3, 4, 5, 6, 7].map((eighth) => edge.pointAt(eighth / 8)),
  ]);
  const size = sizeOf(points);
  if (plane !== null && plane !== undefined) {
    const given = _asPlane(plane);
    const heights = points.map((point) => given.distanceTo(point));
    // Only the spread of the heights matters, so a wire 5 above the given plane is fine, and the
    // frame is raised by 5. The given normal is kept as it is, even if it points down.
    const depth = Math.max(...heights) - Math.min(...heights);
    if (depth > 1e-7 * size) {
      throw new RangeError(
        `${what}: the wire does not lie in a plane parallel to the plane given (it reaches ${fmt(depth)} along the plane's normal)`,
      );
    }
    return new Frame(given.offset(heights[0]!));
  }
  const level = levelPlane(points, size);
  if (level) return new Frame(level);
  // Countless planes hold a slanted line, so a fitted one would be arbitrary.
  if (areInLine(points)) {
    throw new RangeError(
      `${what}: the wire is straight and not level, so it does not say which plane it moves in; pass plane=`,
    );
  }
  const fitted = _fitPlane(points, false);
  if (isOff(fitted, points, size)) {
    throw new RangeError(`${what}: the wire does not lie in a plane`);
  }
  // A fitted normal may point either way, and turning it over swaps left and right, so its
  // direction is settled by rule.
  return new Frame(looksDown(fitted.zDir) ? fitted.flipped() : fitted);
}

/** Normals point up; level ones towards +Y, and then towards +X. */
function looksDown({ x, y, z }: Vector): boolean {
  // The first part that is not nearly zero decides, z before y before x: (0.6, 0, -0.8) is flipped
  // for its z, and (0, 1, 0) stays.
  const first = [z, y].find((part) => Math.abs(part) > 1e-9) ?? x;
  return first < 0;
}
