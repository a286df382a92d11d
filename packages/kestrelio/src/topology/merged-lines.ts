/*
 * Joins neighbouring straight edges of a wire that continue in the same direction. One pass merges
 * along the wire, and a closed wire is then checked across its start.
 */
import { k } from '../kernel/module.ts';
import type { Vector } from '../values/vector.ts';
import { Edge } from './edge.ts';
import { Wire } from './wire.ts';

/** The wire with lines that go straight on made one; the very wire where there are none. */
export function _mergedLines(wire: Wire): Wire {
  if (wire._edges.length < 2) return wire;
  const kept: Edge[] = [];
  for (const edge of wire._edges) {
    const last = kept.at(-1);
    // The merged line replaces the last one kept, so a run of any length shrinks step by step: 0
    // to 1, 1 to 2 and 2 to 3 become 0 to 2, then 0 to 3.
    if (last && goesStraightOn(last, edge)) kept.splice(-1, 1, lineBetween(last.start, edge.end));
    else kept.push(edge);
  }
  const [first] = kept;
  const last = kept.at(-1)!;
  // A closed wire may begin in the middle of a side. A square begun so has five lines and ends
  // with four, its start moved back to a corner.
  if (wire.isClosed && kept.length > 2 && goesStraightOn(last, first!)) {
    kept[0] = lineBetween(last.start, first!.end);
    kept.pop();
  }
  // Each merge shortens the list, so equal lengths mean nothing changed.
  return kept.length === wire._edges.length ? wire : Wire._raw(kept);
}

function goesStraightOn(before: Edge, after: Edge): boolean {
  return (
    before.geomType === 'line' &&
    after.geomType === 'line' &&
    before.end.distanceTo(after.start) <= 1e-9 &&
    before.direction.angleTo(after.direction) < 1e-7
  );
}

function lineBetween(start: Vector, end: Vector): Edge {
  return Edge._fromCurve(k.create_line_segment(start.toArray(), end.toArray()));
}
