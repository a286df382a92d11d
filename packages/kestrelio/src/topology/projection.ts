import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext } from '../kernel/module.ts';
import { _freed } from './curves.ts';
import { Edge } from './edge.ts';
import { Face } from './face.ts';
import { type ShapeList, _list } from './shape-list.ts';
import type { Wire } from './wire.ts';

declare module './face.ts' {
  interface Face {
    /** A curve laid onto the face along the face's normals: a free edge for each piece that stays on it. */
    project(curve: Edge | Wire): ShapeList<Edge>;
  }
}

attachMethods(Face, {
  project(curve) {
    const tolerance = 1e-8 * Math.max(1, this.bbox().union(curve.bbox()).diagonal);
    const pieces = curve
      .edges()
      .flatMap((edge) =>
        _freed([edge._copyCurve()], ([copy]) =>
          kernelCall('Face.project', () => ext.normal_project([this._f], copy!, tolerance)),
        ),
      );
    return _list(pieces.map(([piece]) => Edge._fromCurve(piece)));
  },
});
