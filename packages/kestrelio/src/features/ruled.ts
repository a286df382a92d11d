import { kernelCall } from '../kernel/calls.ts';
import { k } from '../kernel/module.ts';
import { Shell } from '../bodies/shell.ts';
import { _freed } from '../topology/curves.ts';
import type { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import type { ShapeList } from '../topology/shape-list.ts';
import type { Sketch } from '../bodies/sketch.ts';
import type { Wire } from '../topology/wire.ts';
import { _oneEdge } from './one-edge.ts';

/** An edge, or what stands for one: a wire, or the outline of a region. */
export type CurveLike = Edge | Wire | Face | Sketch | ShapeList<Edge | Wire>;

/** The sheet of straight lines between points of two curves that have the same parameter. */
export function ruled(a: CurveLike, b: CurveLike): Shell {
  const edges = [_oneEdge(a, 'ruled: the first curve'), _oneEdge(b, 'ruled: the second curve')];
  const copies = edges.map((edge) => edge._copyCurve());
  return _freed(copies, ([first, second]) =>
    Shell._wrap(kernelCall('ruled', () => k.create_ruled_surface(first!, second!))),
  );
}
