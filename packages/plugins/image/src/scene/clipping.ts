import { dot, type Vector } from '@zorlen/kinematics/vectors';
import type { Surfaces } from './scene.ts';

/** Keeps what lies on the side that the normal, of length 1, points to. */
export interface Plane {
  readonly point: Vector;
  readonly normal: Vector;
}

export interface ClippedSurfaces {
  readonly surfaces: Surfaces;
  /** Where the plane has cut each body: two points for each triangle that it went through. */
  readonly seams: readonly Float32Array[];
}

/** What lies within the tolerance of the plane lies in it. */
export function clipSurfaces(surfaces: Surfaces, plane: Plane, tolerance: number): ClippedSurfaces {
  const { positions, normals, triangles, materials, bodies } = surfaces;
  const distances = distancesTo(plane, positions, tolerance);
  const cutCount = countCuts(triangles, distances);
  // Each cut brings two vertices, and may leave two triangles of one.
  const clipped = {
    positions: extended(positions, cutCount * 6),
    normals: extended(normals, cutCount * 6),
    triangles: new Uint32Array(triangles.length + cutCount * 3),
    materials: new Uint16Array(materials.length + cutCount),
  };
  let nextVertex = positions.length / 3;
  let nextTriangle = 0;
  const add = (material: number, a: number, b: number, c: number) => {
    clipped.triangles[nextTriangle * 3] = a;
    clipped.triangles[nextTriangle * 3 + 1] = b;
    clipped.triangles[nextTriangle * 3 + 2] = c;
    clipped.materials[nextTriangle] = material;
    nextTriangle += 1;
  };
  const cut = (from: number, to: number) => {
    const [kept, dropped] = distances[from]! > 0 ? [from, to] : [to, from];
    const part = distances[kept]! / (distances[kept]! - distances[dropped]!);
    writeBetween(clipped.positions, nextVertex, kept, dropped, part);
    writeBetween(clipped.normals, nextVertex, kept, dropped, part);
    nextVertex += 1;
    return nextVertex - 1;
  };

  const seams: Float32Array[] = [];
  const newBodies = bodies.map(({ name, end }, index) => {
    const firstCut = nextVertex;
    for (let triangle = bodies[index - 1]?.end ?? 0; triangle < end; triangle += 1) {
      const vertices = triangles.subarray(triangle * 3, triangle * 3 + 3);
      const material = materials[triangle]!;
      const lone = loneCornerOf(vertices, distances);
      if (lone < 0) {
        if (distances[vertices[0]!]! > 0) add(material, vertices[0]!, vertices[1]!, vertices[2]!);
        continue;
      }
      const corner = vertices[lone]!;
      const [next, last] = [vertices[(lone + 1) % 3]!, vertices[(lone + 2) % 3]!];
      const [towardsNext, towardsLast] = [cut(corner, next), cut(corner, last)];
      if (distances[corner]! > 0) {
        add(material, corner, towardsNext, towardsLast);
      } else {
        add(material, towardsNext, next, last);
        add(material, towardsNext, last, towardsLast);
      }
    }
    seams.push(clipped.positions.subarray(firstCut * 3, nextVertex * 3));
    return { name, end: nextTriangle };
  });
  return {
    surfaces: {
      ...clipped,
      triangles: clipped.triangles.subarray(0, nextTriangle * 3),
      materials: clipped.materials.subarray(0, nextTriangle),
      bodies: newBodies,
    },
    seams,
  };
}

/** Clips segments of two points each. */
export function clipSegments(
  segments: Float32Array,
  plane: Plane,
  tolerance: number,
): Float32Array {
  const distances = distancesTo(plane, segments, tolerance);
  const clipped = segments.slice();
  let next = 0;
  for (let start = 0; start < distances.length; start += 2) {
    const end = start + 1;
    const [first, second] = [distances[start]!, distances[end]!];
    if (first <= 0 && second <= 0) continue;
    clipped.set(segments.subarray(start * 3, start * 3 + 6), next * 3);
    if (first < 0) writeBetween(clipped, next, next + 1, next, second / (second - first));
    if (second < 0) writeBetween(clipped, next + 1, next, next + 1, first / (first - second));
    next += 2;
  }
  return clipped.subarray(0, next * 3);
}

/** How far each point lies on the kept side. */
function distancesTo(
  { point, normal }: Plane,
  positions: Float32Array,
  tolerance: number,
): Float64Array {
  const [x, y, z] = normal;
  const offset = dot(point, normal);
  const distances = new Float64Array(positions.length / 3);
  for (let index = 0; index < distances.length; index += 1) {
    const at = index * 3;
    const distance = positions[at]! * x + positions[at + 1]! * y + positions[at + 2]! * z - offset;
    distances[index] = Math.abs(distance) < tolerance ? 0 : distance;
  }
  return distances;
}

function countCuts(triangles: Uint32Array, distances: Float64Array): number {
  let count = 0;
  for (let corner = 0; corner < triangles.length; corner += 3) {
    if (loneCornerOf(triangles.subarray(corner, corner + 3), distances) >= 0) count += 1;
  }
  return count;
}

/**
 * The corner that the plane parts from the two others, or -1. What lies in the plane counts as cut off, or faces in
 * it would stay when their bodies go.
 */
function loneCornerOf(vertices: Uint32Array, distances: Float64Array): number {
  const isFirstKept = distances[vertices[0]!]! > 0;
  const isSecondKept = distances[vertices[1]!]! > 0;
  const isThirdKept = distances[vertices[2]!]! > 0;
  if (isFirstKept === isSecondKept) return isFirstKept === isThirdKept ? -1 : 2;
  return isFirstKept === isThirdKept ? 1 : 0;
}

/** Writes a point between two vertices of the same list. Both triangles at an edge get the very same point. */
function writeBetween(
  values: Float32Array,
  target: number,
  from: number,
  to: number,
  part: number,
): void {
  for (let axis = 0; axis < 3; axis += 1) {
    const [start, end] = [values[from * 3 + axis]!, values[to * 3 + axis]!];
    values[target * 3 + axis] = part === 1 ? end : start + (end - start) * part;
  }
}

function extended(values: Float32Array, count: number): Float32Array {
  const longer = new Float32Array(values.length + count);
  longer.set(values);
  return longer;
}
