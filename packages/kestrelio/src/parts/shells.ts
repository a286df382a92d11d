import type { KernelFace } from '@zorlen/nurbs-kernel';
import { _held } from '../topology/body.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { Shell } from '../bodies/shell.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { _shellsOf } from '../topology/shells.ts';
import '../booleans/booleans.ts';
import { Part } from '../bodies/part.ts';

declare module '../bodies/part.ts' {
  interface Part {
    /**
     * The closed sheets that bound it: the outside of each solid, then the wall of each cavity. Faces
     * between two cells of a merged part lie in none.
     */
    shells(): ShapeList<Shell>;
    /** The closed spaces inside it, each as a part of its own, less what floats in them. */
    voids(): ShapeList<Part>;
    /** The parts that don't touch each other, each as a part of its own. */
    solids(): ShapeList<Part>;
  }
}

attachMethods(Part, {
  solids() {
    const pieces = kernelCall('solids', () => ext.separate_bodies(this._brep));
    return _list(
      pieces.map((piece) => {
        const part = this._like(piece);
        part._h.imported = this._h.imported;
        return part;
      }),
    );
  },

  voids() {
    return scope(() => {
      const cavities = kernelCall('voids', () => ext.void_shells(this._brep));
      const bodies = cavities.map((ofCavity) => ofCavity.map((body) => Part._wrap(body)));
      return _list(
        bodies.map(([wall, ...floating]) => {
          const space = floating.length > 0 ? wall!.cut(floating) : wall!;
          const problem = space._solidProblem();
          if (problem === null) return space;
          throw new ModelingError(`voids: a cavity came out as a body that is ${problem}`);
        }),
      );
    });
  },

  shells() {
    const [records] = _shellsOf(this);
    const faces = k.brep_faces(this._brep);
    const wanted = ['outside', 'void'].flatMap((kind) =>
      records.filter((shell) => shell.kind === kind),
    );
    const sew = (own: readonly KernelFace[]) => {
      const copy = kernelCall('shells', () => ext.copy_faces(own));
      const handle = _held(copy, ({ brep }) =>
        kernelCall('shells', () => k.stitch_into_shell(brep)),
      );
      handle.imported = this._h.imported;
      return Shell._wrap(handle);
    };
    return scope(() => _list(wanted.map((shell) => sew(shell.faces.map((at) => faces[at]!)))));
  },
});
