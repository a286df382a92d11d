import type { Curve } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { gaussRule, type Integral } from '../quadrature.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { Range, Surface } from '../surfaces/data.ts';
import type { Vector } from '../vectors.ts';
import { uvBoxOf } from './boxes.ts';
import type { FaceData, LoopData } from './data.ts';
import { type Knots, stretchesOf } from './rim-stretches.ts';

/**
 * What lies between a line of constant v and a stretch of a curve in u and v. It counts where the curve runs towards
 * lower values of u, as the upper side of a face does, and takes away where it runs the other way.
 */
export interface Strip {
  readonly base: number;
  readonly top: Curve;
  /** Where the stretch starts and ends, in its direction. */
  readonly stretch: Range;
  /** The part of the way from the base to the top that is meant. */
  readonly height: Range;
}

const WHOLE: Range = [0, 1];

/**
 * The strips that make up a free-form face. None has a knot inside, where the surface may bend suddenly: each is
 * smooth, so that a rule of few places measures it. Below each stretch of the rim lies one, down to the next knot, and
 * the rest are rectangles between knots.
 */
export function stripsOf(face: FaceData): Strip[] {
  const box = uvBoxOf(face);
  const knots: Knots = {
    u: cellBreaks(face.surface, 'u', box.u),
    v: cellBreaks(face.surface, 'v', box.v),
  };
  const strips: Strip[] = [];
  const passes: Pass[][] = knots.v.slice(1).map(() => []);
  for (const loop of face.loops) {
    const pieces = piecesOf(loop, knots);
    for (const [index, { top, stretch, row }] of pieces.entries()) {
      const before = pieces.at(index - 1)!.row;
      const [u] = pointOn(top, stretch[0]);
      for (let at = before; at < row; at += 1) passes[at]!.push({ u, isUpward: true });
      for (let at = row; at < before; at += 1) passes[at]!.push({ u, isUpward: false });
      const base = knots.v[row]!;
      if (!isEmpty(top, base)) strips.push({ base, top, stretch, height: WHOLE });
    }
  }
  const rectangles = passes.flatMap((ofRow, row) =>
    rectanglesOf(ofRow, knots.u, [knots.v[row]!, knots.v[row + 1]!]),
  );
  return [...strips, ...rectangles];
}

/** The ends of the range and the knots between them, and where a piece may lead all around, its quarters. */
function cellBreaks(surface: Surface, axis: 'u' | 'v', range: Range): number[] {
  const breaks = surfaceBreaks(surface, axis, range);
  const parts = axis === 'u' && mayGoRound(surface) ? 4 : 1;
  const inner = breaks.slice(1).flatMap((end, i) => {
    const start = breaks[i]!;
    return Array.from({ length: parts }, (_, part) => start + ((end - start) * part) / parts);
  });
  return [...inner, breaks.at(-1)!];
}

/** Of splines, only rational ones of a high degree hold a whole circle in one piece. */
const mayGoRound = (surface: Surface): boolean =>
  surface.kind === 'revolution' ||
  (surface.kind === 'bspline' && surface.weights !== null && surface.degreeU > 2);

/** A stretch of the rim. Its row is that of the knot below it. */
interface Piece extends Pick<Strip, 'top' | 'stretch'> {
  readonly row: number;
}

function piecesOf(loop: LoopData, knots: Knots): Piece[] {
  const { v } = knots;
  const margin = 1e-9 * (v.at(-1)! - v[0]!);
  return loop.flatMap(({ uv, forward }) => {
    const ends = stretchesOf(uv, knots);
    const pieces = ends.slice(1).map((to, i): Piece => {
      const from = ends[i]!;
      const middle = pointOn(uv, (from + to) / 2)[1];
      const above = v.findIndex((knot) => knot > middle + margin);
      const row = above < 0 ? v.length - 1 : Math.max(0, above - 1);
      return { top: uv, stretch: forward ? [from, to] : [to, from], row };
    });
    return forward ? pieces : pieces.toReversed();
  });
}

/** Whether nothing lies between the base and the curve: it keeps its u, or runs along the base. */
function isEmpty(top: Curve, base: number): boolean {
  const isAt = (axis: 0 | 1, at: number) =>
    top.kind === 'line'
      ? Math.abs(top.direction[axis]) < 1e-15 && top.origin[axis] === at
      : top.kind === 'bspline' && top.poles.every((pole) => pole[axis] === at);
  return isAt(0, pointOn(top, top.from)[0]) || isAt(1, base);
}

/** Where the rim passes the upper end of a row of cells. */
interface Pass {
  readonly u: number;
  readonly isUpward: boolean;
}

/** The cells of a row that lie below the rim as a whole, and so on the left of where it leads up. */
function rectanglesOf(
  passes: readonly Pass[],
  knots: readonly number[],
  [base, v]: Range,
): Strip[] {
  const sorted = passes.toSorted((a, b) => a.u - b.u);
  const margin = 1e-9 * (knots.at(-1)! - knots[0]!);
  const strips: Strip[] = [];
  let covered = 0;
  for (const [index, { u: from, isUpward }] of sorted.entries()) {
    covered += isUpward ? -1 : 1;
    const to = sorted[index + 1]?.u ?? from;
    if (covered === 0 || to === from) continue;
    const top: Curve = { kind: 'line', origin: [0, v, 0], direction: [1, 0, 0], from, to };
    const ends = [from, ...knots.filter((u) => u > from + margin && u < to - margin), to];
    for (const [i, end] of ends.slice(1).entries()) {
      const stretch: Range = covered > 0 ? [end, ends[i]!] : [ends[i]!, end];
      for (let time = 0; time < Math.abs(covered); time += 1) {
        strips.push({ base, top, stretch, height: WHOLE });
      }
    }
  }
  return strips;
}

/** Writes what a place of a surface adds, times a factor. */
export type PlaceIntegrand = (u: number, v: number, factor: number, into: Float64Array) => void;

/** Rules that a strip may get, each with one beside it that tells how far it is off. */
const RULES = [
  [6, 5],
  [10, 8],
  [16, 13],
] as const;

const MAX_QUARTERINGS = 5;

/**
 * Integrates over all strips by the first rule, then by finer ones over those that are off by more than their share.
 * What the finest doesn't measure well enough either is cut into quarters.
 */
export function integrateStrips(
  strips: readonly Strip[],
  integrand: PlaceIntegrand,
  quantities: number,
  isAccurate: (errors: Float64Array) => boolean,
  quarterings = MAX_QUARTERINGS,
): Integral {
  let found: Integral[] = [];
  const isRough = (_: unknown, strip: number) =>
    !isAccurate(found[strip]!.errors.map((error) => error * strips.length));
  for (const rules of RULES) {
    found = strips.map((strip, i) =>
      found[i] && !isRough(strip, i) ? found[i] : applyRules(strip, integrand, quantities, rules),
    );
    const sum = sumOf(found, quantities);
    if (isAccurate(sum.errors) || (quarterings === 0 && rules === RULES.at(-1))) return sum;
  }
  const quarters = strips.filter(isRough).flatMap(quartersOf);
  const rest = integrateStrips(quarters, integrand, quantities, isAccurate, quarterings - 1);
  return sumOf([...found.filter((part, i) => !isRough(part, i)), rest], quantities);
}

function applyRules(
  { base, top, stretch: [from, to], height: [low, high] }: Strip,
  integrand: PlaceIntegrand,
  quantities: number,
  rules: readonly [fine: number, coarse: number],
): Integral {
  const [sums, coarse] = rules.map((count) => {
    const { places, weights } = gaussRule(count);
    const sum = new Float64Array(quantities);
    for (let i = 0; i < count; i += 1) {
      const t = from + (to - from) * places[i]!;
      const [[u, v], [speed]] = derivativesOn(top, t, 1) as [Vector, Vector];
      const reach = v - base;
      const across = -speed * (to - from) * weights[i]! * reach * (high - low);
      for (let j = 0; j < count; j += 1) {
        const share = low + (high - low) * places[j]!;
        integrand(u, base + reach * share, across * weights[j]!, sum);
      }
    }
    return sum;
  }) as [Float64Array, Float64Array];
  return { sums, errors: sums.map((value, k) => Math.abs(value - coarse[k]!)) };
}

function sumOf(parts: readonly Integral[], quantities: number): Integral {
  const sums = new Float64Array(quantities);
  const errors = new Float64Array(quantities);
  for (const part of parts) {
    for (let k = 0; k < quantities; k += 1) {
      sums[k]! += part.sums[k]!;
      errors[k]! += part.errors[k]!;
    }
  }
  return { sums, errors };
}

function quartersOf(strip: Strip): Strip[] {
  const halves = ([from, to]: Range): Range[] => [
    [from, (from + to) / 2],
    [(from + to) / 2, to],
  ];
  return halves(strip.stretch).flatMap((stretch) =>
    halves(strip.height).map((height) => ({ ...strip, stretch, height })),
  );
}
