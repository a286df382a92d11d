import { positionOf, type Position } from './positions.ts';
import { axesOfPlane, distanceOf, readArc, sweepOf, type ArcInput } from './arcs.ts';

const CHORD = 1; // millimetres

/** Takes an arc apart into short lines, as the controller does. */
export function arcPoints(
  input: ArcInput,
): { readonly error: number } | { readonly points: Position[] } {
  const arc = readArc(input);
  if ('error' in arc) return arc;
  const { start, end, plane } = input;
  const [first, second] = axesOfPlane(plane);
  const radius = distanceOf(arc.centre, arc.start);
  const { from, sweep } = sweepOf(arc);
  const count = Math.max(1, Math.ceil((Math.abs(sweep) * radius) / CHORD));
  const points = Array.from({ length: count }, (_, index) => {
    const share = (index + 1) / count;
    if (share === 1) return end;
    const angle = from + sweep * share;
    return positionOf((axis) => {
      if (axis === first) return arc.centre.x + radius * Math.cos(angle);
      if (axis === second) return arc.centre.y + radius * Math.sin(angle);
      return start[axis] + (end[axis] - start[axis]) * share;
    });
  });
  return { points };
}
