import {
  add,
  cross,
  distance,
  dot,
  norm,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { closestOnCurve } from './closest.ts';
import type { BsplineCurve, Circle, Curve } from './data.ts';
import { pointOn } from './evaluate.ts';
import { lineBetween } from './make.ts';
import { nurbsFormOf } from './nurbs-form.ts';
import { isStraight, smoothStretches } from './smooth-stretches.ts';
import { directionAt } from './standstill.ts';

/** A straight piece, or an arc through its middle. */
export interface ArcPiece {
  readonly kind: 'line' | 'arc';
  readonly start: Vector;
  readonly mid: Vector;
  readonly end: Vector;
}

/**
 * A share of the stretch between two corners: pieces that are shorter are taken as they come, so that the search has an
 * end.
 */
const SHORTEST = 1 / 4096;
const SAMPLES = 32;

/**
 * Lines and arcs that follow a curve, each leaving as the one before arrives, save at the curve's own corners; and how
 * far the two are apart. Each pair of arcs reaches as far as the tolerance lets it.
 */
export function linesAndArcs(
  curve: Curve,
  tolerance: number,
): { pieces: ArcPiece[]; deviation: number } {
  const pieces: ArcPiece[] = [];
  let deviation = 0;
  for (const stretch of smoothStretches(nurbsFormOf(curve))) {
    const { from, to } = stretch;
    if (isStraight(stretch)) {
      pieces.push(lineFrom(pointOn(stretch, from), pointOn(stretch, to)));
      continue;
    }
    const shortest = (to - from) * SHORTEST;
    let reach = (to - from) / 4;
    for (let place = from; place < to;) {
      const best = farthest(stretch, place, reach, shortest, tolerance);
      pieces.push(...best.arcs);
      deviation = Math.max(deviation, best.off);
      reach = best.end - place;
      place = best.end;
    }
  }
  return { pieces: joinedLines(pieces), deviation };
}

interface Attempt {
  readonly end: number;
  readonly arcs: readonly ArcPiece[];
  readonly off: number;
}

/** The longest pair of arcs from a place on that stays within the tolerance. */
function farthest(
  curve: BsplineCurve,
  from: number,
  guess: number,
  shortest: number,
  tolerance: number,
): Attempt {
  const attempt = (length: number): Attempt => {
    // What would be left over at the end is better shared.
    const end = from + length > curve.to - shortest ? curve.to : from + length;
    const arcs = biarc(curve, from, end);
    return { end, arcs, off: arcs.length > 0 ? deviationOf(curve, from, end, arcs) : Infinity };
  };
  const whole = curve.to - from;
  let best: Attempt | undefined;
  let length = Math.min(guess, whole);
  let low = 0;
  let high = Infinity;
  while (high === Infinity || (high - low > 0.02 * high && high > shortest)) {
    const tried = attempt(length);
    if (tried.off <= tolerance) {
      if (tried.end === curve.to) return tried;
      best = tried;
      low = length;
    } else {
      high = length;
    }
    length = high === Infinity ? Math.min(2 * low, whole) : (low + high) / 2;
  }
  return best ?? attempt(shortest);
}

/** Two arcs that join smoothly, between two places of the curve and in its directions there. */
function biarc(curve: Curve, from: number, to: number): ArcPiece[] {
  const [start, end] = [pointOn(curve, from), pointOn(curve, to)];
  const [leaving, arriving] = [directionAt(curve, from), directionAt(curve, to)];
  const chord = subtract(end, start);
  const along = dot(chord, add(leaving, arriving));
  const apart = dot(chord, chord);
  const reach = apart / (along + Math.sqrt(along ** 2 + 2 * (1 - dot(leaving, arriving)) * apart));
  if (!(reach > 0 && reach < Infinity)) return [];
  const joint = scaled(
    add(add(start, scaled(leaving, reach)), subtract(end, scaled(arriving, reach))),
    0.5,
  );
  const second = arcFrom(end, scaled(arriving, -1), joint);
  return [arcFrom(start, leaving, joint), { ...second, start: joint, end }];
}

/** The arc between two points that leaves the first in a direction. */
function arcFrom(start: Vector, direction: Vector, end: Vector): ArcPiece {
  const chord = subtract(end, start);
  const length = norm(chord);
  const ahead = dot(direction, chord) / length;
  const aside = subtract(direction, scaled(chord, ahead / length));
  const turn = Math.atan2(norm(aside), ahead);
  const rise = (length / 2) * Math.tan(turn / 2);
  // So flat an arc has no centre that could be told.
  if (rise <= 1e-9 * length || rise * length <= 1e-11) return lineFrom(start, end);
  const mid = add(scaled(add(start, end), 0.5), scaled(unit(aside), rise));
  return { kind: 'arc', start, mid, end };
}

const lineFrom = (start: Vector, end: Vector): ArcPiece => ({
  kind: 'line',
  start,
  mid: scaled(add(start, end), 0.5),
  end,
});

/** The curve runs along the pieces from end to end, so how far it lies off them is also how far they lie off it. */
function deviationOf(curve: Curve, from: number, to: number, pieces: readonly ArcPiece[]): number {
  const shapes = pieces.map(curveOf);
  let most = 0;
  for (let i = 1; i < SAMPLES; i += 1) {
    const point = pointOn(curve, from + ((to - from) * i) / SAMPLES);
    const off = Math.min(...shapes.map((shape) => closestOnCurve(shape, point).distance));
    most = Math.max(most, off);
  }
  return most * 1.01; // the most may lie between two samples
}

function curveOf({ kind, start, mid, end }: ArcPiece): Curve {
  if (kind === 'line') return lineBetween(start, end);
  const middle = scaled(add(start, end), 0.5);
  const rise = distance(mid, middle);
  const half = distance(start, end) / 2;
  const radius = (half ** 2 + rise ** 2) / (2 * rise);
  const up = unit(subtract(mid, middle));
  const centre = subtract(mid, scaled(up, radius));
  const x = scaled(subtract(start, centre), 1 / radius);
  const y = unit(cross(cross(x, subtract(end, start)), x));
  const turn = 4 * Math.atan2(rise, half);
  return { kind: 'circle', centre, x, y, radius, from: 0, to: turn } satisfies Circle;
}

/** Lines that go on straight are one. */
function joinedLines(pieces: readonly ArcPiece[]): ArcPiece[] {
  const joined: ArcPiece[] = [];
  for (const piece of pieces) {
    const last = joined.at(-1);
    const isOneLine =
      last?.kind === 'line' &&
      piece.kind === 'line' &&
      dot(unit(subtract(last.end, last.start)), unit(subtract(piece.end, piece.start))) > 1 - 1e-15;
    if (isOneLine) joined[joined.length - 1] = lineFrom(last.start, piece.end);
    else joined.push(piece);
  }
  return joined;
}
