/*
 * Draws the labels and marks that lie over a picture of a model. Sizes are multiples of the
 * canvas's u, so they grow with it. Lines are given in coordinates enlarged by k and text in those
 * without it, so each drawing step has to convert for one of the two. The scale is drawn before
 * the size is written, because its right end decides where the size has room.
 */
import { type Color, _textWidth } from './bitmap-text.ts';
import { type _Canvas, _screenLines } from './canvas.ts';
import { type Line, _enlarged } from './lines.ts';
import type { Triple } from './mesh-cuts.ts';
import { AXES, LABEL, WHITE, _inkOn } from './palette.ts';
import type { _Scene } from './scene.ts';

/** Writes the model's size into a picture, and draws its axes and a scale. */
export function _annotate(canvas: _Canvas, { lo, hi }: Pick<_Scene, 'lo' | 'hi'>): void {
  const { w, h, u } = canvas;
  drawAxes(canvas);
  const end = drawScale(canvas);
  const size = hi.map((end, axis) => shortText(end - lo[axis]!)).join(' x ');
  // Keeps a margin of 10 units at the right and a gap of 4 to the scale.
  const isBeside = (scale: number) => w - 10 * u - _textWidth(size, scale) > end + 4 * u;
  // In small pictures the size is written smaller, or above the scale.
  const scale = isBeside(u + 1) ? u + 1 : u;
  // When even the smaller writing would run into the scale, it moves up above the scale's own
  // label.
  const bottom = h - (isBeside(scale) ? 10 : 34) * u;
  const ink = _inkOn(canvas.background, LABEL);
  canvas.text(w - 10 * u, bottom - 7 * scale, size, ink, scale, 'end');
}

function drawAxes(canvas: _Canvas): void {
  const { h, k, u, cam } = canvas;
  const [x0, y0] = [34 * u, h - 34 * u];
  for (const [axis, letter] of ['X', 'Y', 'Z'].entries()) {
    // Screen coordinates grow downwards, so the camera's up direction is negated.
    const [x, y] = [cam.right[axis]!, -cam.up[axis]!];
    const length = Math.hypot(x, y);
    if (length < 1e-6) continue; // it points at the viewer
    // All arms get the same length, so an axis that leans towards the viewer is not drawn shorter.
    const [ux, uy] = [x / length, y / length];
    const [tipX, tipY] = [x0 + 26 * u * ux, y0 + 26 * u * uy];
    _screenLines(canvas, [_enlarged([x0, y0, tipX, tipY], k)], AXES[axis]!, 0.6 * u * k);
    canvas.text(tipX + (6 * ux - 2.5) * u, tipY + (6 * uy - 3.5) * u, letter, AXES[axis]!, u);
  }
}

/** Returns where it ends at the right. */
function drawScale(canvas: _Canvas): number {
  const { w, h, k, u, s } = canvas;
  const ink = _inkOn(canvas.background, LABEL);
  // Length of one model unit on the picture, in multiples of u.
  const scale = s / k / u;
  const power = 10 ** Math.floor(Math.log10(100 / scale));
  // Picks a round length of at least 60 units. At a scale of 3, power is 10: a factor of 1 gives
  // 30, too short, and 2 gives 60, so the bar stands for 20 mm. Where 5 is still too short, 10 is
  // enough, since power * scale is above 10.
  const bar = power * ([1, 2, 5].find((factor) => power * factor * scale >= 60) ?? 10);
  const [left, right] = [w / 2 - (bar * scale * u) / 2, w / 2 + (bar * scale * u) / 2];
  const y = h - 16 * u;
  const lines: Line[] = [
    [left, y, right, y],
    [left, y - 2 * u, left, y + 2 * u],
    [right, y - 2 * u, right, y + 2 * u],
  ];
  _screenLines(
    canvas,
    lines.map((line) => _enlarged(line, k)),
    ink,
    0.5 * u * k,
  );
  canvas.text(w / 2, h - 30 * u, `${shortText(bar)} mm`, ink, u, 'middle');
  // In text coordinates, as the caller compares it with a text width.
  return right;
}

/** Four digits, and all of those before the point. */
const shortText = (value: number) =>
  String(Math.abs(value) >= 1000 ? Math.round(value) : Number(value.toPrecision(4)));

const RING = 40; // straight pieces

/** Draws a crosshair in a ring around a point, and its label beside it. */
export function _marker(canvas: _Canvas, point: Triple, label: string, color: Color): void {
  const { k, u } = canvas;
  // Already enlarged by k, unlike the coordinates for text.
  const [x, y] = canvas.screenPoint(point);
  const arm = (8 * u + 1) * k;
  // Smaller than the arm, so that the cross sticks out of the ring.
  const radius = (5.5 * u + 0.5) * k;
  const onRing = (piece: number): readonly [x: number, y: number] => {
    const angle = (piece / RING) * 2 * Math.PI;
    return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
  };
  const lines: Line[] = [
    [x - arm, y, x + arm, y],
    [x, y - arm, x, y + arm],
    ...Array.from({ length: RING }, (_, piece): Line => [...onRing(piece), ...onRing(piece + 1)]),
  ];
  // The wider white lines must come first: they leave a light border around the coloured ones on a
  // dark model.
  _screenLines(canvas, lines, WHITE, (0.5 * u + 1) * k);
  _screenLines(canvas, lines, color, 0.5 * u * k);
  if (label === '') return;
  // Dividing by k returns to text coordinates, and the shift up centres the label on the point.
  canvas.text(x / k + 8 * u + 5, y / k - 3.5 * (u + 1), label, color, u + 1, 'start', WHITE);
}
