/*
 * Turns corner points and loops of corner numbers into a plan that `writeShape` can put into text.
 * Each pair of neighbouring corners becomes a straight edge, which the second face to use it takes
 * in reverse. Each face lies on a plane computed from its border, and all faces form one shell of
 * one solid.
 */
import { lineBetween } from '../../curves/make.ts';
import { add, cross, subtract, unit, type Vector } from '../../vectors.ts';
import type { BodyPlan, CoEdgePlan } from './write-shape.ts';

const TOLERANCE = 1e-7;
const endless = [-Infinity, Infinity] as const;

/** The numbers of corners, counterclockwise as seen from outside. */
export type CornerLoop = readonly number[];

/** A solid with flat faces: for each its border, then its holes, which run clockwise. */
export function planPolyhedron(
  points: readonly Vector[],
  faces: readonly (readonly [border: CornerLoop, ...holes: CornerLoop[]])[],
  tolerance = TOLERANCE,
): BodyPlan {
  const edges: BodyPlan['edges'][number][] = [];
  const numbers = new Map<string, number>();
  const edgeBetween = (start: number, end: number): CoEdgePlan => {
    // Neighbouring faces run along a common edge in opposite directions, so the key is looked up
    // turned round. After a face went from 2 to 5, one going from 5 to 2 finds "2 5" and takes
    // that edge backward. Faces that ran the same way would get separate edges.
    const known = numbers.get(`${end} ${start}`);
    if (known !== undefined) return { edge: known, forward: false };
    const curve = lineBetween(points[start]!, points[end]!);
    // `push` gives the new length, so one less is the index.
    const edge = edges.push({ curve, start, end, tolerance }) - 1;
    numbers.set(`${start} ${end}`, edge);
    return { edge, forward: true };
  };
  const edgesAlong = (corners: CornerLoop) =>
    corners.map((corner, at) => edgeBetween(corner, corners[(at + 1) % corners.length]!));
  const loops = faces.map((face) => face.map(edgesAlong));
  return {
    vertices: points.map((point) => ({ point, tolerance })),
    edges,
    faces: faces.map(([border], face) => ({
      surface: planeThrough(border.map((corner) => points[corner]!)),
      tolerance,
      loops: loops[face]!,
    })),
    shells: [{ solid: 0, faces: faces.map((_, face) => ({ face, natural: true })) }],
  };
}

/** The plane of a polygon, its normal on the side from which the corners run counterclockwise. */
function planeThrough(corners: readonly Vector[]) {
  const origin = corners[0]!;
  const [first, ...others] = corners.slice(1).map((corner) => subtract(corner, origin));
  let [sum, last]: [Vector, Vector] = [[0, 0, 0], first!];
  for (const next of others) {
    // Sums the cross products of a fan of triangles, which gives the right side even if some
    // corners are concave. A unit square adds 1 and 1 along z, twice its area.
    sum = add(sum, cross(last, next));
    last = next;
  }
  // The first two corners must differ, as x runs from one to the other.
  const [x, z] = [unit(first!), unit(sum)];
  return {
    kind: 'plane',
    frame: { origin, x, y: cross(z, x), z },
    u: endless,
    v: endless,
  } as const;
}
