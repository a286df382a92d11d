/*
 * Turns a position between 0 and 1 into a colour and draws the matching scale with its ticks
 * beside the model. White at 0.5 stands for flat, so the scale shows just the half that the values
 * need when they don't change sign. The bar and its lines go straight into the current band of the
 * canvas, while the texts are queued and written once the picture is averaged.
 */
import type { Color } from './bitmap-text.ts';
import { type _Canvas, _screenLines } from './canvas.ts';
import { type Line, _enlarged } from './lines.ts';
import type { CurvatureKind } from './options.ts';
import { LABEL, WHITE, _inkOn } from './palette.ts';
import { _formatG } from '../values/text.ts';

/** The colours from hollow over flat to bulging. */
const STOPS: readonly (readonly [position: number, color: Color])[] = [
  [0, [0.05, 0.16, 0.52]],
  [0.2, [0.15, 0.43, 0.8]],
  [0.36, [0.55, 0.77, 0.94]],
  [0.5, [1, 1, 1]],
  [0.64, [0.99, 0.78, 0.5]],
  [0.8, [0.88, 0.36, 0.16]],
  [1, [0.5, 0.03, 0.12]],
];

export function _curvatureMap(position: number): Color {
  if (Number.isNaN(position)) return [NaN, NaN, NaN];
  // For 0.1 this finds the stop at 0.2, and the share of 0.5 gives [0.1, 0.295, 0.66]. From 1 on
  // no stop is found, and −1 picks the last colour.
  const next = STOPS.findIndex(([stop]) => position < stop);
  if (next <= 0) return STOPS.at(next)![1]; // before the first stop, or after the last
  const [[from, a], [to, b]] = [STOPS[next - 1]!, STOPS[next]!];
  const share = (position - from) / (to - from);
  return [a[0] + (b[0] - a[0]) * share, a[1] + (b[1] - a[1]) * share, a[2] + (b[2] - a[2]) * share];
}

/** How much it takes of the right border, in the units of marks. */
export const LEGEND_WIDTH = 60;

/** Draws the scale of the colours at the right border. */
export function _legend(canvas: _Canvas, kind: CurvatureKind, low: number, high: number): void {
  const { w, h, u, k, W, top: begin, bottom: end, img } = canvas;
  const [x1, y0] = [w - 14 * u, 40 * u];
  const x0 = x1 - 12 * u;
  const y1 = y0 + Math.min(Math.floor(0.42 * h), 220 * u);
  const top = high > 0 ? 1 : 0.5;
  const bottom = low < 0 ? 0 : 0.5;
  // The bar is cut to the band, as the whole legend is drawn again for each one.
  for (let row = Math.max(y0 * k, begin); row < Math.min(y1 * k, end); row += 1) {
    const color = _curvatureMap(top - ((top - bottom) * (row - y0 * k + 0.5)) / ((y1 - y0) * k));
    for (let x = Math.max(x0 * k, 0); x < Math.min(x1 * k, W); x += 1)
      img.set(color, 3 * ((row - begin) * W + x));
  }
  const ink = _inkOn(canvas.background, LABEL);
  const draw = (line: Line) => _screenLines(canvas, [_enlarged(line, k)], ink, 0.5 * k);
  draw([x0, y0, x1, y0]);
  draw([x1, y0, x1, y1]);
  draw([x1, y1, x0, y1]);
  draw([x0, y1, x0, y0]);
  const title = `${kind} ${kind === 'gaussian' ? '1/mm²' : '1/mm'}`;
  canvas.text(x1, y0 - 19 * u, title, LABEL, u, 'end', WHITE);
  const middle = (y0 + y1) / 2;
  // Without a range there is a single tick, 0, at half height. A zero between the ends also
  // belongs there, since white is the middle of a full scale.
  const ticks: [value: number, y: number][] =
    high > low
      ? [
          [high, y0],
          [low, y1],
        ]
      : [[0, middle]];
  if (low < 0 && high > 0) ticks.push([0, middle]);
  for (const [value, y] of ticks) {
    // Glyphs are seven units high, so 3.5 units up centres the text on its tick.
    canvas.text(x0 - 5 * u, y - 3.5 * u, _formatG(value, 3), LABEL, u, 'end', WHITE);
    draw([x0 - 3 * u, y, x0, y]);
  }
}
