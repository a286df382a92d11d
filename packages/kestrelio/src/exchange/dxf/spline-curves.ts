/*
 * Turns a SPLINE entity into the data of a B-spline. Its tags are first sorted into knots,
 * weights, control points, drawn points and end tangents. Control points come first: their knots
 * are checked, and a curve that is periodic or whose end knots don't repeat is clamped, by
 * inserting knots one at a time and cutting off what lies outside. Without control points, the
 * callback makes the curve through the drawn points.
 */
import type { Point } from '@zorlen/nurbs-kernel';
import type { SplineData } from './curve-record.ts';
import type { BareCurve } from './entity-curves.ts';
import { type _Entity, _number } from './structure.ts';

const [CLOSED, PERIODIC] = [1, 2];

/** Makes the curve through points, with the directions at its ends where these are told. */
export type CurveThrough = (
  places: readonly Point[],
  tangents: readonly (Point | null)[],
  closed: boolean,
) => SplineData;

/** The curve over the control points of a spline, or else through the points that it was drawn through. */
export function _splineCurve(entity: _Entity, curveThrough: CurveThrough): BareCurve[] {
  const { knots, weights, poles, places, tangents } = partsOf(entity);
  const flags = entity.integer(70);
  if (poles.length > 0) {
    const degree = entity.integer(71, 3);
    // With 4 control points of degree 3 there must be 8 knots; fewer than 4 points can't carry
    // that degree.
    const isWhole = knots.length === poles.length + degree + 1 && poles.length > degree;
    if (degree < 1 || !isWhole) {
      throw new RangeError(
        `a SPLINE has ${knots.length} knots for ${poles.length} control points of degree ${degree}`,
      );
    }
    if (knots.some((knot, at) => knot < knots[at - 1]!)) {
      throw new RangeError('a SPLINE has knots that do not rise');
    }
    // Equal weights cancel out, so such a curve is handed on as one without weights.
    const isRational =
      weights.length === poles.length && weights.some((weight) => weight !== weights[0]);
    const own = isRational ? weights : null;
    const isClamped = knots[degree] === knots[0] && knots.at(-degree - 1) === knots.at(-1);
    const data =
      isClamped && !(flags & PERIODIC)
        ? ([degree, knots, poles, own] as const)
        : _clamped(poles, knots, degree, own);
    return [{ kind: 'spline', data }];
  }
  if (places.length < 2) return [];
  const closed = (flags & CLOSED) !== 0 && places.length > 2;
  return [{ kind: 'spline', data: curveThrough(places, tangents, closed) }];
}

type Triple = [number, number, number];

function partsOf({ tags }: _Entity) {
  const knots: number[] = [];
  const weights: number[] = [];
  const poles: Triple[] = [];
  const places: Triple[] = [];
  let start: Triple | null = null;
  let end: Triple | null = null;
  for (const [code, value] of tags) {
    if (code === 40) knots.push(_number(value));
    if (code === 41) weights.push(_number(value));
    if (code === 10) poles.push([_number(value), 0, 0]);
    if (code === 11) places.push([_number(value), 0, 0]);
    if (code === 12) start = [_number(value), 0, 0];
    if (code === 13) end = [_number(value), 0, 0];
    // Code 31 gives axis 2 and, by its last digit, the latest of `places`: its z. Other codes give
    // axis 0 and change nothing. The x has to come first, since it opens the point that y and z
    // fill in.
    const axis = [20, 30].findIndex((first) => code >= first && code < first + 4) + 1;
    const open = [poles.at(-1), places.at(-1), start, end][code % 10];
    if (axis > 0 && open) open[axis] = _number(value);
  }
  // Some programs write a tangent without a length where there is none.
  const tangents = [start, end].map((way) => (way?.some((part) => part !== 0) ? way : null));
  return { knots, weights, poles, places, tangents };
}

type Row = readonly number[];

/** The same curve with knots that make it start at its first control point and end at its last. */
export function _clamped(
  poles: readonly Point[],
  knots: Row,
  degree: number,
  weights: Row | null,
): SplineData {
  // Read before the loop, since each insertion shifts the positions in `knots`.
  const ends = [knots[degree]!, knots.at(-degree - 1)!] as const;
  // Weighted points are blended as products with their weight as a fourth part, because only there
  // is the blend linear; the return divides it out again.
  let rows: readonly Row[] = weights
    ? poles.map((pole, at) => [...pole.map((part) => part * weights[at]!), weights[at]!])
    : poles;
  for (const end of ends) {
    while (knots.filter((knot) => isSameKnot(knot, end)).length < degree) {
      [knots, rows] = _insertKnot(knots, rows, degree, end);
    }
  }
  const [low, high] = ends;
  const atLow = knots.filter((knot) => isSameKnot(knot, low)).length;
  // Degree 2 with knots 0 to 5 runs from 2 to 3. After one insertion at each end there are 5 rows,
  // `first` is 2 + 2 - 1 - 2 = 1, and rows 1 to 3 are kept.
  const first = knots.findIndex((knot) => isSameKnot(knot, low)) + atLow - 1 - degree;
  const inner = knots.filter(
    (knot) => knot > low && knot < high && !isSameKnot(knot, low) && !isSameKnot(knot, high),
  );
  const repeated = (knot: number) => Array.from({ length: degree + 1 }, () => knot);
  const clamped = [...repeated(low), ...inner, ...repeated(high)];
  const kept = rows.slice(first, first + clamped.length - degree - 1);
  if (!weights) return [degree, clamped, kept as unknown as Point[], null];
  return [
    degree,
    clamped,
    kept.map(([x, y, z, w]) => [x! / w!, y! / w!, z! / w!]),
    kept.map((row) => row[3]!),
  ];
}

const isSameKnot = (a: number, b: number) => Math.abs(a - b) <= 1e-14 * Math.max(1, Math.abs(b));

/** The same curve with one more knot, and so one more control point. */
export function _insertKnot(
  knots: Row,
  rows: readonly Row[],
  degree: number,
  u: number,
): [knots: number[], rows: Row[]] {
  const span = knots.slice(0, -1).findLastIndex((knot) => knot <= u);
  if (span < 0) throw new RangeError('max() arg is an empty sequence');
  // At the high end, the span can lie beyond the last control point, so it is capped.
  const k = Math.min(span, rows.length - 1);
  // Rows up to k - degree stay, those after k move up by one, and the `degree` rows between are
  // blends of two neighbours.
  const inserted = Array.from({ length: rows.length + 1 }, (_, i): Row => {
    if (i <= k - degree) return rows[i]!;
    if (i > k) return rows[i - 1]!;
    const width = knots[i + degree]! - knots[i]!;
    if (width === 0) throw new RangeError('float division by zero');
    const share = (u - knots[i]!) / width;
    return rows[i]!.map((part, axis) => (1 - share) * rows[i - 1]![axis]! + share * part);
  });
  return [knots.toSpliced(k + 1, 0, u), inserted];
}
