import { createGroups } from '../groups.ts';
import { cross, dot, subtract, vectorAt } from '../vectors.ts';
import { placeOf, type Point, type Surface } from './surface.ts';

/** What a connected part of a surface encloses. */
export interface SurfaceBody {
  readonly surface: Surface;
  /** The first corner of each. */
  readonly triangles: number[];
  /** Negative where the faces look inwards. That of open faces is the same wherever they stand. */
  volume: number;
  readonly min: Point;
  readonly max: Point;
}

/** The triangles of these bodies alone. */
export function surfaceOf(surface: Surface, bodies: readonly SurfaceBody[]): Surface {
  const firsts = bodies.flatMap(({ triangles }) => triangles);
  const triangles = new Uint32Array(firsts.length * 3);
  for (const [at, first] of firsts.entries()) {
    triangles.set(surface.triangles.subarray(first, first + 3), at * 3);
  }
  return { ...surface, triangles };
}

export function bodiesOf(surface: Surface): SurfaceBody[] {
  const { positions, triangles } = surface;
  const groups = createGroups(positions.length / 3);
  for (const [at, corner] of triangles.entries()) {
    groups.join(corner, triangles[at - (at % 3)]!);
  }
  const bodies = new Map<number, SurfaceBody>();
  for (let first = 0; first < triangles.length; first += 3) {
    const body = bodies.getOrInsertComputed(groups.groupOf(triangles[first]!), () => ({
      surface,
      triangles: [],
      volume: 0,
      min: [Infinity, Infinity, Infinity],
      max: [-Infinity, -Infinity, -Infinity],
    }));
    body.triangles.push(first);
    const placeAt = (corner: number) => vectorAt(positions, triangles[corner]!);
    const [a, b, c] = [placeAt(first), placeAt(first + 1), placeAt(first + 2)];
    const fromStart = subtract(a, placeAt(body.triangles[0]!));
    body.volume += dot(fromStart, cross(subtract(b, a), subtract(c, a))) / 6;
    for (let axis = 0; axis < 3; axis += 1) {
      body.min[axis] = Math.min(body.min[axis]!, a[axis]!, b[axis]!, c[axis]!);
      body.max[axis] = Math.max(body.max[axis]!, a[axis]!, b[axis]!, c[axis]!);
    }
  }
  return [...bodies.values()];
}

interface Box {
  readonly min: readonly number[];
  readonly max: readonly number[];
}

interface MeasuredBody extends Box {
  readonly volume: number;
}

/**
 * Those bodies that are hollows, each with the body that it is in: they look the other way than the outermost one around
 * them. Which way that looks says nothing, since programs turn whatever they mirror inside out.
 */
export function findHollows<Body extends MeasuredBody>(bodies: readonly Body[]): Map<Body, Body> {
  const filled: Body[] = []; // from the largest to the smallest
  const hollows = new Map<Body, Body>();
  for (const body of bodies.toSorted((one, other) => sizeOf(other) - sizeOf(one))) {
    const outermost = filled.find((other) => isWithin(body, other));
    if (outermost === undefined || outermost.volume > 0 === body.volume > 0) filled.push(body);
    else
      hollows.set(
        body,
        filled.findLast((other) => isWithin(body, other))!,
      );
  }
  return hollows;
}

function sizeOf({ volume }: MeasuredBody): number {
  return Math.abs(volume);
}

function isWithin(body: MeasuredBody, other: MeasuredBody): boolean {
  return [0, 1, 2].every(
    (axis) => body.min[axis]! >= other.min[axis]! && body.max[axis]! <= other.max[axis]!,
  );
}

/** Whether the boxes around any of them have room in common. */
export function doBodiesMeet(bodies: readonly MeasuredBody[]): boolean {
  const fromLeft = bodies.toSorted((one, other) => one.min[0]! - other.min[0]!);
  return fromLeft.some((body, at) => {
    for (let next = at + 1; next < fromLeft.length; next += 1) {
      const other = fromLeft[next]!;
      if (other.min[0]! > body.max[0]!) return false;
      if (doBoxesMeet(body, other)) return true;
    }
    return false;
  });
}

/** Whether two boxes overlap or touch. */
export function doBoxesMeet(one: Box, other: Box): boolean {
  return one.min.every(
    (least, axis) => least <= other.max[axis]! && other.min[axis]! <= one.max[axis]!,
  );
}

const SAME = 1e-4; // the share by which two of the same body may differ

/** Each body once. Some files have all of them twice, the second ones a hair beside the first. */
export function withoutTwins<Body extends SurfaceBody>(bodies: readonly Body[]): Body[] {
  const twins = new Set<Body>();
  const fromLeft = bodies.toSorted((one, other) => one.min[0]! - other.min[0]!);
  for (const [at, body] of fromLeft.entries()) {
    if (twins.has(body)) continue;
    const end = body.min[0]! + SAME * lengthOf(body);
    for (let next = at + 1; next < fromLeft.length && fromLeft[next]!.min[0]! <= end; next += 1) {
      if (areTwins(body, fromLeft[next]!)) twins.add(fromLeft[next]!);
    }
  }
  return bodies.filter((body) => !twins.has(body));
}

/** Two bars that cross, or two threads of a screw, may have the same volume and box: only their corners tell them apart. */
function areTwins(one: SurfaceBody, other: SurfaceBody): boolean {
  const size = lengthOf(one);
  const isNear = (a: readonly number[], b: readonly number[]) =>
    a.length === b.length && a.every((value, at) => Math.abs(value - b[at]!) <= SAME * size);
  return (
    Math.abs(one.volume - other.volume) <= SAME * Math.abs(one.volume) &&
    isNear(one.min, other.min) &&
    isNear(one.max, other.max) &&
    isNear(outlineOf(one), outlineOf(other))
  );
}

/** How far each corner lies along one direction, in order. Where corners move by a hair, so do these. */
function outlineOf({ surface, triangles }: SurfaceBody): number[] {
  const corners = new Set(
    triangles.flatMap((first) => [...surface.triangles.subarray(first, first + 3)]),
  );
  const places = Array.from(corners, (corner) => placeOf(surface.positions, corner));
  return places.toSorted((one, other) => one - other);
}

/** The longest side of the box around a body. */
export function lengthOf({ min, max }: Box): number {
  return Math.max(...max.map((most, axis) => most - min[axis]!));
}
