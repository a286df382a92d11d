import { Line } from '../curves/lines.ts';
import '../topology/edge-edits.ts';
import type { Edge } from '../topology/edge.ts';
import '../topology/meetings.ts';
import type { Vector } from '../values/vector.ts';
import { minBy } from './complex.ts';

// Millimetres. An edge between ends as close as this would be too short for the kernel.
const ONE_PLACE = 1e-7;

/** Moves the end of `a` or the start of `b`, which lie close together, so that they are one place. */
export function withOneJoint(a: Edge, b: Edge): [a: Edge, b: Edge] {
  if (a.end.distanceTo(b.start) <= ONE_PLACE) return [a, b];
  const bends = ({ geomType }: Edge) => ['circle', 'line', 'bspline'].indexOf(geomType);
  if (bends(a) < bends(b)) return [a, b.match({ start: a.end })];
  return [a.geomType === 'line' ? Line(a.start, b.start) : a.match({ end: b.start }), b];
}

/** Two edges up to the place next to a corner where they meet, or null. */
export function cutAtMeeting(
  a: Edge,
  b: Edge,
  corner: Vector,
  tol: number,
): [a: Edge, b: Edge] | null {
  const meetingsWithin = (tolerance: number) => a.intersections(b, { tolerance });
  // Moved curves are exact to `tol` only, so that those of a nearly smooth joint may just miss each other.
  const exact = meetingsWithin(1e-3 * tol);
  const meetings = exact.length > 0 ? exact : meetingsWithin(tol);
  if (meetings.length === 0) return null;
  const meeting = minBy(meetings, (point) => point.distanceTo(corner));
  return withOneJoint(a.trim(0, a.paramAtPoint(meeting)), b.trim(b.paramAtPoint(meeting), 1));
}
