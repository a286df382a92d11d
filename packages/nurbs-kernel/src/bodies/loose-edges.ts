import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import { distance, type Vector } from '../vectors.ts';
import { type Body, createBody } from './body.ts';
import { compoundOf } from './native-shapes.ts';
import { writeShape } from './text/write-shape.ts';

/**
 * A body of edges without faces, each known to within the tolerance. Those that end in one place, to within `gap`, share
 * a vertex there.
 */
export function placeEdges(
  oc: OpenCascadeInstance,
  curves: readonly Curve[],
  gap = 1e-6,
  tolerance = 1e-7,
): Body {
  if (curves.length === 0) return createBody(oc, compoundOf(oc, []));
  const vertices: { readonly point: Vector; readonly tolerance: number }[] = [];
  const vertexAt = (point: Vector): number => {
    const known = vertices.findIndex((vertex) => distance(vertex.point, point) <= gap);
    return known < 0 ? vertices.push({ point, tolerance: gap }) - 1 : known;
  };
  const edges = curves.map((curve) => ({
    curve,
    start: vertexAt(pointOn(curve, curve.from)),
    end: vertexAt(pointOn(curve, curve.to)),
    tolerance,
  }));
  return createBody(
    oc,
    oc.BRepToolsWrapper.Read(writeShape({ vertices, edges, faces: [], shells: [] })),
  );
}
