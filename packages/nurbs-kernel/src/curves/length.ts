import { COARSE_WEIGHTS, PLACES, WEIGHTS } from '../quadrature.ts';
import { norm } from '../vectors.ts';
import { breaksBetween } from './breaks.ts';
import type { Curve } from './data.ts';
import { derivativesOn } from './evaluate.ts';

/** The length between two parameters, negative where `to` lies before `from`. */
export function lengthBetween(curve: Curve, from: number, to: number): number {
  const speed = constantSpeedOf(curve);
  if (speed !== undefined) return speed * (to - from);
  return lengthUpTo(curve, to) - lengthUpTo(curve, from);
}

/** The parameter that lies `length` further along the curve, within the curve's range. */
export function parameterAtLength(curve: Curve, from: number, length: number): number {
  const speed = constantSpeedOf(curve);
  if (speed !== undefined) return from + length / speed;
  const { places, lengths } = tableOf(curve);
  const target = lengthUpTo(curve, from) + length;
  if (target <= 0) return curve.from;
  if (target >= lengths.at(-1)!) return curve.to;
  const stretch = lengths.findIndex((end) => end > target) - 1;
  let low = places[stretch]!;
  let high = places[stretch + 1]!;
  let t =
    low +
    ((target - lengths[stretch]!) / (lengths[stretch + 1]! - lengths[stretch]!)) * (high - low);
  for (let round = 0; round < 60; round += 1) {
    const missing = target - lengthUpTo(curve, t);
    if (missing > 0) low = t;
    else high = t;
    let next = t + missing / speedAt(curve, t);
    if (!(next > low && next < high)) next = (low + high) / 2;
    if (Math.abs(next - t) <= 1e-15 * (curve.to - curve.from)) return next;
    t = next;
  }
  return t;
}

function constantSpeedOf(curve: Curve): number | undefined {
  if (curve.kind === 'line') return 1;
  return curve.kind === 'circle' ? curve.radius : undefined;
}

const speedAt = (curve: Curve, t: number): number => norm(derivativesOn(curve, t, 1)[1]!);

/** How long the curve is from its start up to some places. Between two of them one rule gives the length exactly. */
interface LengthTable {
  readonly places: readonly number[];
  readonly lengths: readonly number[];
}

// Curves never change, and edges ask for many places on the same one.
const tables = new WeakMap<Curve, LengthTable>();

function tableOf(curve: Curve): LengthTable {
  const known = tables.get(curve);
  if (known) return known;
  const breaks = breaksBetween(curve, curve.from, curve.to);
  const rough = breaks
    .slice(1)
    .reduce((sum, end, i) => sum + measure(curve, breaks[i]!, end)[0], 0);
  const places = [curve.from];
  const lengths = [0];
  const add = (from: number, to: number, halvings: number): void => {
    const [length, error] = measure(curve, from, to);
    if (error > 1e-13 * rough && halvings > 0) {
      const middle = (from + to) / 2;
      add(from, middle, halvings - 1);
      add(middle, to, halvings - 1);
    } else {
      places.push(to);
      lengths.push(lengths.at(-1)! + length);
    }
  };
  // A cusp, where the speed falls to 0, is never smooth enough: after 24 halvings nothing of it counts.
  for (const [i, end] of breaks.slice(1).entries()) add(breaks[i]!, end, 24);
  const table = { places, lengths };
  tables.set(curve, table);
  return table;
}

function lengthUpTo(curve: Curve, t: number): number {
  const { places, lengths } = tableOf(curve);
  let low = 0;
  let high = places.length - 1;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (places[middle]! <= t) low = middle;
    else high = middle;
  }
  return t === places[high] ? lengths[high]! : lengths[low]! + measure(curve, places[low]!, t)[0];
}

function measure(curve: Curve, from: number, to: number): [length: number, error: number] {
  const half = (to - from) / 2;
  let fine = 0;
  let coarse = 0;
  for (const [i, place] of PLACES.entries()) {
    const speed = speedAt(curve, from + half * (1 + place));
    fine += speed * WEIGHTS[i]!;
    coarse += speed * COARSE_WEIGHTS[i]!;
  }
  return [fine * half, Math.abs(fine - coarse) * half];
}
