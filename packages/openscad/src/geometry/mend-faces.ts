import type { Manifold } from 'manifold-3d';
import type { GeometryKernel, Point3, TriangleMesh } from './kernel.ts';
import { measureFaces } from './loose-faces.ts';
import {
  createTriangleMesh,
  joinedTriangles,
  normalOf,
  OpenMeshError,
  triangulateFace,
} from './meshes.ts';
import { openEdges, sizeOf } from './open-meshes.ts';
import { withoutRepeats } from './repeated-faces.ts';
import { turnFacesAlike } from './turned-faces.ts';

export interface MendedFaces {
  readonly solid: Manifold;
  /** Whether it has faces that the file lacks. */
  readonly hasFillings: boolean;
}

const MOST_FILLED = 1 / 4; // of the surface: an open box lacks a sixth, and a landscape that is a mere sheet half of it
const MOST_DOUBTED = 1 / 20; // of the volume, since a part may lack its whole underside: its rim is flat, but a landscape's is rough

const ROUNDED = 1e-5; // of the size: 0.002 mm for a part of 200 mm

/**
 * The solid that faces were meant to enclose, where some of them are missing, doubled or wound the wrong way round.
 * Undefined where that is too much of a guess.
 */
export function mendFaces(kernel: GeometryKernel, mesh: TriangleMesh): MendedFaces | undefined {
  const once = withoutRepeats(joinCorners(kernel, mesh));
  const faces = turnFacesAlike(once, { mayHaveGaps: true }) ?? once;
  const rims = rimsOf(faces.triangles);
  if (rims === undefined) return undefined;
  const fillings = rims.map((rim) => fill(kernel, rim, faces));
  const triangles = Uint32Array.from([faces, ...fillings].flatMap((some) => [...some.triangles]));
  const filled = sumOf(fillings, ({ area }) => area);
  if (filled > MOST_FILLED * measureFaces(faces).area) {
    const doubted = sumOf(fillings, ({ area, depth }) => area * depth);
    const volume = Math.abs(measureFaces({ ...faces, triangles }).volume);
    if (doubted >= MOST_DOUBTED * volume) return undefined;
  }
  try {
    const solid = createTriangleMesh(kernel, { ...faces, triangles });
    return { solid, hasFillings: fillings.length > 0 };
  } catch (error) {
    if (error instanceof OpenMeshError) return undefined;
    throw error;
  }
}

interface Filling {
  readonly triangles: readonly number[];
  readonly area: number;
  /** How far apart two planes are that the rim fits between. */
  readonly depth: number;
}

function fill(
  kernel: GeometryKernel,
  rim: readonly number[],
  { positions }: TriangleMesh,
): Filling {
  const points = rim.map((corner) => [...positions.subarray(corner * 3, corner * 3 + 3)] as Point3);
  const triangles = triangulateFace(kernel, points, [...rim.keys()]);
  const { area } = measureFaces({
    positions: Float32Array.from(points.flat()),
    triangles: Uint32Array.from(triangles),
  });
  return { triangles: triangles.map((at) => rim[at]!), area, depth: depthOf(points) };
}

function depthOf(points: readonly Point3[]): number {
  const normal = normalOf(points);
  const length = Math.hypot(...normal) || 1;
  const heights = points.map((point) =>
    point.reduce((sum, part, axis) => sum + (part * normal[axis]!) / length, 0),
  );
  const [low, high] = heights.reduce(
    ([least, most], height) => [Math.min(least, height), Math.max(most, height)],
    [Infinity, -Infinity] as [number, number],
  );
  return high - low;
}

function sumOf(fillings: readonly Filling[], measure: (filling: Filling) => number): number {
  return fillings.reduce((sum, filling) => sum + measure(filling), 0);
}

/** Corners at nearly the same place become one: programs calculate where two faces meet for each of them. */
function joinCorners(
  { Mesh }: GeometryKernel,
  { positions, triangles }: TriangleMesh,
): TriangleMesh {
  const mesh = new Mesh({ numProp: 3, vertProperties: positions, triVerts: triangles });
  mesh.tolerance = ROUNDED * sizeOf(positions);
  mesh.merge();
  return { positions, triangles: joinedTriangles(mesh) };
}

/** The corners around each hole, in the order in which faces in it have them. Holes may touch in a corner. */
function rimsOf(triangles: Uint32Array): number[][] | undefined {
  const next = new Map<number, number[]>();
  for (const [from, to] of openEdges(triangles)) {
    next.getOrInsertComputed(to, () => []).push(from);
  }
  const rims: number[][] = [];
  for (const start of next.keys()) {
    const path: number[] = [];
    const places = new Map<number, number>();
    for (let corner: number | undefined = start; corner !== undefined;) {
      const place = places.get(corner);
      if (place !== undefined) {
        const rim = path.splice(place);
        for (const passed of rim) places.delete(passed);
        rims.push(rim);
      }
      places.set(corner, path.length);
      path.push(corner);
      corner = next.get(corner)?.pop();
    }
    if (path.length > 1) return undefined;
  }
  return rims;
}
