import type { Message_ProgressRange, TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings } from '../instance.ts';

/**
 * The build's own function writes a shape's mesh along, which makes a file of 900 bytes one of 300 KB. A copy of
 * the shape would have none, but also no solids in common any more, so the shape itself loses its mesh.
 */
export function createBinTools({ BinTools, BRepTools }: Bindings): Bindings['BinTools'] {
  return class extends BinTools {
    /** Takes a range last, and before it nothing or the format. */
    static override Write(shape: TopoDS_Shape, path: string, ...options: any[]): boolean {
      const [withTriangles] = options;
      if (withTriangles === false) BRepTools.Clean(shape, false); // leaves faces that are nothing but a mesh
      return BinTools.Write(shape, path, options.at(-1) as Message_ProgressRange);
    }
  };
}
