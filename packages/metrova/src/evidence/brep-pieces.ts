import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';

type Box = InstanceType<OpenCascadeInstance['Bnd_Box']>;

export interface Piece {
  readonly shape: TopoDS_Shape;
  readonly box: Box;
}

/**
 * The solids of a shape, and its faces, edges and vertices that belong to none. OpenCascade looks only into single solids for
 * what lies within them, so distances are measured piece by piece.
 */
export function piecesOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): Piece[] {
  const pieces: Piece[] = [];
  for (const [kind, owner] of [
    ['TopAbs_SOLID', 'TopAbs_SHAPE'],
    ['TopAbs_FACE', 'TopAbs_SOLID'],
    ['TopAbs_EDGE', 'TopAbs_FACE'],
    ['TopAbs_VERTEX', 'TopAbs_EDGE'],
  ] as const) {
    using explorer = new oc.TopExp_Explorer(shape, kind, owner);
    for (; explorer.More(); explorer.Next()) {
      const piece = explorer.Current();
      const box = new oc.Bnd_Box();
      oc.BRepBndLib.Add(piece, box, false);
      pieces.push({ shape: piece, box });
    }
  }
  return pieces;
}

export function deletePieces(pieces: readonly Piece[]): void {
  for (const { shape, box } of pieces) {
    shape.delete();
    box.delete();
  }
}

/** How far the pieces of two shapes are apart: 0 where some touch, or one lies in another. */
export function distanceBetween(
  oc: OpenCascadeInstance,
  ones: readonly Piece[],
  others: readonly Piece[],
): number {
  const pairs = ones
    .flatMap((one) => others.map((other) => ({ one, other, least: one.box.Distance(other.box) })))
    .toSorted((a, b) => a.least - b.least);
  let nearest = Infinity;
  for (const { one, other, least } of pairs) {
    if (nearest === 0 || least >= nearest) break;
    using distance = new oc.BRepExtrema_DistShapeShape(one.shape, other.shape);
    if (!distance.IsDone()) throw new Error('OpenCascade found no distance between the shapes.');
    nearest = Math.min(nearest, distance.InnerSolution() ? 0 : distance.Value());
  }
  return nearest;
}
