import { Part } from '../bodies/part.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { Mesh } from '../meshes/mesh.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { _formatG } from '../values/text.ts';

declare module '../meshes/mesh.ts' {
  interface Mesh {
    /** The solid within a closed mesh, with a flat face for all neighbouring triangles in one plane. */
    toPart(maxFaces?: number): Part;
  }
}

attachMethods(Mesh, {
  toPart(maxFaces = 5000) {
    if (!(Number.isInteger(maxFaces) && maxFaces >= 0)) {
      throw new RangeError('toPart: maxFaces must be a whole number, 0 for no limit');
    }
    if (this.length === 0) throw new RangeError('toPart: the mesh has no triangles');
    const openEdges = this._openEdgeCount();
    if (openEdges > 0) {
      throw new ModelingError(
        `toPart: the mesh is open (${openEdges} open edges), and a part needs a closed one; close it first: mesh.fillHoles() or mesh.repaired()`,
      );
    }
    return scope(() => {
      const { brep, faces } = kernelCall(
        'toPart',
        () => ext.brep_from_triangles(this.vertices, this.triangles, true, maxFaces),
        'is the mesh closed, without triangles through each other?',
      );
      if (brep === null) {
        const triangles = Math.max(Math.floor(maxFaces / 2), 4);
        throw new ModelingError(
          `toPart: the part would get ${faces} faces, more than maxFaces=${maxFaces}, and Booleans on it would be slow; decimate the mesh first (mesh.decimate(null, { triangles: ${triangles} })) or give a larger maxFaces`,
        );
      }
      const part = Part._wrap(brep);
      const { volume } = this;
      if (!part.isValid() || volume < 0) {
        throw new ModelingError(
          'toPart: the faceted part is not a valid solid (do triangles cross each other, or face inward?); mesh.repaired() turns them outward',
        );
      }
      if (Math.abs(part.volume - volume) <= 1e-6 * Math.abs(volume)) return part;
      throw new ModelingError(
        `toPart: the faceted part has a volume of ${_formatG(part.volume, 10)}, the mesh ${_formatG(volume, 10)}`,
      );
    });
  },
});
