import { PER_MM } from '../region.ts';
import type { Strip } from './strips.ts';

/** The pieces of a strip, from one to before another, that have the same number of lines side by side. */
export interface Stretch {
  readonly strip: Strip;
  readonly from: number;
  readonly to: number;
  readonly lineCount: number;
  /** How thick the wall is at each of the pieces, in millimetres. */
  readonly thicknesses: readonly number[];
}

export interface LineRules {
  /** How wide lines are where nothing presses them, in millimetres. */
  readonly lineWidth: number;
  /** Thinner lines don't hold together. */
  readonly least: number;
  /** How many lines have a place already, half of them along each side of the strip. */
  readonly beside: 0 | 2;
}

export function* splitStrip(strip: Strip, rules: LineRules): Generator<Stretch> {
  // The middles of the lines beside a strip are its sides.
  const outside = (rules.beside / 2) * rules.lineWidth;
  const thicknesses = strip.pieces.map(({ thickness }) => thickness / PER_MM + outside);
  let from = 0;
  let lineCount = countLines(thicknesses[0]!, undefined, rules);
  for (let to = 1; to <= thicknesses.length; to += 1) {
    const next = to < thicknesses.length ? countLines(thicknesses[to]!, lineCount, rules) : -1;
    if (next === lineCount) continue;
    yield { strip, from, to, lineCount, thicknesses: thicknesses.slice(from, to) };
    from = to;
    lineCount = next;
  }
}

/** The number changes only where another one fits clearly better: thicknesses are never quite even. */
const LEAST_CHANGE = 0.6;

/** How thick a strip with so many lines can be, in millimetres. */
export function thickestFor(
  lines: number,
  { lineWidth, beside }: Omit<LineRules, 'least'>,
): number {
  return (lines + LEAST_CHANGE - beside / 2) * lineWidth;
}

function countLines(
  thickness: number,
  last: number | undefined,
  { lineWidth, least, beside }: LineRules,
): number {
  if (thickness < least * (last === 0 ? 1 : 0.9)) return 0;
  const fitting = thickness / lineWidth;
  if (last && Math.abs(fitting - last) < LEAST_CHANGE) return last;
  return Math.max(Math.round(fitting), beside, 1);
}
