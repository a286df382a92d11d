import type { Message_ProgressRange, TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings } from '../instance.ts';

/**
 * The build's own function writes a shape's mesh along, which makes a file of 900 bytes one of 300 KB. A copy of
 * the shape would have none, but also no solids in common any more, so the shape itself loses its mesh.
 */
export function createBinTools(oc: Bindings): Bindings['BinTools'] {
  const { Write } = oc.BinTools;

  function write(shape: TopoDS_Shape, path: string, ...options: unknown[]): boolean {
    const range = options.pop() as Message_ProgressRange;
    const [withTriangles = true] = options;
    if (withTriangles === false) oc.BRepTools.Clean(shape, true);
    return Write(shape, path, range);
  }

  return Object.assign(Object.create(oc.BinTools), { Write: write });
}
