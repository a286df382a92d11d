import { breaksBetween } from '../curves/breaks.ts';
import type { Curve } from '../curves/data.ts';
import { derivativesOn, pointOn, wrapInto } from '../curves/evaluate.ts';
import { evaluateSurface } from '../surfaces/evaluate.ts';
import { periodsOf } from '../surfaces/periods.ts';
import { norm } from '../vectors.ts';
import { uvBoxOf, type UVBox } from './boxes.ts';
import type { FaceData } from './data.ts';

export type UV = readonly [u: number, v: number];

/** What a face covers of its surface's u and v. */
export interface UVRegion {
  readonly box: UVBox;
  /** Places within the margins of the rim, by u and by v, lie on the boundary. */
  classify(u: number, v: number, margins?: UV): 'inside' | 'outside' | 'boundary';
  /** Where the face's rim crosses a line of constant v (axis 0) or of constant u (axis 1), in order. */
  crossings(axis: 0 | 1, at: number): number[];
  /** The stretches of such a line that lie within the face. At the face's ends they run along the rim. */
  spans(axis: 0 | 1, at: number): (readonly [from: number, to: number])[];
  /** A place far from the rim. */
  readonly middle: UV;
}

const regions = new WeakMap<FaceData['loops'], UVRegion>();

export function regionOf(face: FaceData): UVRegion {
  return regions.getOrInsertComputed(face.loops, () => createRegion(face));
}

function createRegion(face: FaceData): UVRegion {
  const box = uvBoxOf(face);
  const pieces = face.loops.flatMap((loop) =>
    closedUp(loop.map(({ uv, forward }) => monotonePieces(uv, forward)).flat()),
  );
  const [periodU, periodV] = periodsOf(face.surface);
  const margins = [box.u, box.v].map(([from, to]) => 1e-9 * Math.max(1, to - from)) as [
    number,
    number,
  ];
  const slack = [box.u, box.v].map(([from, to]) => SLACK * (to - from)) as [number, number];
  const crossings = (axis: 0 | 1, at: number) =>
    pieces
      .filter((piece) => straddles(piece, axis, at))
      .map((piece) => crossingOf(piece, axis, at))
      .toSorted((a, b) => a - b);
  const region: Omit<UVRegion, 'middle'> = {
    box,
    crossings,
    spans(axis, at) {
      const [low, high] = axis === 0 ? box.v : box.u;
      const margin = margins[1 - axis]!;
      const inside = Math.min(Math.max(at, low + margin), high - margin);
      const found = crossings(axis, inside);
      return found.flatMap((from, index) => {
        const to = found[index + 1];
        return index % 2 === 0 && to !== undefined && to - from > margins[axis] ? [[from, to]] : [];
      });
    },
    classify(givenU, givenV, [marginU, marginV] = margins) {
      const u = intoRange(givenU, box.u, periodU, marginU);
      const v = intoRange(givenV, box.v, periodV, marginV);
      let above = 0;
      for (const piece of pieces) {
        if (straddles(piece, 0, v)) {
          const crossing = crossingNear(piece, 0, v, u, marginU + slack[0]);
          if (Math.abs(crossing - u) <= marginU) return 'boundary';
          if (crossing > u) above += 1;
        }
        if (straddles(piece, 1, u)) {
          const crossing = crossingNear(piece, 1, u, v, marginV + slack[1]);
          if (Math.abs(crossing - v) <= marginV) return 'boundary';
        }
      }
      return above % 2 === 1 ? 'inside' : 'outside';
    },
  };
  let middle: UV | undefined;
  return {
    ...region,
    get middle() {
      return (middle ??= middleOf(face, region));
    },
  };
}

/** The same place of a surface that goes round, in the turn that the face lies in. */
function intoRange(
  at: number,
  [low, high]: readonly [number, number],
  period: number | null,
  margin: number,
): number {
  if (period === null || (at >= low - margin && at <= high + margin)) return at;
  return wrapInto(at, low - margin, low - margin + period);
}

/** A stretch of the rim along which u and v each only grow or only fall. */
interface Piece {
  readonly curve: Curve;
  readonly from: number;
  readonly to: number;
  /** Where the piece before it ends. */
  readonly start: UV;
  /** Where its own curve starts: a whole turn away, if a rim crosses the seam of its surface. */
  readonly curveStart: UV;
  readonly end: UV;
}

const SAMPLES = 16; // between two knots: curves of u and v turn back a few times at most

function monotonePieces(curve: Curve, forward: boolean): Omit<Piece, 'curveStart'>[] {
  const places = [curve.from, ...turningPlaces(curve), curve.to];
  const uvAt = (t: number): UV => {
    const [u, v] = pointOn(curve, t);
    return [u, v];
  };
  const pieces = places.slice(1).map((to, at) => {
    const from = places[at]!;
    return { curve, from, to, start: uvAt(from), end: uvAt(to) };
  });
  if (forward) return pieces;
  return pieces
    .toReversed()
    .map(({ from, to, start, end }) => ({ curve, from: to, to: from, start: end, end: start }));
}

/** Where the growth of u or of v changes its sign, and knots, in order. */
export function turningPlaces(curve: Curve): number[] {
  if (curve.kind === 'line') return [];
  const breaks = breaksBetween(curve, curve.from, curve.to);
  const samples = breaks.slice(1).flatMap((end, at) => {
    const start = breaks[at]!;
    return Array.from({ length: SAMPLES }, (_, k) => start + ((end - start) * k) / SAMPLES);
  });
  samples.push(curve.to);
  const growthAt = (t: number, axis: 0 | 1) => derivativesOn(curve, t, 1)[1]![axis];
  const turns = samples.slice(1).flatMap((end, at) => {
    const start = samples[at]!;
    return ([0, 1] as const).flatMap((axis) => {
      const first = Math.sign(growthAt(start, axis));
      const last = Math.sign(growthAt(end, axis));
      if (first !== 0 && last === 0 && end < curve.to) return [end]; // in the middle of an arc, say
      if (first * last >= 0) return [];
      let [low, high] = [start, end];
      for (let round = 0; round < 50; round += 1) {
        const middle = (low + high) / 2;
        if (Math.sign(growthAt(middle, axis)) === first) low = middle;
        else high = middle;
      }
      return [(low + high) / 2];
    });
  });
  return [...new Set([...breaks.slice(1, -1), ...turns])].toSorted((a, b) => a - b);
}

/** Edges meet within a tolerance alone: each piece starts exactly where the last one ends. */
function closedUp(pieces: readonly Omit<Piece, 'curveStart'>[]): Piece[] {
  return pieces.map((piece, at) => ({
    ...piece,
    start: pieces.at(at - 1)!.end,
    curveStart: piece.start,
  }));
}

/** Counts the lower end in and the upper one out, so that a line through a corner crosses once. */
function straddles({ start, end }: Piece, axis: 0 | 1, at: number): boolean {
  const [a, b] = [start[1 - axis]!, end[1 - axis]!];
  return a < b ? a <= at && at < b : b <= at && at < a;
}

const SLACK = 0.01; // of the face: samples may miss how a piece turns back a little

/** Where the piece crosses the line: exactly if that may lie within reach of a place, and else somewhere on the right side of it. */
function crossingNear(piece: Piece, axis: 0 | 1, at: number, place: number, reach: number): number {
  const a = piece.curveStart[axis];
  const b = piece.end[axis];
  const isFar = Math.min(a, b) - reach > place || Math.max(a, b) + reach < place;
  return isFar && piece.curve.kind !== 'line' ? a : crossingOf(piece, axis, at);
}

function crossingOf({ curve, from, to, start, end }: Piece, axis: 0 | 1, at: number): number {
  const other = (1 - axis) as 0 | 1;
  if (curve.kind === 'line') {
    const share = (at - start[other]) / (end[other] - start[other]);
    return start[axis] + share * (end[axis] - start[axis]);
  }
  const grows = end[other] > start[other];
  let [low, high] = [from, to];
  for (let round = 0; round < 50; round += 1) {
    const middle = (low + high) / 2;
    if (pointOn(curve, middle)[other] < at === grows) low = middle;
    else high = middle;
  }
  return pointOn(curve, (low + high) / 2)[axis];
}

const LINES = 9;

/** Of the widest stretches on some lines through the face, the middle of the one with most room around. */
function middleOf(face: FaceData, { box, crossings, spans }: Omit<UVRegion, 'middle'>): UV {
  let best = { place: [(box.u[0] + box.u[1]) / 2, (box.v[0] + box.v[1]) / 2] as UV, room: -1 };
  for (const axis of [0, 1] as const) {
    const [low, high] = axis === 0 ? box.v : box.u;
    for (let line = 0; line < LINES; line += 1) {
      const at = low + ((high - low) * (line + 0.5)) / LINES;
      const [from, to] = widest(spans(axis, at));
      const along = (from + to) / 2;
      const place: UV = axis === 0 ? [along, at] : [at, along];
      const across = crossings((1 - axis) as 0 | 1, along);
      const aside = Math.min(...across.map((crossing) => Math.abs(crossing - at)));
      const { u, v } = evaluateSurface(face.surface, ...place, 1);
      const speeds = axis === 0 ? [norm(u), norm(v)] : [norm(v), norm(u)];
      const room = Math.min(((to - from) / 2) * speeds[0]!, aside * speeds[1]!);
      if (room > best.room * (1 + 1e-9)) best = { place, room };
    }
  }
  return best.place;
}

const widest = (spans: readonly (readonly [from: number, to: number])[]) =>
  spans.reduce((best, span) => (span[1] - span[0] > best[1] - best[0] ? span : best), [0, 0]);
