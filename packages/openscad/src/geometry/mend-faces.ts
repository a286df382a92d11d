import type { Manifold } from 'manifold-3d';
import type { GeometryKernel, Point3, TriangleMesh } from './kernel.ts';
import { measureFaces } from './loose-faces.ts';
import { createTriangleMesh, joinedTriangles, OpenMeshError, triangulateFace } from './meshes.ts';
import { openEdges, sizeOf } from './open-meshes.ts';
import { withoutRepeats } from './repeated-faces.ts';
import { turnFacesAlike } from './turned-faces.ts';

export interface MendedFaces {
  readonly solid: Manifold;
  /** Whether it has faces that the file lacks. */
  readonly hasFillings: boolean;
}

const MOST_FILLED = 1 / 4; // of the surface: an open box lacks a sixth, and a landscape that is a mere sheet half of it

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
  const fillings = Uint32Array.from(rims.flatMap((rim) => fill(kernel, rim, faces)));
  const filled = measureFaces({ ...faces, triangles: fillings }).area;
  if (filled > MOST_FILLED * measureFaces(faces).area) return undefined;
  const triangles = Uint32Array.from([...faces.triangles, ...fillings]);
  try {
    const solid = createTriangleMesh(kernel, { ...faces, triangles });
    return { solid, hasFillings: fillings.length > 0 };
  } catch (error) {
    if (error instanceof OpenMeshError) return undefined;
    throw error;
  }
}

function fill(
  kernel: GeometryKernel,
  rim: readonly number[],
  { positions }: TriangleMesh,
): number[] {
  const points = rim.map((corner) => [...positions.subarray(corner * 3, corner * 3 + 3)] as Point3);
  return triangulateFace(kernel, points, [...rim.keys()]).map((at) => rim[at]!);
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
