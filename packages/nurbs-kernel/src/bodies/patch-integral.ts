import type { Curve } from '../curves/data.ts';
import { gaussRule } from '../quadrature.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { Range, Surface } from '../surfaces/data.ts';
import { uvBoxOf, type UVBox } from './boxes.ts';
import type { FaceData } from './data.ts';

/** Writes what a place of a surface adds, times a factor. */
export type PlaceIntegrand = (u: number, v: number, factor: number, into: Float64Array) => void;

/** Rules that a cell may get, each with one beside it that tells how far it is off. */
export const PATCH_RULES = [
  [6, 5],
  [10, 8],
  [16, 13],
] as const;

/**
 * Integrates over a rectangle of u and v, between each two knots by the rule of Gauss. Free-form faces of hundreds of
 * pieces, such as a tube along a helix, take seconds when their rim is followed instead.
 */
export function integratePatch(
  surface: Surface,
  { u, v }: UVBox,
  integrand: PlaceIntegrand,
  quantities: number,
  rules: (typeof PATCH_RULES)[number],
): { readonly sums: Float64Array; readonly errors: Float64Array } {
  const sums = new Float64Array(quantities);
  const errors = new Float64Array(quantities);
  const fine = new Float64Array(quantities);
  const coarse = new Float64Array(quantities);
  const cellsOf = (axis: 'u' | 'v', range: Range) => {
    const breaks = surfaceBreaks(surface, axis, range);
    const parts = axis === 'u' ? turnsWithin(surface) : 1;
    return breaks.slice(1).flatMap((end, i) => {
      const step = (end - breaks[i]!) / parts;
      return Array.from({ length: parts }, (_, part) => [breaks[i]! + part * step, step] as const);
    });
  };
  const along = cellsOf('v', v);
  for (const [startU, stepU] of cellsOf('u', u)) {
    for (const [startV, stepV] of along) {
      for (const [at, count] of rules.entries()) {
        const into = at === 0 ? fine : coarse;
        into.fill(0);
        const { places, weights } = gaussRule(count);
        for (let i = 0; i < count; i += 1) {
          for (let j = 0; j < count; j += 1) {
            const factor = stepU * stepV * weights[i]! * weights[j]!;
            integrand(startU + stepU * places[i]!, startV + stepV * places[j]!, factor, into);
          }
        }
      }
      for (let k = 0; k < quantities; k += 1) {
        sums[k]! += fine[k]!;
        errors[k]! += Math.abs(fine[k]! - coarse[k]!);
      }
    }
  }
  return { sums, errors };
}

/** Into how many quarters a piece may lead around: only rational ones of a high degree hold a whole circle. */
const turnsWithin = (surface: Surface): number =>
  surface.kind === 'bspline' && surface.weights && surface.degreeU > 2 ? 4 : 1;

/** The rectangle of u and v that a free-form face covers, where it covers one. */
export function patchOf(face: FaceData): UVBox | null {
  const { surface, loops } = face;
  if (surface.kind !== 'bspline' || loops.length !== 1) return null;
  const box = uvBoxOf(face);
  const isOnSide = (curve: Curve) =>
    ([0, 1] as const).some((axis) => {
      const at = constantOf(curve, axis);
      const range = axis === 0 ? box.u : box.v;
      const margin = 1e-9 * (range[1] - range[0]);
      return at !== undefined && range.some((side) => Math.abs(side - at) <= margin);
    });
  return loops[0]!.every(({ uv }) => isOnSide(uv)) ? box : null;
}

/** The u or v that a curve keeps. */
function constantOf(curve: Curve, axis: 0 | 1): number | undefined {
  if (curve.kind === 'line') {
    return Math.abs(curve.direction[axis]) < 1e-12 ? curve.origin[axis] : undefined;
  }
  if (curve.kind !== 'bspline') return undefined;
  const at = curve.poles[0]![axis];
  return curve.poles.every((pole) => Math.abs(pole[axis] - at) < 1e-12) ? at : undefined;
}
