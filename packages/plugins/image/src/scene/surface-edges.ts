import { detectEdges, weld, weldTriangles } from '@zorlen/gltf';

export interface SurfacePiece {
  readonly positions: Float32Array;
  readonly triangles: Uint32Array;
}

const FLAT = 1; // degree, far above what rounded coordinates turn a triangle by

/**
 * Finds the edges of each piece of a surface. Faces of a solid end at its edges, but what the modules of an OpenSCAD model
 * have made may go on in the same plane: there, the border isn't drawn.
 */
export function findSurfaceEdges(pieces: readonly SurfacePiece[]): Float32Array[] {
  const edges = pieces.map(
    ({ positions, triangles }) => detectEdges(positions, triangles).positions,
  );
  if (pieces.length === 1) return edges;
  const { positions, corners } = weldTriangles(
    pieces.map((piece) => ({ positions: piece.positions, indices: piece.triangles })),
  );
  const { ids } = weld([detectEdges(positions, corners, FLAT).positions, ...edges]);
  const [bends, ...borders] = ids.map(numberSegments);
  const bent = new Set(bends);
  return edges.map((ends, index) =>
    ends.filter((_, at) => bent.has(borders[index]![Math.floor(at / 6)]!)),
  );
}

/** Gives a segment the same number from both of its ends, which are numbered themselves. */
function numberSegments(ends: Uint32Array): Float64Array {
  return Float64Array.from({ length: ends.length / 2 }, (_, index) => {
    const [one, other] = [ends[index * 2]!, ends[index * 2 + 1]!];
    return Math.min(one, other) * 2 ** 26 + Math.max(one, other);
  });
}
