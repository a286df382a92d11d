import type { PointPlace } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { Vertex } from '../topology/vertex.ts';
import { type PointLike, _vec } from '../values/vector.ts';
import { Part } from './part.ts';

declare module './part.ts' {
  interface Part {
    /**
     * Where a point lies: "inside" the material, "outside" it, also in a cavity, or "on" the surface, with the
     * vertex, edge or face that carries it.
     */
    classify(
      point: PointLike,
      tolerance?: number | null,
    ): readonly ['inside' | 'outside', null] | readonly ['on', Vertex | Edge | Face];
    /** Where many points lie, as the kernel tells it. */
    _classify(
      points: readonly (readonly number[])[],
      tolerance?: number | null,
    ): readonly PointPlace[];
  }
}

// Kernels hold the surfaces, edges and corners of a solid together to within this.
const TOLERANCE = 1e-5;

attachMethods(Part, {
  classify(point, tolerance = null) {
    const [[place, item]] = this._classify([_vec(point).toArray()], tolerance) as [PointPlace];
    switch (place) {
      case 'face':
        return ['on', new Face(this, k.brep_faces(this._brep)[item]!)];
      case 'edge':
        return ['on', Edge._of(this, k.brep_edges(this._brep)[item]!)];
      case 'vertex':
        return ['on', Vertex._of(this, k.brep_vertices(this._brep)[item]!)];
      default:
        return [place, null];
    }
  },

  _classify(points, tolerance = null) {
    const triples = points as readonly (readonly [number, number, number])[];
    return kernelCall('classify', () =>
      ext.classify_points(this._brep, triples, tolerance ?? TOLERANCE),
    );
  },
});
