import { breaksBetween } from '../../curves/breaks.ts';
import type { Curve } from '../../curves/data.ts';
import { pointOn } from '../../curves/evaluate.ts';
import { fitCurve } from '../../curves/fit.ts';
import { closestOnSurface, refineOnSurface } from '../../surfaces/closest.ts';
import { surfaceBreaks } from '../../surfaces/breaks.ts';
import type { Surface } from '../../surfaces/data.ts';
import { evaluateSurface } from '../../surfaces/evaluate.ts';
import { periodsOf } from '../../surfaces/periods.ts';
import { distance, norm, type Vector } from '../../vectors.ts';
import { evenly } from '../skin-edges.ts';

/** How far an edge in u and v may lead off the surface. */
const FIT = 2e-8;

type UV = readonly [u: number, v: number];

const SAMPLES = 16;

/**
 * A curve that lies on a surface, in the surface's u and v, over the same parameters. One of its ends lies near a known
 * place, which tells the turn of a surface that goes round. Null where it isn't smooth there.
 */
export function curveInUv(
  surface: Surface,
  curve: Curve,
  known: UV,
  isKnownAtEnd: boolean,
): Curve | null {
  const { from, to } = curve;
  const span = to - from;
  // At tips u can't be told, so the ends are left out.
  const shares = Array.from({ length: SAMPLES }, (_, at) => (at + 0.5) / SAMPLES);
  if (isKnownAtEnd) shares.reverse();
  let near = known;
  const samples = shares.map((share) => {
    near = placeNear(surface, pointOn(curve, from + span * share), near);
    return { share, place: near };
  });
  if (isKnownAtEnd) samples.reverse();
  const [first, last] = [samples[0]!, samples.at(-1)!];
  const slope = [0, 1].map(
    (axis) => (last.place[axis]! - first.place[axis]!) / (last.share - first.share),
  ) as unknown as UV;
  const linear = (share: number): Vector => [
    first.place[0] + slope[0] * (share - first.share),
    first.place[1] + slope[1] * (share - first.share),
    0,
  ];
  const size = Math.max(1, Math.abs(slope[0]), Math.abs(slope[1]));
  const isLinear = samples.every(
    ({ share, place }) => distance(linear(share), [...place, 0]) <= 1e-9 * size,
  );
  if (isLinear) return lineInUv(linear(0), linear(1), from, to);
  const at = evaluateSurface(surface, ...samples[SAMPLES / 2]!.place, 1);
  const speed = Math.max(norm(at.u), norm(at.v), 1e-9);
  const placeAt = (t: number): Vector => {
    const share = (t - from) / span;
    const index = Math.min(Math.max(Math.round(share * SAMPLES - 0.5), 0), SAMPLES - 1);
    return [...placeNear(surface, pointOn(curve, t), samples[index]!.place), 0];
  };
  const bends = [0, 1].flatMap((axis) => bendsOf(surface, axis, samples, placeAt, from, span));
  const breaks = [...new Set([...breaksBetween(curve, from, to), ...bends])].toSorted(
    (a, b) => a - b,
  );
  return fitCurve(placeAt, withoutSlivers(breaks, 1e-9 * span), FIT / speed);
}

/** Where the curve crosses a knot of the surface, its way in u and v may bend suddenly. */
function bendsOf(
  surface: Surface,
  axis: number,
  samples: readonly { readonly share: number; readonly place: UV }[],
  placeAt: (t: number) => Vector,
  from: number,
  span: number,
): number[] {
  const places = samples.map(({ place }) => place[axis]!);
  const range = [Math.min(...places), Math.max(...places)] as const;
  const knots = surfaceBreaks(surface, axis === 0 ? 'u' : 'v', range).slice(1, -1);
  return knots.flatMap((knot) =>
    samples.slice(1).flatMap((next, at) => {
      const before = samples[at]!;
      const isBelow = before.place[axis]! < knot;
      if (isBelow === next.place[axis]! < knot) return [];
      let [low, high] = [before.share, next.share];
      for (let round = 0; round < 50; round += 1) {
        const middle = (low + high) / 2;
        if (placeAt(from + span * middle)[axis]! < knot === isBelow) low = middle;
        else high = middle;
      }
      return [from + span * low];
    }),
  );
}

/** Leaves out breaks that lie too near to others. Both ends stay. */
function withoutSlivers(breaks: readonly number[], least: number): number[] {
  const kept = [breaks[0]!];
  for (const at of breaks.slice(1, -1)) {
    if (at - kept.at(-1)! > least && breaks.at(-1)! - at > least) kept.push(at);
  }
  return [...kept, breaks.at(-1)!];
}

/** The parameters of a point on a surface, in the turn that is nearest to known ones. */
function placeNear(surface: Surface, point: Vector, near: UV): UV {
  const place = placeOn(surface, point, near);
  const [u, v] = periodsOf(surface).map((period, axis) => {
    const at = axis === 0 ? place.u : place.v;
    return period === null ? at : at + period * Math.round((near[axis]! - at) / period);
  }) as [number, number];
  return [u, v];
}

function placeOn(surface: Surface, point: Vector, near: UV) {
  if ('frame' in surface) return closestOnSurface(surface, point);
  const found = refineOnSurface(surface, point, ...near);
  return found.distance <= 1e-6 ? found : closestOnSurface(surface, point);
}

/** A straight way in u and v. Its parameter is that of the edge, so it is a line only where it is as long as the range. */
export function lineInUv(start: Vector, end: Vector, from: number, to: number): Curve {
  const direction: Vector = [
    (end[0] - start[0]) / (to - from),
    (end[1] - start[1]) / (to - from),
    0,
  ];
  if (Math.abs(norm(direction) - 1) <= 1e-12) {
    const origin: Vector = [start[0] - from * direction[0], start[1] - from * direction[1], 0];
    return { kind: 'line', origin, direction, from, to };
  }
  return evenly(from, to, start, end);
}
