import { boxOfCurve, boxOfPoints } from '../curves/box.ts';
import type { Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { Cone } from '../surfaces/data.ts';
import { add, combine, cross, distance, dot, scaled, subtract, type Vector } from '../vectors.ts';

/** Edges in order around a face, and whether it runs along them. */
export type Rim = readonly { readonly edge: number; readonly forward: boolean }[];
type Edges = readonly { readonly curve: Curve; readonly start: number; readonly end: number }[];

/**
 * The rims of a flat face as they have to run around its normal: the outermost counterclockwise, holes clockwise.
 * `isTurned` tells that the outermost ran the other way, `isOpen` that edges are missing in one.
 */
export function aroundFlatFace(rims: readonly Rim[], edges: Edges, normal: Vector) {
  const sizeOf = (rim: Rim) =>
    distance(...boxOfPoints(rim.flatMap(({ edge }) => boxOfCurve(edges[edge]!.curve))));
  const sizes = rims.length > 1 ? rims.map(sizeOf) : [0];
  const outer = sizes.indexOf(Math.max(...sizes));
  const isClockwise = rims.map((rim) => {
    const points = pointsAlong(rim, edges);
    return dot(areaWithin(points.map((point) => subtract(point, points[0]!))), normal) < 0;
  });
  const loops = rims.map((rim, at) => (isClockwise[at] === (at === outer) ? reversed(rim) : rim));
  const isOpen = !rims.every((rim) => isOneLoop(rim, edges));
  return { loops, isTurned: isClockwise[outer] ?? false, isOpen };
}

const reversed = (rim: Rim): Rim =>
  rim.toReversed().map(({ edge, forward }) => ({ edge, forward: !forward }));

/**
 * The tip of a cone whose file tells one rim around it and no seam, and the cone with its start at the rim's first vertex.
 * OpenCascade finds seams between two rims, but none that ends in a tip.
 */
export function tipWithoutSeam(
  cone: Cone,
  loops: readonly Rim[],
  edges: Edges,
): { readonly tip: Vector; readonly start: number; readonly turned: Cone } | null {
  const [rim, ...others] = loops;
  const isPlain = rim && new Set(rim.map(({ edge }) => edge)).size === rim.length;
  if (!isPlain || others.length > 0 || !isOneLoop(rim, edges)) return null;
  const { origin, x, y, z } = cone.frame;
  const offsets = pointsAlong(rim, edges).map((point) => subtract(point, origin));
  const angles = offsets.map((offset) => Math.atan2(dot(offset, y), dot(offset, x)));
  const steps = angles.map((angle, at) => angles[(at + 1) % angles.length]! - angle);
  const around = steps.reduce((sum, step) => sum + Math.atan2(Math.sin(step), Math.cos(step)), 0);
  if (Math.abs(around) < Math.PI) return null;
  const out = combine([0, 0, 0], Math.cos(angles[0]!), x, Math.sin(angles[0]!), y);
  const { edge, forward } = rim[0]!;
  return {
    tip: add(origin, scaled(z, -cone.radius / Math.tan(cone.halfAngle))),
    start: edges[edge]![forward ? 'start' : 'end'],
    turned: { ...cone, frame: { origin, x: out, y: cross(z, out), z } },
  };
}

function isOneLoop(rim: Rim, edges: Edges): boolean {
  const ends = rim.map(({ edge, forward }) => {
    const { start, end } = edges[edge]!;
    return forward ? { start, end } : { start: end, end: start };
  });
  return rim.length > 0 && ends.every(({ end }, at) => end === ends[(at + 1) % ends.length]!.start);
}

/** Points in order along a rim, enough to tell which way it runs. */
const pointsAlong = (rim: Rim, edges: Edges): Vector[] =>
  rim.flatMap(({ edge, forward }) => {
    const { curve } = edges[edge]!;
    const steps = curve.kind === 'line' ? [0] : [0, 0.25, 0.5, 0.75];
    return steps.map((step) => {
      const share = forward ? step : 1 - step;
      return pointOn(curve, curve.from + share * (curve.to - curve.from));
    });
  });

/** Twice the area that a polygon encloses, along the normal around which it runs counterclockwise. */
const areaWithin = (points: readonly Vector[]): Vector =>
  points.map((point, at) => cross(point, points[(at + 1) % points.length]!)).reduce(add);
