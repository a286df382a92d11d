/*
 * Cuts a stretch of a surface into a grid of cells and wraps each in a ball, so that a search can
 * pass over cells far from its target and start from the middles of the others. Grid lines run
 * through all breaks of the surface, so no cell reaches across one.
 */
import { distance, type Vector } from '../vectors.ts';
import { surfaceBreaks } from './breaks.ts';
import type { Range, Surface } from './data.ts';
import { pointOnSurface } from './evaluate.ts';

/** A piece of a surface with a ball around it. */
export interface Patch {
  readonly u: number;
  readonly v: number;
  readonly middle: Vector;
  readonly radius: number;
}

const PLACES = 12; // along u and along v, at least
/**
 * Holds one grid for each surface: asking for other ranges replaces it, so taking turns between
 * two ranges computes both anew each time.
 */
const patches = new WeakMap<
  Surface,
  { readonly key: string; readonly patches: readonly Patch[] }
>();

/** Pieces that together cover the stretch of a free-form surface within the ranges. */
export function patchesOf(surface: Surface, u: Range, v: Range): readonly Patch[] {
  const key = [...u, ...v].join();
  const last = patches.get(surface);
  if (last?.key === key) return last.patches;
  const [us, vs] = [placesAlong(surface, 'u', u), placesAlong(surface, 'v', v)];
  const made = us.slice(1).flatMap((toU, i) =>
    vs.slice(1).map((toV, j): Patch => {
      const middleU = (us[i]! + toU) / 2;
      const middleV = (vs[j]! + toV) / 2;
      const middle = pointOnSurface(surface, middleU, middleV);
      const corners = [us[i]!, toU].flatMap((atU) =>
        [vs[j]!, toV].map((atV) => distance(pointOnSurface(surface, atU, atV), middle)),
      );
      // Only the corners are measured, so a fifth is added for what bulges beyond them: a farthest
      // corner at 5 gives a radius of 6.
      return { u: middleU, v: middleV, middle, radius: 1.2 * Math.max(...corners) };
    }),
  );
  patches.set(surface, { key, patches: made });
  return made;
}

function placesAlong(surface: Surface, axis: 'u' | 'v', range: Range): number[] {
  const breaks = surfaceBreaks(surface, axis, range);
  // One span gets 12 steps and three get 4 each, but six still get 3 each, 18 in all.
  const perSpan = Math.max(3, Math.ceil(PLACES / (breaks.length - 1)));
  const places = breaks.slice(1).flatMap((end, i) => {
    const start = breaks[i]!;
    return Array.from({ length: perSpan }, (_, k) => start + ((end - start) * k) / perSpan);
  });
  return [...places, range[1]];
}
