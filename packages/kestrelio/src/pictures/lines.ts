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
  const { W, H } = canvas;
  const found = { seen: [] as Line[], hidden: [] as Line[] };
  const [xs, ys, depths] = canvas.screen(segments);
  for (let at = 0; at < xs.length; at += 2) {
    const [x0, y0, z0] = [xs[at]!, ys[at]!, depths[at]!];
    const [dx, dy, dz] = [xs[at + 1]! - x0, ys[at + 1]! - y0, depths[at + 1]! - z0];
    const inside = _insideOf(x0, y0, x0 + dx, y0 + dy, W, H, 0);
    if (!inside) continue;
    const [from, to] = inside;
    const isSeenAt = (t: number): boolean => {
      const x = Math.min(Math.max(Math.floor(x0 + dx * t), 0), W - 1);
      const y = Math.min(Math.max(Math.floor(y0 + dy * t), 0), H - 1);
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

/** Cuts lines into dashes. `pattern` has the lengths of dashes and gaps in turn. */
export function _dashed(lines: readonly Line[], pattern: readonly number[]): Line[] {
  const dashes: Line[] = [];
  let part = 0;
  let rest = pattern[0]!;
  let last: Line | undefined;
  for (const line of lines) {
    const [x0, y0, x1, y1] = line;
    const goesOn = last && Math.hypot(last[2] - x0, last[3] - y0) < 0.01;
    if (!goesOn) [part, rest] = [0, pattern[0]!];
    last = line;
    const length = Math.hypot(x1 - x0, y1 - y0);
    for (let done = 0; done < length;) {
      const next = Math.min(done + rest, length);
      const at = (along: number) =>
        [x0 + ((x1 - x0) * along) / length, y0 + ((y1 - y0) * along) / length] as const;
      if (part % 2 === 0) dashes.push([...at(done), ...at(next)]);
      rest -= next - done;
      done = next;
      if (rest <= 1e-9) {
        part = (part + 1) % pattern.length;
        rest = pattern[part]!;
      }
    }
  }
  return dashes;
}
