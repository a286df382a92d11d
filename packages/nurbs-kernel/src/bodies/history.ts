import type {
  IndexedShapeMap,
  NCollection_List_TopoDS_Shape,
  TopoDS_Shape,
} from '@zorlen/opencascade';
import type { Body, Marks } from './body.ts';
import { descendedMarks, type Ancestors } from './descent.ts';
import { drainShapeList } from './shape-lists.ts';

/** An algorithm of OpenCascade that tells what became of what it was given. */
export interface History {
  Modified(shape: TopoDS_Shape): NCollection_List_TopoDS_Shape;
  Generated(shape: TopoDS_Shape): NCollection_List_TopoDS_Shape;
  IsDeleted(shape: TopoDS_Shape): boolean;
}

/**
 * The marks that a body has from those that went into an algorithm. Faces descend from faces and edges from edges: where
 * two bodies meet, the edges are new, though faces generated them.
 */
export function descentThrough(history: History, sources: readonly Body[], result: Body): Marks {
  const { prototype } = result;
  const edgeAt = new Map(prototype.data.edges.map(({ nativeIndex }, edge) => [nativeIndex, edge]));
  const ancestors = sources.map((body): Ancestors => {
    const old = body.prototype;
    const follow = (items: IndexedShapeMap, index: number, among: IndexedShapeMap): number[] => {
      using item = body.placeItem(items.FindKey(index + 1));
      return followers(history, item, among);
    };
    const faces = inverted(
      old.data.faces.map((_, face) => follow(old.nativeFaces, face, prototype.nativeFaces)),
    );
    const edges = inverted(
      old.data.edges.map(({ nativeIndex, curve }) =>
        curve
          ? follow(old.nativeEdges, nativeIndex, prototype.nativeEdges).map((native) =>
              edgeAt.get(native)!,
            )
          : [],
      ),
    );
    return { body, faces: (face) => faces.get(face) ?? [], edges: (edge) => edges.get(edge) ?? [] };
  });
  return descendedMarks(prototype, ancestors);
}

/** For each face of a body that went into an algorithm, the faces of the result that it became. */
export function facesAfter(history: History, source: Body, result: Body): number[][] {
  const { nativeFaces, data } = source.prototype;
  return data.faces.map((_, face) => {
    using item = source.placeItem(nativeFaces.FindKey(face + 1));
    return followers(history, item, result.prototype.nativeFaces);
  });
}

/** Numbers from 0 of what the item became, in the given map. */
function followers(history: History, item: TopoDS_Shape, among: IndexedShapeMap): number[] {
  if (history.IsDeleted(item)) return [];
  const numbers: number[] = [];
  const enter = (shape: TopoDS_Shape) => {
    const number = among.FindIndex(shape);
    if (number > 0) numbers.push(number - 1);
  };
  const modified = history.Modified(item);
  if (modified.Extent() === 0) enter(item); // of an unchanged item nothing is told
  drainShapeList(modified, enter);
  drainShapeList(history.Generated(item), enter);
  return numbers;
}

/** Tells what each new item was, from what each old one became. */
function inverted(followers: readonly (readonly number[])[]): Map<number, number[]> {
  const ancestors = new Map<number, number[]>();
  for (const [old, now] of followers.entries()) {
    for (const item of now) ancestors.getOrInsertComputed(item, () => []).push(old);
  }
  return ancestors;
}
