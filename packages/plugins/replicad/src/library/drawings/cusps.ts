import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Blueprint, Curve2D } from 'replicad';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { closeGaps } from './gaps.ts';

/** How far from a cusp its sides end, in mm. There, they are closer than what OpenCascade takes for one point. */
const GAP = 1e-5;

/** The sine of the largest angle that counts as none. */
const SHARPNESS = 1e-3;

/**
 * Lets curves end just before they would turn back, as where a round hole touches the rim: else OpenCascade can't round
 * the solid's edges.
 */
export function endBeforeCusps(library: ReplicadLibrary, curves: readonly Curve2D[]): Curve2D[] {
  const { Geom2d_TrimmedCurve } = library.getOC() as OpenCascadeInstance;
  const isCusp = curves.map((curve, index) => turnsBack(curves.at(index - 1)!, curve));
  return curves.map((curve, index) => {
    const [startsThere, endsThere] = [isCusp[index]!, isCusp[(index + 1) % curves.length]!];
    if (!startsThere && !endsThere) return curve;
    const start = curve.firstParameter + (startsThere ? GAP / speedAt(curve, 0) : 0);
    const end = curve.lastParameter - (endsThere ? GAP / speedAt(curve, 1) : 0);
    return new library.Curve2D(new Geom2d_TrimmedCurve(curve.wrapped, start, end, true, true));
  });
}

/** Parts that touch are drawn in one go, and so are a hole and the rim that it touches. Gives each of them by itself. */
export function splitAtCusps(library: ReplicadLibrary, outline: Blueprint): readonly Blueprint[] {
  const { curves } = outline;
  const cusps = [...curves.keys()].filter((index) =>
    turnsBack(curves.at(index - 1)!, curves[index]!),
  );
  for (const [place, from] of cusps.entries()) {
    const [x, y] = curves[from]!.firstPoint;
    const to = cusps.slice(place + 1).find((index) => {
      const [otherX, otherY] = curves[index]!.firstPoint;
      return Math.hypot(otherX - x, otherY - y) < 3 * GAP;
    });
    if (to === undefined) continue;
    const parts = [curves.slice(from, to), [...curves.slice(to), ...curves.slice(0, from)]];
    return parts.flatMap((part) =>
      splitAtCusps(library, new library.Blueprint([...closeGaps(library, part)])),
    );
  }
  return [outline];
}

/** Whether a pen that goes on along the next curve turns back on its way. */
export function turnsBack(before: Curve2D, after: Curve2D): boolean {
  const [[x, y], [nextX, nextY]] = [before.tangentAt(1), after.tangentAt(0)];
  const sharpness = SHARPNESS * speedAt(before, 1) * speedAt(after, 0);
  return Math.abs(x * nextY - y * nextX) < sharpness && x * nextX + y * nextY < 0;
}

const speedAt = (curve: Curve2D, part: number) => Math.hypot(...curve.tangentAt(part));
