/*
 * Writes an edge as a basis curve, trimmed where needed, and a wire as a composite of its edges.
 * Reversed edges keep their basis and are turned by their trims, so what comes out runs as the
 * edge does.
 */
import { ext } from '../../kernel/module.ts';
import type { Edge } from '../../topology/edge.ts';
import { Wire } from '../../topology/wire.ts';
import { _bsplineCurve, _writeConic } from './geometry-writer.ts';
import { _r, _refs } from './literals.ts';
import type { _Writer } from './writer.ts';

/** A curve that stands by itself, in the direction of its edge or wire. */
export function _writeCurve(w: _Writer, shape: Edge | Wire, name: string): number {
  if (!(shape instanceof Wire)) return writeEdge(w, shape, name);
  const segments = shape._edges.map((edge) => {
    const curve = writeEdge(w, edge, "''");
    // The segment's sense can stay .T. because writeEdge has already dealt with the edge's
    // direction.
    return w.add(`COMPOSITE_CURVE_SEGMENT(.CONTINUOUS.,.T.,#${curve})`);
  });
  return w.add(`COMPOSITE_CURVE(${name},${_refs(segments)},.F.)`);
}

function writeEdge(w: _Writer, edge: Edge, name: string): number {
  const data = ext.curve_data(edge._curve(), false);
  const trimmed = (basis: number, [from, to]: readonly [number, number]) => {
    // Trims and sense must turn together: a reversed edge over 0 to 2 is written from 2 to 0 with
    // .F.
    const [first, last] = edge._rev ? [to, from] : [from, to];
    const trims = [first, last].map((t) => `(PARAMETER_VALUE(${_r(t)}))`).join();
    const sense = edge._rev ? '.F.' : '.T.';
    return w.add(`TRIMMED_CURVE(${name},#${basis},${trims},${sense},.PARAMETER.)`);
  };
  switch (data.kind) {
    case 'line': {
      // The line is laid against a reversed edge, because trimmed() turns it back by going from 1
      // to 0.
      const [from, to] = edge._rev ? [edge.end, edge.start] : [edge.start, edge.end];
      return trimmed(w.line(from.toArray(), to.toArray()), [0, 1]);
    }
    case 'circle':
    case 'ellipse': {
      // The writer starts an ellipse at its larger radius.
      const turn = data.kind === 'ellipse' && data.radius1 < data.radius2 ? Math.PI / 2 : 0;
      const [from, to] = edge._range();
      return trimmed(_writeConic(w, data), [from - turn, to - turn]);
    }
    case 'bspline':
      if (!edge._rev) return _bsplineCurve(w, data, name);
      // The name goes on the trimmed curve, not on its basis.
      return trimmed(_bsplineCurve(w, data), [data.knots[0]!, data.knots.at(-1)!]);
  }
}
