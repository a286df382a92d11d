import { detectEdges } from '@zorlen/gltf';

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
  const { positions, triangles } = joinPieces(pieces);
  const bent = new Set(splitSegments(detectEdges(positions, triangles, FLAT).positions).map(keyOf));
  return edges.map((segments) =>
    Float32Array.from(
      splitSegments(segments)
        .filter((one) => bent.has(keyOf(one)))
        .flat(),
    ),
  );
}

function joinPieces(pieces: readonly SurfacePiece[]): SurfacePiece {
  const sum = (lengthOf: (piece: SurfacePiece) => number) =>
    pieces.reduce((total, piece) => total + lengthOf(piece), 0);
  const positions = new Float32Array(sum((piece) => piece.positions.length));
  const triangles = new Uint32Array(sum((piece) => piece.triangles.length));
  let coordinate = 0;
  let corner = 0;
  for (const piece of pieces) {
    positions.set(piece.positions, coordinate);
    for (const vertex of piece.triangles) triangles[corner++] = coordinate / 3 + vertex;
    coordinate += piece.positions.length;
  }
  return { positions, triangles };
}

/** Six coordinates each. */
function splitSegments(ends: Float32Array): number[][] {
  return Array.from({ length: ends.length / 6 }, (_, index) => [
    ...ends.subarray(index * 6, index * 6 + 6),
  ]);
}

/** The same from both ends. */
function keyOf(segment: readonly number[]): string {
  return [segment.slice(0, 3).join(), segment.slice(3).join()].toSorted().join(' ');
}
