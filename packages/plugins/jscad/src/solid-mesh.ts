import {
  isClosedTriangleMesh,
  measureSurface,
  mendTriangles,
  separateCorners,
  weldCorners,
} from '@zorlen/gltf';
import type { Modeling, Solid } from './modeling.ts';

/** Every three vertices are a triangle, Z up and in millimetres. */
export interface SolidMesh {
  readonly positions: Float32Array;
  /** The triangles enclose a volume, and face outwards. */
  readonly isClosed: boolean;
}

/**
 * Meshes a solid so that neighbouring triangles share their corners. Booleans leave corners of one face in the
 * middle of another's edge. The library splits such edges, but looks for the corners within a fixed distance,
 * after it has rounded them to a grid that grows with the solid: it misses hundreds of them on a plate with six
 * holes. So solids are meshed at a size at which that distance is four steps of the grid.
 */
export function normalizeJscadShapeForRenderMesh(modeling: Modeling, solid: Solid): SolidMesh {
  const { scaled, factor } = scaleToGrid(modeling, solid, modeling.maths.constants.EPS / 4);
  // The library's types have the function's file in its place.
  const generalize = modeling.modifiers
    .generalize as unknown as typeof modeling.modifiers.generalize.generalize;
  const { polygons } = generalize({ snap: true, triangulate: true }, scaled);

  const positions = positionsOf(polygons, factor);
  if (isClosedTriangleMesh([{ positions }])) return { positions, isClosed: true };
  const unfolded = withoutFolds(positions);
  if (isClosedTriangleMesh([{ positions: unfolded }])) {
    return { positions: unfolded, isClosed: true };
  }
  const filled = fillGaps(positions) ?? positions;
  const rest = withoutFolds(filled);
  const isMended = isClosedTriangleMesh([{ positions: rest }]);
  return { positions: isMended ? rest : filled, isClosed: isMended };
}

const MOST_LACKING = 0.02; // of the area and of the volume: more is a fault of the model, which is told

/**
 * The triangles without the gaps of some Booleans, if that is all they lack. The library rounds each outline to a grid of
 * its own. So the walls of outlines that have a hole in common don't quite meet once these are extruded and joined, and
 * some of their faces are left out.
 */
function fillGaps(positions: Float32Array): Float32Array | undefined {
  const mended = mendTriangles(positions);
  if (!mended) return undefined;
  const [before, after] = [measureSurface(weldCorners(positions)), measureSurface(mended)];
  const areAlike = (['area', 'volume'] as const).every(
    (size) => Math.abs(after[size] - before[size]) <= MOST_LACKING * after[size],
  );
  return areAlike ? separateCorners(mended) : undefined;
}

function positionsOf(triangles: Polygons, factor: number): Float32Array {
  const positions = new Float32Array(triangles.length * 9);
  for (const [triangle, { vertices }] of triangles.entries()) {
    for (const [corner, [x, y, z]] of (vertices as Vertex[]).entries()) {
      positions.set([x / factor, y / factor, z / factor], triangle * 9 + corner * 3);
    }
  }
  return positions;
}

/**
 * Where two edges run a step of the grid apart, the library may leave a sliver between them together with its back. Both
 * enclose nothing, but have edges in common with the faces beside them.
 */
function withoutFolds(corners: Float32Array): Float32Array {
  const { positions, triangles } = weldCorners(corners);
  const faces = Array.from({ length: triangles.length / 3 }, (_, face) =>
    triangles.subarray(face * 3, face * 3 + 3),
  );
  const alike = Map.groupBy(faces, (face) => face.toSorted().join(' '));
  const rest = [...alike.values()].filter((faces) => !isFold(faces)).flat();
  return separateCorners({
    positions,
    triangles: Uint32Array.from(rest.flatMap((face) => [...face])),
  });
}

/** Whether faces of the same corners are one and its back, and not one that is there twice, as of a body within itself. */
function isFold([face, back, ...more]: readonly Uint32Array[]): boolean {
  if (!face || !back || more.length > 0) return false;
  return back[(back.indexOf(face[1]!) + 1) % 3] === face[0];
}

type Polygons = Solid['polygons'];
type Vertex = [x: number, y: number, z: number];

/**
 * A copy of the solid at the size at which the library rounds it to a grid of about this width. As a power of
 * two, the factor changes no digit of a coordinate.
 */
export function scaleToGrid(
  { geometries, measurements, transforms }: Modeling,
  solid: Solid,
  width: number,
): { readonly scaled: Solid; readonly factor: number } {
  const copy = geometries.geom3.clone(solid); // measuring moves the corners of what it is given
  const factor = 2 ** Math.round(Math.log2(width / measurements.measureEpsilon(copy)));
  return { scaled: transforms.scale([factor, factor, factor], copy), factor };
}
