import { detectEdges, weld } from '@zorlen/gltf';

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
  const { ids } = weld([detectEdges(positions, triangles, FLAT).positions, ...edges]);
  const [bends, ...borders] = ids.map(numberSegments);
  const bent = new Set(bends);
  return edges.map((ends, index) =>
    ends.filter((_, at) => bent.has(borders[index]![Math.floor(at / 6)]!)),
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

/** Gives a segment the same number from both of its ends, which are numbered themselves. */
function numberSegments(ends: Uint32Array): Float64Array {
  return Float64Array.from({ length: ends.length / 2 }, (_, index) => {
    const [one, other] = [ends[index * 2]!, ends[index * 2 + 1]!];
    return Math.min(one, other) * 2 ** 26 + Math.max(one, other);
  });
}
