import type { CurveId, Point } from '@zorlen/nurbs-kernel';
import { _splineSystem } from '../curves/splines.ts';
import { kernelCall } from '../kernel/calls.ts';
import { k } from '../kernel/module.ts';
import { _canonicalCurve } from '../topology/curves.ts';
import type { Edge } from '../topology/edge.ts';
import { _fmtPoint } from '../values/text.ts';
import { _monotone } from './laws.ts';

/** The fraction of a curve's length for a parameter from 0 to 1, or the other way round. */
type Share = (t: number) => number;

const FEWEST_POINTS = 8;
const MOST_POINTS = 1024;

/**
 * New curves of the same shapes, whose parameters run from 0 to 1 and reach the marks, fractions of each curve's length,
 * at common targets. The caller frees them.
 */
export function _refit(
  edges: readonly Edge[],
  marks: readonly (readonly number[])[],
  targets: readonly number[],
  size: number,
  what: string,
): CurveId[] {
  const maps = marks.map((own): Share => (isSame(own, targets) ? same : _monotone(targets, own)));
  const [factor, at] = _sampleSpacing(maps, marks, targets);
  for (let count = FEWEST_POINTS; ; count *= 2) {
    const places = _sampleParams(Math.ceil(count * factor), targets, at);
    const system = _splineSystem(places);
    const fitted = edges.map((edge, index) => {
      const map = maps[index]!;
      const points = places.map((place) => edge.pointAt(map(place)));
      const speedAt = (end: 0 | 1) => {
        const step = end === 0 ? 1e-6 : -1e-6;
        const pace = (map(end + step) - map(end)) / step;
        return edge
          .tangentAt(end)
          .mul(pace * edge.length)
          .toArray();
      };
      const poles = system.solve(points, speedAt(0), speedAt(1)) as unknown as Point[];
      return kernelCall(what, () => _canonicalCurve(poles, system.knots, 3, null));
    });
    const off = edges.flatMap((edge, index) =>
      places.slice(1).flatMap((end, i) => {
        const middle = (places[i]! + end) / 2;
        const point = edge.pointAt(maps[index]!(middle));
        const distance = point.distanceTo(k.curve_evaluate(fitted[index]!, middle));
        return distance > 1e-6 * size ? [point] : [];
      }),
    );
    if (off.length === 0) return fitted;
    for (const curve of fitted) k.delete_curve(curve);
    if (count * 2 > MOST_POINTS) {
      throw new RangeError(
        `${what}: the curves must be smooth, and one turns sharply near ${_fmtPoint(off[0]!)}`,
      );
    }
  }
}

const same: Share = (t) => t;
const isSame = (a: readonly number[], b: readonly number[]) => a.every((mark, i) => mark === b[i]);

const GRID = 1024;

/**
 * How many times as many points the curves need as evenly spaced ones, and where these stand, so that on no curve they
 * lie further apart than even ones would.
 */
export function _sampleSpacing(
  maps: readonly Share[],
  marks: readonly (readonly number[])[],
  targets: readonly number[],
): readonly [factor: number, at: Share] {
  if (marks.every((own) => isSame(own, targets))) return [1, same];
  const slopes = Array.from({ length: GRID + 1 }, () => 1e-3);
  for (const map of maps) {
    const values = slopes.map((_, i) => map(i / GRID));
    for (const i of slopes.keys()) {
      const [from, to] = [Math.max(0, i - 1), Math.min(GRID, i + 1)];
      const slope = ((values[to]! - values[from]!) * GRID) / (to - from);
      slopes[i] = Math.max(slopes[i]!, slope);
    }
  }
  const sums = [0];
  for (let i = 1; i <= GRID; i += 1) {
    sums.push(sums[i - 1]! + (slopes[i - 1]! + slopes[i]!) / (2 * GRID));
  }
  const factor = sums[GRID]!;
  const at = (share: number): number => {
    if (share <= 0) return 0;
    if (share >= 1) return 1;
    const wanted = share * factor;
    let [low, high] = [0, GRID];
    while (high - low > 1) {
      const middle = (low + high) >> 1;
      if (sums[middle]! <= wanted) low = middle;
      else high = middle;
    }
    return (low + (wanted - sums[low]!) / (sums[high]! - sums[low]!)) / GRID;
  };
  return [factor, at];
}

/** At least `count` + 1 parameters from 0 to 1, the targets among them, and none close beside a target. */
export function _sampleParams(count: number, targets: readonly number[], at: Share): number[] {
  const inner = targets.filter((target) => target > 0 && target < 1);
  const candidates = Array.from({ length: count + 1 }, (_, i) => at(i / count));
  const kept = candidates.filter((place, i) => {
    if (i === 0 || i === count) return true;
    const gap = Math.min(place - candidates[i - 1]!, candidates[i + 1]! - place);
    return inner.every((target) => Math.abs(target - place) > gap / 4);
  });
  return [...new Set([...kept, ...inner])].toSorted((a, b) => a - b);
}
