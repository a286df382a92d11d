import type {
  NCollection_List_TopoDS_Shape,
  OpenCascadeInstance,
  TopoDS_Shape,
} from '@zorlen/opencascade';

/** Lends a list of the shapes. */
export function withShapeList<Result>(
  oc: OpenCascadeInstance,
  shapes: readonly TopoDS_Shape[],
  use: (list: NCollection_List_TopoDS_Shape) => Result,
): Result {
  const list = new oc.NCollection_List_TopoDS_Shape();
  for (const shape of shapes) list.Append(shape).delete(); // it gives a copy of the shape back
  try {
    return use(list);
  } finally {
    emptyAndDelete(list);
  }
}

/** Lends the shapes of a list that OpenCascade made one after the other, and frees the list. */
export function drainShapeList(
  list: NCollection_List_TopoDS_Shape,
  use: (shape: TopoDS_Shape) => void,
): void {
  try {
    while (list.Extent() > 0) {
      using first = list.First();
      use(first);
      list.RemoveFirst();
    }
  } finally {
    emptyAndDelete(list);
  }
}

/** Deleting a list alone would leave its shapes behind, with their solids. */
function emptyAndDelete(list: NCollection_List_TopoDS_Shape): void {
  list.Clear();
  list.delete();
}
