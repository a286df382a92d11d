/*
 * Lays a spline through given places and returns its degree, knots, poles and weights as plain
 * data. Tangents are passed on only if at least one is set.
 */
import { Spline } from '../../curves/splines.ts';
import { scope } from '../../kernel/handles.ts';
import { ext } from '../../kernel/module.ts';
import type { CurveThrough } from './spline-curves.ts';

export const _curveThrough: CurveThrough = (places, tangents, closed) =>
  scope(() => {
    const edge = Spline(places, { closed, ...(tangents.some(Boolean) && { tangents }) });
    const { degree, knots, poles, weights } = ext.curve_data(edge._curve(), true);
    return [Math.trunc(degree), knots, poles, weights];
  });
