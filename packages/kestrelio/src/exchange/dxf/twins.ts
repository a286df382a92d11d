import type { Point } from '@zorlen/nurbs-kernel';
import { _cellHash } from '../../topology/node-grid.ts';
import { type _Curve, _deBoor, endOf, pointOfConic, startOf } from './curve-record.ts';

/**
 * The curves without what was drawn twice, in whichever direction. An outline counts as a whole: parts that lie side by
 * side for one cut have a side in common, and both need it.
 */
export function _dedupe(
  curves: readonly _Curve[],
  tolerance: number,
  outlineOf: (curve: _Curve) => number | undefined,
): _Curve[] {
  const cellOf = (point: Point): Point =>
    point.map((part) => Math.round(part / (10 * tolerance))) as unknown as Point;
  const taken = new Map<number, Known[]>();
  const nearTo = ({ start, end }: Known) =>
    taken.getOrInsertComputed(_cellHash(...start) + _cellHash(...end), () => []);
  const twinGroupsOf = (place: Known) =>
    nearTo(place)
      .filter((other) => isTwin(place, other, tolerance))
      .map((twin) => twin.group);

  const groups = Map.groupBy(curves, (curve) => outlineOf(curve) ?? curve);
  const kept = [...groups.values()].flatMap((group) => {
    const places = group.map((curve): Known => {
      const [start, end] = [cellOf(startOf(curve)), cellOf(endOf(curve))];
      return { kind: curve.kind, start, end, middle: _middle(curve), group };
    });
    const isDrawn = twinGroupsOf(places[0]!).some(
      (other) =>
        other.length === group.length &&
        places.every((place) => twinGroupsOf(place).includes(other)),
    );
    if (isDrawn) return [];
    for (const place of places) nearTo(place).push(place);
    return [places];
  });

  // Loose curves all around an outline are the same outline, drawn again.
  const loose = kept
    .filter((places) => places.length > 1)
    .flatMap((places) => {
      const twins = places.map((place) => twinGroupsOf(place).find(({ length }) => length === 1));
      return twins.every((twin) => twin !== undefined) ? twins : [];
    });
  const repeated = new Set(loose);
  return kept
    .map((places) => places[0]!.group)
    .flatMap((group) => (repeated.has(group) ? [] : group));
}

/** The cells that a curve starts and ends in, its middle, and the outline that it belongs to. */
interface Known {
  readonly kind: _Curve['kind'];
  readonly start: Point;
  readonly end: Point;
  readonly middle: Point;
  readonly group: readonly _Curve[];
}

function isTwin(one: Known, other: Known, tolerance: number): boolean {
  return (
    one.kind === other.kind &&
    ((isSameCell(one.start, other.start) && isSameCell(one.end, other.end)) ||
      (isSameCell(one.start, other.end) && isSameCell(one.end, other.start))) &&
    distance(one.middle, other.middle) <= tolerance
  );
}

const isSameCell = (a: Point, b: Point) => a[0] === b[0] && a[1] === b[1] && a[2] === b[2];

export function distance(a: Point, b: Point): number {
  return Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

export function _middle(curve: _Curve): Point {
  switch (curve.kind) {
    case 'line': {
      const [a, b] = curve.data;
      return [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2, (a[2] + b[2]) / 2];
    }
    case 'conic':
      return pointOfConic(curve.data, (curve.data[3] + curve.data[4]) / 2);
    case 'spline': {
      const [, knots] = curve.data;
      return _deBoor(curve.data, (knots[0]! + knots.at(-1)!) / 2);
    }
  }
}
