import { Clipper } from 'clipper2-ts';
import type { TriangleMesh } from '../mesh/triangle-model.ts';
import { distance, PER_MM, unite, type Contour, type Point, type Region } from './region.ts';

/** How far a simplified outline may stray: less than a printer shows. */
const SIMPLIFIED_BY = 0.005 * PER_MM;

/** Cuts the mesh at heights that only rise from call to call. */
export function createSections(mesh: TriangleMesh): (height: number) => Region {
  const trianglesAt = createSweep(mesh);
  return (height) => {
    const contours = joinSegments(cutTriangles(mesh, trianglesAt(height), height));
    return unite(contours.map((contour) => Clipper.simplifyPath(contour, SIMPLIFIED_BY, true)));
  };
}

/** Gives the triangles that reach above and below a height. */
function createSweep({ positions, indices }: TriangleMesh): (height: number) => readonly number[] {
  const count = Math.floor(indices.length / 3);
  const lowest = new Float32Array(count);
  const highest = new Float32Array(count);
  for (let triangle = 0; triangle < count; triangle += 1) {
    const a = positions[indices[triangle * 3]! * 3 + 2]!;
    const b = positions[indices[triangle * 3 + 1]! * 3 + 2]!;
    const c = positions[indices[triangle * 3 + 2]! * 3 + 2]!;
    lowest[triangle] = Math.min(a, b, c);
    highest[triangle] = Math.max(a, b, c);
  }
  const rising = new Uint32Array(count).map((_, triangle) => triangle);
  rising.sort((one, other) => lowest[one]! - lowest[other]!);
  let next = 0;
  let active: number[] = [];
  return (height) => {
    active = active.filter((triangle) => highest[triangle]! > height);
    for (; next < count && lowest[rising[next]!]! <= height; next += 1) {
      if (highest[rising[next]!]! > height) active.push(rising[next]!);
    }
    return active;
  };
}

/** Lines from one edge of the mesh to another, with the solid at their left. */
interface Segments {
  /** Equal for two segments that meet on an edge. */
  readonly starts: number[];
  readonly ends: number[];
  readonly startPoints: Point[];
  readonly endPoints: Point[];
}

function cutTriangles(
  { positions, indices }: TriangleMesh,
  triangles: readonly number[],
  height: number,
): Segments {
  const vertexCount = positions.length / 3;
  const segments: Segments = { starts: [], ends: [], startPoints: [], endPoints: [] };
  // A corner at the very height counts as below it, so that each triangle is cut at two edges or not at all.
  const isAbove = (vertex: number) => positions[vertex * 3 + 2]! > height;
  const edgeOf = (one: number, other: number) =>
    Math.min(one, other) * vertexCount + Math.max(one, other);
  // From the smaller vertex on, so that both triangles of an edge get the same point.
  const pointOn = (one: number, other: number): Point => {
    const from = Math.min(one, other) * 3;
    const to = Math.max(one, other) * 3;
    const share = (height - positions[from + 2]!) / (positions[to + 2]! - positions[from + 2]!);
    const along = (axis: number) =>
      positions[from + axis]! + share * (positions[to + axis]! - positions[from + axis]!);
    return { x: Math.round(along(0) * PER_MM), y: Math.round(along(1) * PER_MM) };
  };
  for (const triangle of triangles) {
    const corners = indices.subarray(triangle * 3, triangle * 3 + 3);
    const [a, b, c] = [isAbove(corners[0]!), isAbove(corners[1]!), isAbove(corners[2]!)];
    const alone = b === c ? 0 : a === c ? 1 : 2;
    const tip = corners[alone]!;
    const next = corners[(alone + 1) % 3]!;
    const last = corners[(alone + 2) % 3]!;
    const [from, to] = isAbove(tip) ? [next, last] : [last, next];
    segments.starts.push(edgeOf(tip, from));
    segments.ends.push(edgeOf(tip, to));
    segments.startPoints.push(pointOn(tip, from));
    segments.endPoints.push(pointOn(tip, to));
  }
  return segments;
}

function joinSegments({ starts, ends, startPoints, endPoints }: Segments): Contour[] {
  const byStart = new Map<number, number>();
  const isLaterOfStart = new Map<number, number[]>(); // where more than two triangles share an edge
  for (const [segment, start] of starts.entries()) {
    if (byStart.has(start)) isLaterOfStart.getOrInsertComputed(start, () => []).push(segment);
    else byStart.set(start, segment);
  }
  const takeFrom = (edge: number): number | undefined => {
    const segment = byStart.get(edge);
    if (segment === undefined) return undefined;
    const later = isLaterOfStart.get(edge)?.pop();
    if (later === undefined) byStart.delete(edge);
    else byStart.set(edge, later);
    return segment;
  };

  const closed: Contour[] = [];
  const open: Contour[] = [];
  for (const start of starts) {
    const contour: Contour = [];
    let last: number | undefined;
    for (let next = takeFrom(start); next !== undefined; next = takeFrom(ends[next]!)) {
      contour.push(startPoints[next]!);
      last = next;
      if (ends[next] === start) break;
    }
    if (last === undefined) continue;
    if (ends[last] === start) closed.push(contour);
    else open.push([...contour, endPoints[last]!]);
  }
  return [...closed, ...closeGaps(open)];
}

/** Joins the lines of an open surface where their ends are nearest, until each is closed. */
function closeGaps(open: Contour[]): Contour[] {
  const closed: Contour[] = [];
  const waiting = new Set(open);
  for (const first of waiting) {
    waiting.delete(first);
    let contour = first;
    for (;;) {
      const end = contour.at(-1)!;
      let nearest = { distance: distance(end, contour[0]!), line: contour, isReversed: false };
      for (const line of waiting) {
        const fromStart = distance(end, line[0]!);
        const fromEnd = distance(end, line.at(-1)!); // of a surface that faces the other way
        const isReversed = fromEnd < fromStart;
        const gap = Math.min(fromStart, fromEnd);
        if (gap < nearest.distance) nearest = { distance: gap, line, isReversed };
      }
      if (nearest.line === contour) break;
      waiting.delete(nearest.line);
      contour = contour.concat(nearest.isReversed ? nearest.line.toReversed() : nearest.line);
    }
    closed.push(contour);
  }
  return closed;
}
