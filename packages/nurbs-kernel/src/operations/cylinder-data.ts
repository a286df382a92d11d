/*
 * Writes out a closed cylinder as plain data, without calling OpenCascade. Small helpers make the
 * curves and planes, and the literal at the end joins them. Its parts refer to each other by their
 * positions in the arrays, so moving a vertex, edge or face means changing each index that points
 * to it.
 */
import type { BodyData, CoEdge } from '../bodies/data.ts';
import type { Circle, Line } from '../curves/data.ts';
import type { Frame, Plane } from '../surfaces/data.ts';
import type { Vector } from '../vectors.ts';

const FULL_TURN = 2 * Math.PI;
const EDGE_TURN = 6.28318530717959; // OpenCascade writes the ranges of edges with 15 digits
const TOLERANCE = 1e-7; // what OpenCascade gives its primitives
/**
 * These arrays are shared by all results, so writing into one would change every cylinder.
 */
const x: Vector = [1, 0, 0];
const y: Vector = [0, 1, 0];
const z: Vector = [0, 0, 1];

/**
 * What would be read of OpenCascade's upright cylinder, with the same numbers for its items: the top's edge, the seam
 * and the bottom's edge; the side, the top and the bottom. Models are full of cylinders, and reading takes longer.
 */
export function cylinderData([cx, cy, cz]: Vector, radius: number, height: number): BodyData {
  const base: Vector = [cx, cy, cz];
  const top: Vector = [cx, cy, cz + height];
  // The seam lies at angle 0, where the circles also begin: centre (1, -2, 3) and radius 0.75 give
  // (1.75, -2, 3).
  const startOf = ([, , level]: Vector): Vector => [cx + radius, cy, level];
  const circle = (centre: Vector): Circle => ({
    kind: 'circle',
    centre,
    x,
    y,
    radius,
    from: 0,
    to: EDGE_TURN,
  });
  const line = (origin: Vector, direction: Vector, to: number): Line => ({
    kind: 'line',
    origin,
    direction,
    from: 0,
    to,
  });
  const frame = (origin: Vector): Frame => ({ origin, x, y, z });
  const plane = (origin: Vector): Plane => ({
    kind: 'plane',
    frame: frame(origin),
    u: [-Infinity, Infinity],
    v: [-Infinity, Infinity],
  });
  // The centre is the origin of the plane's own frame, so both rims have the same circle in its
  // parameters. Both planes have z upwards; only `natural: false` turns the bottom outwards.
  const rim = (edge: number): CoEdge => ({ edge, forward: true, uv: circle([0, 0, 0]) });
  const edge = { tolerance: TOLERANCE };
  // On the side, u is the angle and v the height above the base. Its loop goes back along the top,
  // down the seam at u = 0, along the bottom and up the seam at u = 2π, so edge 1 occurs twice,
  // once in each direction.
  return {
    vertices: [top, base].map((centre) => ({ point: startOf(centre), tolerance: TOLERANCE })),
    edges: [
      { ...edge, curve: circle(top), start: 0, end: 0, nativeIndex: 0 },
      { ...edge, curve: line(startOf(base), z, height), start: 1, end: 0, nativeIndex: 1 },
      { ...edge, curve: circle(base), start: 1, end: 1, nativeIndex: 2 },
    ],
    faces: [
      {
        surface: {
          kind: 'cylinder',
          frame: frame(base),
          radius,
          u: [0, FULL_TURN],
          v: [-Infinity, Infinity],
        },
        natural: true,
        tolerance: TOLERANCE,
        loops: [
          [
            { edge: 0, forward: false, uv: line([0, height, 0], x, EDGE_TURN) },
            { edge: 1, forward: false, uv: line([0, 0, 0], y, height) },
            { edge: 2, forward: true, uv: line([0, 0, 0], x, EDGE_TURN) },
            { edge: 1, forward: true, uv: line([FULL_TURN, 0, 0], y, height) },
          ],
        ],
      },
      { surface: plane(top), natural: true, tolerance: TOLERANCE, loops: [[rim(0)]] },
      { surface: plane(base), natural: false, tolerance: TOLERANCE, loops: [[rim(2)]] },
    ],
    shells: [
      {
        solid: 0,
        faces: [
          { face: 0, natural: true },
          { face: 1, natural: true },
          { face: 2, natural: false },
        ],
      },
    ],
  };
}
