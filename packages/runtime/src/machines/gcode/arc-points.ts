import { positionOf, type Position } from './positions.ts';
import { axesOfPlane, distanceOf, readArc, sweepOf, type ArcInput } from './arcs.ts';

const CHORD = 1; // millimetres

/** Takes an arc apart into short lines, as the controller does. For a picture, small arcs need a largest turn, too. */
export function arcPoints(
  input: ArcInput,
  largestTurn = Infinity, // radians between two points
): { readonly error: number } | { readonly points: Position[] } {
  const arc = readArc(input);
  if ('error' in arc) return arc;
  const { start, end, plane } = input;
  const [first, second] = axesOfPlane(plane);
  const radius = distanceOf(arc.centre, arc.start);
  const { from, sweep } = sweepOf(arc);
  const turn = Math.abs(sweep);
  const count = Math.max(1, Math.ceil((turn * radius) / CHORD), Math.ceil(turn / largestTurn));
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
