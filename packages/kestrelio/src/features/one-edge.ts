import { Sketch } from '../bodies/sketch.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { ShapeList } from '../topology/shape-list.ts';
import { Wire } from '../topology/wire.ts';
import { _typeName } from '../values/text.ts';

/** The one edge that a curve stands for: wires are joined, and regions give their outline. `what` stands in messages. */
export function _oneEdge(curve: unknown, what: string): Edge {
  if (curve instanceof Edge) return curve;
  if (curve instanceof Wire) return curve.toEdge();
  if (curve instanceof Face) return curve.outerWire().toEdge();
  if (curve instanceof Sketch) return _oneEdge(curve.faces().one(), what);
  if (curve instanceof ShapeList) {
    return _oneEdge(curve.length === 1 ? curve.one() : new Wire(curve), what);
  }
  throw new TypeError(`${what} is an edge or a wire, got ${_typeName(curve)}`);
}
