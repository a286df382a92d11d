import type { Vector } from '@zorlen/gltf';
import type { CrossSection, FillRule, Manifold, ManifoldToplevel } from 'manifold-3d';

/** The library that computes solids and flat shapes. What it gives has to be freed. */
export type GeometryKernel = ManifoldToplevel;

export type Geometry = { readonly dimension: 2; readonly outline: CrossSection } | SolidGeometry;

export interface SolidGeometry {
  readonly dimension: 3;
  readonly solid: Manifold;
  /** Set where all of it was turned, by other than quarter turns: the same before that. */
  readonly upright?: { readonly solid: Manifold; readonly turn: Turn };
  /** Set where a file's faces enclose no solid. They can be shown, placed and surrounded by a hull as they are. */
  readonly open?: OpenFaces;
}

/** Where the axes point now, in directions of length 1. */
export type Turn = readonly [x: Vector, y: Vector, z: Vector];

export interface OpenFaces {
  readonly mesh: TriangleMesh;
  /** Whether the solid beside it is the same with its gaps filled. Otherwise that is empty. */
  readonly isMended: boolean;
  /** Tells that an operation needs the solid, and throws where there is none. What the builder gives has it. */
  readonly needSolid?: () => void;
}

export interface TriangleMesh {
  readonly positions: Float32Array;
  readonly triangles: Uint32Array;
}

export type Point2 = [x: number, y: number];
export type Point3 = [x: number, y: number, z: number];

let kernel: Promise<GeometryKernel> | undefined;

export function loadGeometryKernel(): Promise<GeometryKernel> {
  kernel ??= startKernel();
  return kernel;
}

/**
 * Has the next render start the library anew. After a failure of its own, such as a full memory, whatever it held is
 * lost, and may not even be freed.
 */
export function abandonGeometryKernel(): void {
  kernel = undefined;
}

async function startKernel(): Promise<GeometryKernel> {
  const { default: start } = await import('manifold-3d');
  const started = await start();
  started.setup();
  return started;
}

/** Paths without an area are left out: the library takes no others. */
export function createOutline(
  { CrossSection }: GeometryKernel,
  paths: readonly Point2[][],
  rule: FillRule,
): CrossSection {
  const areas = paths.filter((path) => path.length > 2);
  return areas.length === 0 ? CrossSection.union([]) : new CrossSection(areas, rule);
}

export const OUTLINE_NOISE = 4e-9; // the library gives outlines with 14.399999998509884 in place of 14.4

/**
 * The number with up to six decimals that a coordinate stands for. What has more of them stays as it is: rounded, sides
 * that were turned alike would no longer meet.
 */
export function withoutNoise(coordinate: number, noise: number): number {
  const short = Math.round(coordinate * 1e6) / 1e6;
  return Math.abs(short - coordinate) < noise ? short : coordinate;
}

export function solidOf(geometry: Geometry | undefined): Manifold {
  return closedOf(geometry).solid;
}

export function closedOf(geometry: Geometry | undefined): SolidGeometry {
  if (geometry?.dimension !== 3) throw new TypeError('Expected a solid.');
  if (geometry.open) geometry.open.needSolid!();
  return geometry;
}

export function outlineOf(geometry: Geometry | undefined): CrossSection {
  if (geometry?.dimension !== 2) throw new TypeError('Expected a flat shape.');
  return geometry.outline;
}

/**
 * Takes the four columns of a placement. Left alone, the library adds up several moves before it carries them out: a
 * centred cube of 2 mm that is raised by 1 and then by 1.2 begins at 1.2000000000000002, apart from what ends at 1.2.
 */
export function placeSolid(solid: Manifold, columns: readonly number[]): Manifold {
  solid.numVert(); // has the earlier moves carried out
  return solid.transform(columns as Parameters<Manifold['transform']>[0]);
}

/**
 * The corners in the order of the solid's mesh, but with all their digits, of which that has seven. The library's
 * `warpBatch` gives them all at once, but fails beyond 2 GB of memory, where it takes their address for a negative number.
 */
export function exactCornersOf(solid: Manifold): Float64Array {
  const corners = new Float64Array(solid.numVert() * 3);
  let at = 0;
  const same = solid.warp((corner) => {
    corners.set(corner, at);
    at += 3;
  });
  same.delete();
  return corners;
}

/** Takes the solid over. `move` changes its coordinates in place, three for each corner. */
export function moveCorners(solid: Manifold, move: (coordinates: Float64Array) => void): Manifold {
  const corners = exactCornersOf(solid);
  move(corners);
  let at = 0;
  return moveEachCorner(solid, (corner) => {
    for (const axis of [0, 1, 2] as const) corner[axis] = corners[at + axis]!;
    at += 3;
  });
}

/** The same where each corner moves by itself: the solid is gone through once, and not twice. */
export function moveEachCorner(solid: Manifold, move: (corner: Point3) => void): Manifold {
  const moved = solid.warp(move);
  solid.delete();
  return moved;
}
