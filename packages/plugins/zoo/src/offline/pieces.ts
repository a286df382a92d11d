import type { OpenCascadeInstance, Shape, ShapeKind } from './native-types.ts';
import { typed } from './native-values.ts';

/** Each kind of piece, and what it mustn't belong to. */
const kindsOfPieces: readonly (readonly [ShapeKind, ShapeKind])[] = [
  ['TopAbs_SOLID', 'TopAbs_SHAPE'],
  ['TopAbs_SHELL', 'TopAbs_SOLID'],
  ['TopAbs_FACE', 'TopAbs_SHELL'],
  ['TopAbs_WIRE', 'TopAbs_FACE'],
  ['TopAbs_EDGE', 'TopAbs_WIRE'],
];

/** The separate bodies of a result: its solids, and whatever belongs to none. */
export function topLevelPieces(oc: OpenCascadeInstance, shape: Shape): Shape[] {
  const pieces: Shape[] = [];
  for (const [kind, whole] of kindsOfPieces) {
    const explorer = new oc.TopExp_Explorer(shape, kind, whole);
    for (; explorer.More(); explorer.Next()) pieces.push(typed(oc, explorer.Current()));
  }
  return pieces.length > 0 ? pieces : [shape];
}

/** Operations give a compound, also of a single body. */
export function bodyOf(oc: OpenCascadeInstance, result: Shape): Shape {
  const pieces = topLevelPieces(oc, result);
  return pieces.length === 1 ? pieces[0]! : result;
}
