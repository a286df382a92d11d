import type { FaceData } from '../bodies/data.ts';
import { regionOf } from '../bodies/uv-region.ts';
import type { BodyPlan, FacePlan } from '../bodies/text/write-shape.ts';
import { breaksBetween } from '../curves/breaks.ts';
import type { Curve } from '../curves/data.ts';
import { pointOn, wrapInto } from '../curves/evaluate.ts';
import { movedCurve, movePoint, placementInverse, placementOf } from '../placements.ts';
import { invalidInput } from '../runtime/failures.ts';
import type { Frame, Plane } from '../surfaces/data.ts';
import {
  add,
  cross,
  distance,
  norm,
  perpendicular,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { type PlanarLoop, crossingOf, splitIntoLoops } from './planar-loops.ts';

const endless = [-Infinity, Infinity] as const;
const TOLERANCE = 1e-7;

/**
 * The flat faces that closed outlines bound, outer ones and holes in any order. They look to the side of `normal`;
 * without one, to the side from which the first outline runs counterclockwise.
 */
export function planPlanarFaces(given: readonly Curve[], normal?: Vector): BodyPlan {
  const curves = given.map(longestAxisFirst);
  const { flat, frame, height, size } = flattened(curves, normal);
  if (!(height <= 1e-6 * size)) throw invalidInput(`the outline leaves its plane by ${height}`);

  const loops = splitIntoLoops(flat, 1e-6 * size);
  const crossing = crossingOf(loops, size);
  if (crossing) {
    const place = movePoint(placementOf(frame), crossing).map((c) => Number(c.toPrecision(6)));
    throw invalidInput(`the outline crosses or touches itself at (${place.join(', ')})`);
  }
  if (loops.some(({ area }) => !(Math.abs(area) > 1e-12 * size * size))) {
    throw invalidInput('the outline encloses no area');
  }
  return planOf(curves, loops, frame);
}

/** Whether `planPlanarFaces` finds a plane for the outlines. */
export function liesInPlane(outlines: readonly Curve[]): boolean {
  const { height, size } = flattened(outlines);
  return height <= 1e-6 * size;
}

/** The curves as they lie in a frame of their own, and how far they leave its plane. */
function flattened(curves: readonly Curve[], normal?: Vector) {
  if (curves.length === 0) throw invalidInput('an outline needs at least one curve');
  const points = curves.flatMap(pointsAlong);
  // Drawings may have more points than a call takes arguments.
  const size = points.reduce((most, point) => Math.max(most, distance(points[0]!, point)), 1);
  const frame = frameOf(points, normal);
  const toPlane = placementInverse(frame);
  const flat = curves.map((curve) => movedCurve(curve, toPlane));
  const height = flat
    .flatMap(pointsAlong)
    .reduce((most, [, , z]) => Math.max(most, Math.abs(z)), 0);
  return { flat, frame, height, size };
}

/** OpenCascade's ellipses count their parameter from the longer axis. */
export function longestAxisFirst(curve: Curve): Curve {
  if (curve.kind !== 'ellipse' || curve.major >= curve.minor) return curve;
  const { x, y, major, minor, from, to } = curve;
  // A whole ellipse may start anywhere. An arc's range must not begin below 0.
  const isWhole = to - from >= 2 * Math.PI - 1e-12;
  const start = isWhole ? 0 : wrapInto(from - Math.PI / 2, 0, 2 * Math.PI);
  const turned = { x: y, y: scaled(x, -1), major: minor, minor: major };
  return { ...curve, ...turned, from: start, to: start + to - from };
}

function frameOf(points: readonly Vector[], normal?: Vector): Frame {
  const origin = points[0]!;
  const z = normal ? unit(normal) : unit(windingOf(points));
  if (norm(z) === 0) throw invalidInput('the outline encloses no area');
  const x = perpendicular(z);
  return { origin, x, y: cross(z, x), z };
}

/** Twice the area of the polygon through the points, as a normal. */
export function windingOf(points: readonly Vector[]): Vector {
  const origin = points[0]!;
  let sum: Vector = [0, 0, 0];
  for (const [i, point] of points.slice(1).entries()) {
    sum = add(sum, cross(subtract(points[i]!, origin), subtract(point, origin)));
  }
  return sum;
}

/** Points along the curve without its end, where the next curve starts. */
function pointsAlong(curve: Curve): Vector[] {
  if (curve.kind === 'line') return [pointOn(curve, curve.from)];
  const breaks = breaksBetween(curve, curve.from, curve.to);
  return breaks.slice(1).flatMap((to, i) => {
    const from = breaks[i]!;
    return Array.from({ length: 12 }, (_, k) => pointOn(curve, from + ((to - from) * k) / 12));
  });
}

function planOf(curves: readonly Curve[], loops: readonly PlanarLoop[], frame: Frame): BodyPlan {
  const surface: Plane = { kind: 'plane', frame, u: endless, v: endless };
  const vertices: BodyPlan['vertices'][number][] = [];
  const edges: BodyPlan['edges'][number][] = [];
  const wires = loops.map((loop) => {
    const own = curves.slice(edges.length, edges.length + loop.curves.length);
    const first = vertices.length;
    for (const [i, curve] of own.entries()) {
      const point = pointOn(curve, curve.from);
      const before = own.at(i - 1)!;
      const gap = distance(point, pointOn(before, before.to));
      vertices.push({ point, tolerance: TOLERANCE + gap });
    }
    const edge = edges.length;
    for (const [i, curve] of own.entries()) {
      const end = first + ((i + 1) % own.length);
      edges.push({ curve, start: first + i, end, tolerance: TOLERANCE });
    }
    return own.map((_, i) => edge + i);
  });
  const around = containersOf(loops, surface);
  const depthOf = (loop: number) => around[loop]!.length;
  // A hole belongs to the innermost outline around it.
  const holesOf = Map.groupBy(loops.keys(), (loop) =>
    around[loop]!.find((outer) => depthOf(outer) === depthOf(loop) - 1),
  );
  const faces = loops.flatMap((_, outer): FacePlan[] => {
    if (depthOf(outer) % 2 === 1) return [];
    const holes = holesOf.get(outer) ?? [];
    const run = (loop: number, counterclockwise: boolean) => {
      const forward = loops[loop]!.area > 0 === counterclockwise;
      const order = forward ? wires[loop]! : wires[loop]!.toReversed();
      return order.map((edge) => ({ edge, forward }));
    };
    const all = [run(outer, true), ...holes.map((hole) => run(hole, false))];
    return [{ surface, tolerance: TOLERANCE, loops: all }];
  });
  return { vertices, edges, faces, shells: [] };
}

/** For each loop the numbers of those around it. Drawings have thousands, most of them beside each other. */
function containersOf(loops: readonly PlanarLoop[], surface: Plane): number[][] {
  const faces = loops.map(({ curves }): FaceData => ({
    surface,
    natural: true,
    tolerance: TOLERANCE,
    loops: [curves.map((uv, edge) => ({ edge, forward: true, uv }))],
  }));
  const around: number[][] = loops.map(() => []);
  const order = [...loops.keys()].toSorted((a, b) => loops[a]!.box[0][0] - loops[b]!.box[0][0]);
  const holds = (outer: number, inner: number) => {
    const [low, high] = loops[outer]!.box;
    const [lowest, highest] = loops[inner]!.box;
    if (![0, 1].every((axis) => low[axis]! <= lowest[axis]! && highest[axis]! <= high[axis]!)) {
      return false;
    }
    const [curve] = loops[inner]!.curves;
    const [u, v] = pointOn(curve!, (curve!.from + curve!.to) / 2);
    return regionOf(faces[outer]!).classify(u, v) === 'inside';
  };
  for (const [place, one] of order.entries()) {
    const right = loops[one]!.box[1][0];
    for (let next = place + 1; next < order.length; next += 1) {
      const other = order[next]!;
      if (loops[other]!.box[0][0] > right) break;
      if (holds(one, other)) around[other]!.push(one);
      else if (holds(other, one)) around[one]!.push(other);
    }
  }
  return around;
}
