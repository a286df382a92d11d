import type { FaceGroup } from '@zorlen/gltf/topology';
import { Matrix3, Triangle, Vector3, type BufferGeometry, type Mesh } from 'three';
import { UNEVEN } from './features.ts';

/** An edge as the points that it goes through, or a face as three corners for each triangle; in the model's frame. */
export interface Outline {
  readonly id: number;
  readonly points: readonly Vector3[];
  /** Of a face: the normals of its surface at these points, as far as the model tells them. A flat side has only one. */
  readonly normals?: readonly Vector3[];
  /** Of a face: whether it is one of the many small ones of a scan, which people don't see as a side. */
  readonly isOfScan?: boolean;
  /** Of a face: whether it is one facet of something round, such as a ball or a rod. */
  readonly isOfRound?: boolean;
}

const MOST_SEARCHED = 200_000; // triangles: among more, a plane would be looked for too long

interface Groups {
  readonly faceGroups?: readonly FaceGroup[];
}

/** The face that a triangle belongs to. Where nobody has told the faces, that is all in its plane. */
export function faceAt(shape: Mesh, triangle: number): Outline {
  const { faceGroups } = shape.geometry.userData as Groups;
  const start = 3 * triangle;
  const group = faceGroups?.find((face) => face.start <= start && start < face.start + face.count);
  if (group) return namedFace(shape, group);
  const corners = cornersInPlane(shape, start);
  const points = cornersOf(shape, corners);
  const clicked = normalOf(triangleAt(shape, start));
  // Slivers beside rounded edges lean anywhere, so the largest triangle tells where the side looks to.
  const largest = largestTriangle({ points, normals: [clicked] });
  const normals = isRound(points, largest) ? [] : [normalOf(largest)];
  const bend = bendAround(shape, corners, clicked);
  const isFine = cornerCountOf(shape.geometry) >= 3 * FEWEST_OF_SCAN;
  const isOfScan = points.length === 3 && isFine && bend > MOSTLY;
  return { id: triangle, points, normals, isOfScan, isOfRound: bend > PARTLY };
}

export function faceWithId(shape: Mesh, id: number): Outline | undefined {
  const { faceGroups } = shape.geometry.userData as Groups;
  const group = faceGroups?.find(({ faceId }) => faceId === id);
  if (group) return namedFace(shape, group);
  const isThere = !faceGroups && 3 * id < cornerCountOf(shape.geometry);
  return isThere ? faceAt(shape, id) : undefined;
}

/** The ids of the faces that somebody has told. */
export function faceIdsOf(shape: Mesh): number[] {
  const { faceGroups = [] } = shape.geometry.userData as Groups;
  return faceGroups.map(({ faceId }) => faceId);
}

const SAME_DIRECTION = 1e-6; // how far a cosine may be from 1

/** The face that goes through a place and looks in this direction there. */
export function faceThrough(shape: Mesh, place: Vector3, normal: Vector3): Outline | undefined {
  const triangle = new Triangle();
  for (let first = 0; first < cornerCountOf(shape.geometry); first += 3) {
    const [a, b, c] = cornersOf(shape, [first, first + 1, first + 2]);
    triangle.set(a!, b!, c!);
    const isThere =
      Math.abs(place.clone().sub(a!).dot(normal)) < UNEVEN &&
      normalOf(triangle).dot(normal) > 1 - SAME_DIRECTION &&
      triangle.containsPoint(place);
    if (isThere) return faceAt(shape, first / 3);
  }
  return undefined;
}

function namedFace(shape: Mesh, { start, count, faceId }: FaceGroup): Outline {
  const corners = Array.from({ length: count }, (_, index) => start + index);
  return {
    id: faceId,
    points: cornersOf(shape, corners),
    normals: normalsAt(shape, corners),
  };
}

function normalsAt({ geometry, matrixWorld }: Mesh, corners: readonly number[]): Vector3[] {
  const { index, attributes } = geometry;
  const { normal: normals } = attributes;
  if (!normals) return [];
  const turn = new Matrix3().getNormalMatrix(matrixWorld);
  return corners.map((corner) =>
    new Vector3()
      .fromBufferAttribute(normals, index ? index.getX(corner) : corner)
      .applyNormalMatrix(turn),
  );
}

/** Of a flat side, the largest of the triangles that look to where it does: others may lie in its plane. */
export function largestTriangle({ points, normals = [] }: Omit<Outline, 'id'>): Triangle {
  const side = normals.length === 1 ? normals[0] : undefined;
  return trianglesOf(points).reduce((largest, triangle) => {
    const isLarger = triangle.getArea() > largest.getArea();
    return isLarger && (!side || normalOf(triangle).dot(side) >= 0) ? triangle : largest;
  }, new Triangle());
}

const AS_LARGE = 0.9; // of the area

/**
 * Whether these are strips of a fine rod or bore, which hardly leave one plane where it is long and thin. Unlike slivers
 * beside a flat side, they are all as large, and tell the radius.
 */
function isRound(points: readonly Vector3[], largest: Triangle): boolean {
  const normal = normalOf(largest);
  const least = AS_LARGE * largest.getArea();
  return trianglesOf(points).some(
    (triangle) =>
      triangle.getArea() > least && Math.abs(normalOf(triangle).dot(normal)) < 1 - SAME_DIRECTION,
  );
}

function trianglesOf(points: readonly Vector3[]): Triangle[] {
  return Array.from({ length: points.length / 3 }, (_, index) => {
    const [a, b, c] = points.slice(3 * index, 3 * index + 3);
    return new Triangle(a, b, c);
  });
}

const FEWEST_OF_SCAN = 1000; // triangles
const BENT = Math.sin(Math.PI / 6); // more is an edge
const FLAT = 1e-3; // the sine of 0.06 degrees
// How many times as much bends around a face as lies flat.
const MOSTLY = 2.5; // strips of rods and rounded corners have less around them
const PARTLY = 0.5; // the flat sides of rounded parts have less
const MOST_OF_FACET = 1000; // triangles: OpenSCAD closes a ball of 1,000 segments with as many, and only sides have more

/**
 * How much of the surface goes on around a face but bends there, compared with what lies flat. Where it bends to all sides,
 * as on scans and most of a ball, people mean the place that they click. On strips of rods and rounded corners they mean a
 * side, but from a place elsewhere, its plane counts only as far as the facet goes.
 */
function bendAround(shape: Mesh, corners: readonly number[], normal: Vector3): number {
  if (corners.length > 3 * MOST_OF_FACET) return 0;
  let [bent, flat] = [0, 0];
  for (const first of trianglesTouching(shape.geometry, corners)) {
    const triangle = triangleAt(shape, first);
    const other = normalOf(triangle);
    const sine = other.clone().cross(normal).length();
    if (other.dot(normal) <= 0 || sine >= BENT) continue;
    if (sine < FLAT) flat += triangle.getArea();
    else bent += triangle.getArea();
  }
  return bent / flat;
}

const ON_BORDER = 1e-4; // of a triangle's height: JSCAD's rounding moves borders by some hundred-thousandths of it

/**
 * Whether a place in the plane of a face lies on it. It has three corners for each triangle. The foot of a wall lies on the
 * border of the floor beside it, as far as numbers can tell.
 */
export function isOnFace(corners: readonly Vector3[], place: Vector3): boolean {
  return trianglesOf(corners).some((triangle) => {
    const shares = triangle.getBarycoord(place, new Vector3());
    return shares && Math.min(...shares) > -ON_BORDER;
  });
}

/** Where the triangles begin that have one of these corners. */
function trianglesTouching(
  { index, attributes }: BufferGeometry,
  corners: readonly number[],
): Set<number> {
  const positions = attributes['position']!;
  // One number tells places apart: on a large relief, a text of each corner would hold up the pointer.
  const placeOf = (corner: number) => {
    const vertex = index ? index.getX(corner) : corner;
    const [x, y, z] = [positions.getX(vertex), positions.getY(vertex), positions.getZ(vertex)];
    return x + Math.E * y + Math.PI * z;
  };
  const own = new Set(corners.map(placeOf));
  const [least, most] = [Math.min(...own), Math.max(...own)];
  const touching = new Set<number>();
  for (let corner = 0; corner < (index ?? positions).count; corner += 1) {
    const place = placeOf(corner);
    // The first checks are quick, and pass over nearly all others.
    const isShared = place >= least && place <= most && own.has(place);
    if (isShared) touching.add(corner - (corner % 3));
  }
  return touching;
}

function triangleAt(shape: Mesh, start: number): Triangle {
  return trianglesOf(cornersOf(shape, [start, start + 1, start + 2]))[0]!;
}

function normalOf(triangle: Triangle): Vector3 {
  return triangle.getNormal(new Vector3());
}

/** Those of all triangles in the plane of the one that begins there. */
function cornersInPlane(shape: Mesh, start: number): number[] {
  const cornersFrom = (first: number) => [first, first + 1, first + 2];
  const own = cornersFrom(start);
  const count = cornerCountOf(shape.geometry);
  if (count > 3 * MOST_SEARCHED) return own;
  const [a, b, c] = cornersOf(shape, own) as [Vector3, Vector3, Vector3];
  const normal = b.clone().sub(a).cross(c.clone().sub(a)).normalize();
  const size = Math.max(a.distanceTo(b), a.distanceTo(c));
  const found: number[] = [];
  for (let first = 0; first < count; first += 3) {
    const corners = cornersFrom(first);
    const isInPlane = cornersOf(shape, corners).every(
      (corner) => Math.abs(corner.clone().sub(a).dot(normal)) < size * 1e-5,
    );
    if (isInPlane) found.push(...corners);
  }
  return found;
}

function cornerCountOf({ index, attributes }: BufferGeometry): number {
  return (index ?? attributes['position']!).count;
}

function cornersOf({ geometry, matrixWorld }: Mesh, corners: readonly number[]): Vector3[] {
  const { index, attributes } = geometry;
  return corners.map((corner) =>
    new Vector3()
      .fromBufferAttribute(attributes['position']!, index ? index.getX(corner) : corner)
      .applyMatrix4(matrixWorld),
  );
}
