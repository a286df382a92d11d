import type { Point } from '@zorlen/nurbs-kernel';
import type { Point2 } from '../../sketches/polygons.ts';
import type { Chain } from '../../topology/chains.ts';
import { type _Curve, _deBoor, endOf, pointOfConic } from './curve-record.ts';

/** A closed chain, with points along it that tell where it lies. */
export interface Loop {
  readonly chain: Chain;
  readonly points: readonly Point[];
}

/** The closed chains that bound a region. */
export function loopsOf(chains: readonly Chain[], curves: readonly _Curve[]): Loop[] {
  return chains
    .filter(({ closed }) => closed)
    .map((chain) => ({ chain, points: pointsAlong(chain, curves) }))
    .filter(({ points }) => enclosesArea(points));
}

/** Points along a closed chain, without returning to the first. */
function pointsAlong({ curves: own }: Chain, curves: readonly _Curve[]): Point[] {
  return own.flatMap(([at, reversed]) => {
    const points = samplesOf(curves[at]!);
    return reversed ? points.toReversed().slice(0, -1) : points.slice(0, -1);
  });
}

const STEP = Math.PI / 32; // of arcs

function samplesOf(curve: _Curve): readonly Point[] {
  switch (curve.kind) {
    case 'line':
      return curve.data;
    case 'conic': {
      const [, , , t0, t1] = curve.data;
      const steps = Math.max(2, Math.ceil(Math.min(t1 - t0, 2 * Math.PI) / STEP));
      return Array.from({ length: steps + 1 }, (_, i) =>
        pointOfConic(curve.data, t0 + ((t1 - t0) * i) / steps),
      );
    }
    case 'spline': {
      const [degree, knots] = curve.data;
      const breaks = [...new Set(knots)];
      const steps = degree === 1 ? 1 : 8;
      const inner = breaks.slice(1).flatMap((to, span) => {
        const from = breaks[span]!;
        return Array.from({ length: steps }, (_, i) => from + ((to - from) * i) / steps);
      });
      return [...inner.map((u) => _deBoor(curve.data, u)), endOf(curve)];
    }
  }
}

/** Whether points don't just run to and fro on a line. */
function enclosesArea(points: readonly Point[]): boolean {
  const [origin] = points;
  const offsets = points.map((point) => point.map((part, axis) => part - origin![axis]!));
  const far = offsets.reduce((most, offset) =>
    Math.hypot(...offset) > Math.hypot(...most) ? offset : most,
  );
  const size = Math.hypot(...far);
  return offsets.some(([x, y, z]) => {
    const across = Math.hypot(
      y! * far[2]! - z! * far[1]!,
      z! * far[0]! - x! * far[2]!,
      x! * far[1]! - y! * far[0]!,
    );
    return across > 1e-9 * size * size;
  });
}

/** The area of a polygon, positive where the polygon runs counterclockwise. */
export function areaOf(polygon: readonly Point2[]): number {
  let [area, [fromX, fromY]] = [0, polygon.at(-1)!];
  for (const [x, y] of polygon) {
    area += (fromX * y - x * fromY) / 2;
    [fromX, fromY] = [x, y];
  }
  return area;
}
