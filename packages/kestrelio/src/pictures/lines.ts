import { type _Canvas, _insideOf } from './canvas.ts';
import { _farthest } from './depth.ts';

/** x and y of both ends on the canvas. */
export type Line = readonly [x0: number, y0: number, x1: number, y1: number];

/** A line on the picture as it lies on a canvas that is `k` times larger. */
export const _enlarged = ([x0, y0, x1, y1]: Line, k: number): Line => [
  x0 * k,
  y0 * k,
  x1 * k,
  y1 * k,
];

/**
 * The stretches of segments of the model that the viewer sees, and those that something hides. An edge counts as seen
 * where a pixel beside it isn't nearer, since its own faces begin there. `slack` is how far these may lie off their place.
 */
export function _sortBySight(
  canvas: _Canvas,
  segments: Float64Array,
  slack: number,
): { readonly seen: Line[]; readonly hidden: Line[] } {
  const { W, top, bottom } = canvas;
  const found = { seen: [] as Line[], hidden: [] as Line[] };
  const [xs, ys, depths] = canvas.screen(segments);
  for (let at = 0; at < xs.length; at += 2) {
    const [x0, y0, z0] = [xs[at]!, ys[at]!, depths[at]!];
    const [dx, dy, dz] = [xs[at + 1]! - x0, ys[at + 1]! - y0, depths[at + 1]! - z0];
    const inside = _insideOf([x0, y0, x0 + dx, y0 + dy], canvas, 0);
    if (!inside) continue;
    const [from, to] = inside;
    const isSeenAt = (t: number): boolean => {
      const x = Math.min(Math.max(Math.floor(x0 + dx * t), 0), W - 1);
      const y = Math.min(Math.max(Math.floor(y0 + dy * t), top), bottom - 1);
      return z0 + dz * t + slack >= _farthest(canvas, x, y);
    };
    const steps = Math.max(Math.ceil(Math.hypot(dx, dy) * (to - from)), 1);
    let start = from;
    let isSeen = isSeenAt(from + (to - from) / steps / 2);
    for (let step = 1; step <= steps; step += 1) {
      const end = from + ((to - from) * step) / steps;
      const isNextSeen = step < steps && isSeenAt(from + ((to - from) * (step + 0.5)) / steps);
      if (step < steps && isNextSeen === isSeen) continue;
      found[isSeen ? 'seen' : 'hidden'].push([
        x0 + dx * start,
        y0 + dy * start,
        x0 + dx * end,
        y0 + dy * end,
      ]);
      start = end;
      isSeen = isNextSeen;
    }
  }
  return found;
}

/** Cuts segments of the model into dashes. `pattern` has the lengths of dashes and gaps in turn, in pixels of the canvas. */
export function _dashed(
  canvas: _Canvas,
  segments: Float64Array,
  pattern: readonly number[],
): Float64Array {
  const dashes: number[] = [];
  const [xs, ys] = canvas.screen(segments);
  const picture = { W: canvas.W, top: 0, bottom: canvas.H };
  let travelled = 0; // since the beginning of the polyline
  for (let at = 0; at < xs.length; at += 2) {
    const line = [xs[at]!, ys[at]!, xs[at + 1]!, ys[at + 1]!] as const;
    const goesOn = at > 0 && line[0] === xs[at - 1] && line[1] === ys[at - 1];
    if (!goesOn) travelled = 0;
    const length = Math.hypot(line[2] - line[0], line[3] - line[1]);
    const [from, to] = _insideOf(line, picture, 0) ?? [0, 0];
    for (let done = from * length; done < to * length;) {
      const { isGap, left } = placeIn(pattern, travelled + done);
      const next = Math.min(done + Math.max(left, 0.01), to * length);
      if (!isGap) dashes.push(...between(segments, at, done / length, next / length));
      done = next;
    }
    travelled += length;
  }
  return Float64Array.from(dashes);
}

function placeIn(pattern: readonly number[], along: number) {
  let left = along % pattern.reduce((sum, length) => sum + length, 0);
  let part = 0;
  while (part < pattern.length - 1 && left >= pattern[part]!) {
    left -= pattern[part]!;
    part += 1;
  }
  return { isGap: part % 2 === 1, left: pattern[part]! - left };
}

/** A stretch of the segment whose first point has the number `at`. */
function between(segments: Float64Array, at: number, from: number, to: number): number[] {
  return [from, to].flatMap((share) =>
    [0, 1, 2].map((axis) => {
      const start = segments[3 * at + axis]!;
      return start + (segments[3 * at + 3 + axis]! - start) * share;
    }),
  );
}
