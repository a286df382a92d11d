import type { BsplineCurve } from '../curves/data.ts';
import { reversed } from '../curves/ends.ts';
import { elevate } from '../curves/join.ts';
import { clampToRange, fromWeighted, polesOver, toWeighted } from '../curves/refine.ts';
import { closedSmoothly } from '../curves/seams.ts';
import { noResult } from '../runtime/failures.ts';
import { distance, type Vector } from '../vectors.ts';
import type { BsplineSurface, Range, Surface } from './data.ts';
import { pointOnSurface } from './evaluate.ts';
import { fitSurface } from './fit.ts';
import { surfaceBreaks } from './breaks.ts';
import { nurbsSurfaceOf } from './nurbs-form.ts';

export type Axis = 'u' | 'v';

/** The rows of a surface's net along one parameter, each as a curve. The first of them is the surface's first side. */
export function rowsAlong(surface: BsplineSurface, axis: Axis): BsplineCurve[] {
  if (axis === 'u') return rowsAlong(transposed(surface), 'v');
  const { degreeV: degree, knotsV: knots, periodicV: periodic, poles, weights } = surface;
  const [from, to] = surface.v;
  const count = knots.length - degree - 1;
  return Array.from({ length: poles.length / count }, (_, row) => {
    const part = <Item>(items: readonly Item[]) => items.slice(row * count, (row + 1) * count);
    const own = { poles: part(poles), weights: weights && part(weights) };
    return { kind: 'bspline', degree, knots, ...own, periodic, from, to };
  });
}

/** The surface with other rows along one parameter. They have one degree and the same knots. */
export function withRows(
  surface: BsplineSurface,
  axis: Axis,
  rows: readonly BsplineCurve[],
): BsplineSurface {
  if (axis === 'u') return transposed(withRows(transposed(surface), 'v', rows));
  const { degree, knots, periodic, from, to } = rows[0]!;
  const isRational = rows.some((row) => row.weights);
  return {
    ...surface,
    degreeV: degree,
    knotsV: knots,
    periodicV: periodic,
    v: [from, to],
    poles: rows.flatMap((row) => row.poles),
    weights: isRational
      ? rows.flatMap((row) => row.weights ?? Array.from(row.poles, () => 1))
      : null,
  };
}

/** The surface with all rows along one parameter changed as if they were curves, in a way that only their knots decide. */
const alongRows = (
  surface: BsplineSurface,
  axis: Axis,
  change: (row: BsplineCurve) => BsplineCurve,
): BsplineSurface => withRows(surface, axis, rowsAlong(surface, axis).map(change));

/** The same surface with u and v exchanged, so that its normal looks the other way. */
export function transposed(surface: BsplineSurface): BsplineSurface {
  const count = surface.knotsV.length - surface.degreeV - 1;
  const turn = <Item>(items: readonly Item[]): Item[] =>
    items.map((_, at) => {
      const rows = items.length / count;
      return items[(at % rows) * count + Math.floor(at / rows)]!;
    });
  return {
    kind: 'bspline',
    degreeU: surface.degreeV,
    degreeV: surface.degreeU,
    knotsU: surface.knotsV,
    knotsV: surface.knotsU,
    poles: turn(surface.poles),
    weights: surface.weights && turn(surface.weights),
    periodicU: surface.periodicV,
    periodicV: surface.periodicU,
    u: surface.v,
    v: surface.u,
  };
}

export const mirroredAlong = (surface: BsplineSurface, axis: Axis): BsplineSurface =>
  alongRows(surface, axis, reversed as (row: BsplineCurve) => BsplineCurve);

export const elevatedAlong = (
  surface: BsplineSurface,
  axis: Axis,
  degree: number,
): BsplineSurface => alongRows(surface, axis, (row) => elevate(row, degree));

/** The same surface over more knots, each of them once more than before. It must be clamped. */
export function refinedAlong(
  surface: BsplineSurface,
  axis: Axis,
  added: readonly number[],
): BsplineSurface {
  return alongRows(surface, axis, (row) => {
    const knots = [...row.knots, ...added].toSorted((a, b) => a - b);
    const poles = polesOver(row.degree, row.knots, toWeighted(row.poles, row.weights), knots);
    return { ...row, knots, ...fromWeighted(poles) };
  });
}

/** Wider bends at a seam are meant. */
const SEAM_ERROR = 1e-3;

/** The same surface, which passes the seams that it closes with as smoothly as they are meant. */
export function smoothAtSeams(surface: BsplineSurface): BsplineSurface {
  const smoothAlong = (given: BsplineSurface, axis: Axis): BsplineSurface => {
    const rows = rowsAlong(given, axis);
    const isClosed = rows.every(
      ({ poles, periodic }) => !periodic && distance(poles[0]!, poles.at(-1)!) <= 1e-7,
    );
    if (!isClosed) return given;
    return withRows(
      given,
      axis,
      rows.map((row) => closedSmoothly(row, SEAM_ERROR)),
    );
  };
  return smoothAlong(smoothAlong(surface, 'u'), 'v');
}

/** How far a fitted spline may lie off the surface that it stands for: half of what edges lie off their faces. */
const FIT = 5e-8;

/**
 * A stretch of any surface as a spline that has the same point at each u and v, so that edges keep their places on it.
 * It is exact where the surface runs straight or is a spline; NURBS circles run unevenly, so round ones are fitted.
 */
export function splineOver(surface: Surface, u: Range, v: Range): BsplineSurface {
  if (surface.kind === 'bspline') {
    const onU = alongRows({ ...surface, u }, 'u', clampToRange);
    return alongRows({ ...onU, v }, 'v', clampToRange);
  }
  if (surface.kind === 'plane') {
    const { poles, u_knots: knotsU, v_knots: knotsV } = nurbsSurfaceOf({ ...surface, u, v })!;
    const straight = { degreeU: 1, degreeV: 1, periodicU: false, periodicV: false, weights: null };
    return { kind: 'bspline', ...straight, knotsU, knotsV, poles, u, v };
  }
  const pointAt = (a: number, b: number): Vector => pointOnSurface(surface, a, b);
  const breaks = [surfaceBreaks(surface, 'u', u), surfaceBreaks(surface, 'v', v)] as const;
  const spline = fitSurface(pointAt, ...breaks, FIT);
  if (!spline) throw noResult('the surface is not smooth enough for a spline');
  return spline;
}
