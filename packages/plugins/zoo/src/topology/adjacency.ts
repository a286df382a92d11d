import {
  getFaceEdgeIndices,
  type BrepReferenceWarning,
  type KittyCadBrepPayload,
} from './payload.ts';

export interface FaceNeighbour {
  readonly edgeIndex: number;
  readonly faceIndex: number;
}

/** The faces that use each edge; a seam's face comes twice. */
export function buildEdgeUses(
  payload: KittyCadBrepPayload,
  faceIndices: readonly number[],
  warnings: BrepReferenceWarning[],
): Map<number, number[]> {
  const uses = new Map<number, number[]>();
  for (const faceIndex of faceIndices) {
    for (const edgeIndex of getFaceEdgeIndices(payload, faceIndex, warnings)) {
      uses.getOrInsertComputed(edgeIndex, () => []).push(faceIndex);
    }
  }
  return uses;
}

/** The neighbours of each face: those that meet it in an edge which no third face uses. */
export function buildAdjacencyByFace(
  edgeUses: ReadonlyMap<number, readonly number[]>,
): Map<number, FaceNeighbour[]> {
  const neighbours = new Map<number, FaceNeighbour[]>();
  const add = (of: number, faceIndex: number, edgeIndex: number) =>
    neighbours.getOrInsertComputed(of, () => []).push({ edgeIndex, faceIndex });
  for (const [edgeIndex, [first, second, ...others]] of edgeUses) {
    if (first === undefined || second === undefined || others.length > 0) continue;
    add(first, second, edgeIndex);
    add(second, first, edgeIndex);
  }
  return neighbours;
}
