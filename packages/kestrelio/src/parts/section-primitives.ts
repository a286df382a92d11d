import { CenterArc, ThreePointArc } from '../curves/arcs.ts';
import { Line } from '../curves/lines.ts';
import { Circle } from '../sketches/primitives.ts';
import { makeFace } from '../sketches/regions.ts';
import type { Sketch } from '../bodies/sketch.ts';
import '../sketches/solids.ts';
import type { Edge } from '../topology/edge.ts';
import { Wire } from '../topology/wire.ts';
import { Z } from '../values/axis.ts';
import { Plane } from '../values/plane.ts';
import type { Part } from '../bodies/part.ts';

/*
 * Solids that the kernel has no call for: sections in x and z, turned around Z. Angles are degrees, and an
 * arc of null is a whole turn.
 */

const turned = (section: Sketch, arc: number | null): Part =>
  section.on(Plane.XZ).revolve(Z, arc ?? 360);

/** The part of a ball between two latitudes. */
export function _zone(radius: number, from: number, to: number, arc: number | null): Part {
  const at = (latitude: number): readonly [x: number, z: number] => {
    if (latitude <= -90) return [0, -radius];
    if (latitude >= 90) return [0, radius];
    const angle = (latitude * Math.PI) / 180;
    return [radius * Math.cos(angle), radius * Math.sin(angle)];
  };
  const [low, high] = [at(from), at(to)];
  const edges: Edge[] = [ThreePointArc(low, at((from + to) / 2), high)];
  if (high[0] > 0) edges.push(Line(high, [0, high[1]]));
  edges.push(Line([0, high[1]], [0, low[1]]));
  if (low[0] > 0) edges.push(Line([0, low[1]], low));
  return turned(makeFace(Wire._raw(edges)), arc);
}

/** What a circle's arc between two angles and the radii at its ends enclose. */
export function _slice(radius: number, from: number, to: number): Sketch {
  const arc = CenterArc([0, 0], radius, from, to - from);
  return makeFace(Wire._raw([Line([0, 0], arc.start), arc, Line(arc.end, [0, 0])]));
}

/** A ring whose tube or turn isn't whole. The tube's section runs between two angles, or is whole for null. */
export function _partialTorus(
  majorRadius: number,
  minorRadius: number,
  section: readonly [from: number, to: number] | null,
  arc: number | null,
): Part {
  const tube = section ? _slice(minorRadius, ...section) : Circle(minorRadius);
  return turned(tube.translate([majorRadius, 0, 0]), arc);
}
