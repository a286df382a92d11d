/*
 * Puts up to four views of one scene into a single image, either freely chosen ones or the fixed
 * set of a technical drawing. A drawing works out which view belongs in which quarter and hands
 * the ordered list to the sheet, then writes its caption over the result. The sheet fits all views
 * before it paints any, because side views must share the smallest scale among them. Places are
 * numbered row by row, from 0 at the top left to 3 at the bottom right.
 */
import { isPlainRecord } from '@zorlen/core';
import { _reprValue } from '../values/text.ts';
import { _text, _textWidth } from './bitmap-text.ts';
import { _Camera, _isSide } from './camera.ts';
import { _filled, _unitOf } from './canvas.ts';
import { LEGEND_WIDTH } from './curvature-colors.ts';
import { _fitBeside } from './fit.ts';
import { type ViewOptions, _paintView } from './paint-view.ts';
import { DIVIDER, LABEL, _inkOn } from './palette.ts';
import type { FloatImage } from './png.ts';
import type { _Scene } from './scene.ts';

const CAPTION = 40; // pixels that are kept free for a caption

/** Up to four views in one picture. Those from a side have one scale and line up. */
export function _sheet(
  scene: _Scene,
  views: readonly unknown[],
  w: number,
  h: number,
  options: ViewOptions,
  lines: readonly boolean[] | null = null,
  labels: readonly string[] | null = null,
  band = -1,
): FloatImage {
  // Two views stand side by side at full height; three or four share a grid of two rows.
  const rows = views.length === 2 ? 1 : 2;
  // Rounding down can leave a last column or row without a tile: a width of 1201 gives two tiles
  // of 600.
  const [width, height] = [Math.floor(w / 2), Math.floor(h / rows)];
  const hasLines = (at: number) => lines?.[at] ?? options.lines;
  // The last view that is not drawn in lines alone carries the legend for all. If there is none,
  // this is -1 and matches no place.
  const explained = views.findLastIndex((view, at) => isGiven(view) && !hasLines(at));
  // Empty places drop out here, so each panel keeps its own place number in at.
  const panels = views.flatMap((view, at) => {
    if (!isGiven(view)) return [];
    const camera = _Camera.of(view);
    const hasLegend = options.curvature && at === explained;
    const margins = {
      // Views from a side keep their place, to line up.
      right: hasLegend && !_isSide(view) ? LEGEND_WIDTH * _unitOf(width, height) : 0,
      bottom: at === band ? CAPTION : 0,
    };
    return [{ view, at, camera, frame: _fitBeside(scene, camera, width, height, margins) }];
  });
  // The smallest scale is the one at which every side view still fits. Without side views this is
  // Infinity, but then no panel uses it.
  const common = Math.min(
    ...panels.filter(({ view }) => _isSide(view)).map(({ frame }) => frame.scale),
  );
  // The background fills the whole image first, since empty places and leftover pixels are never
  // painted over by a tile.
  const image = { data: _filled(new Float64Array(3 * w * h), options.bg), width: w, height: h };
  for (const { view, at, camera, frame } of panels) {
    const tile = _paintView(
      scene,
      camera,
      width,
      height,
      { ...options, lines: hasLines(at), legend: at === explained },
      _isSide(view) ? { ...frame, scale: common } : frame,
    );
    // Place 3 gives column 1 and row 1, so its tile starts at (width, height).
    const [x, y] = [(at % 2) * width, Math.floor(at / 2) * height];
    for (let row = 0; row < height; row += 1) {
      // Rows are copied one at a time because the sheet is wider than the tile. With w = 1200, row
      // 0 of place 1 starts at number 3 × 600 = 1800.
      const line = tile.data.subarray(3 * width * row, 3 * width * (row + 1));
      image.data.set(line, 3 * ((y + row) * w + x));
    }
    // A label handed in comes first, then the camera's own, and last the letter of the place, such
    // as C for place 2.
    const label = labels?.[at] || camera.label || 'ABCD'[at]!;
    _text(image, x + 8, y + 8, label, _inkOn(options.bg, LABEL), 2);
  }
  // The dividers come after the tiles, which would otherwise cover them.
  const divide = (x: number, y: number) => image.data.set(DIVIDER, 3 * (y * w + x));
  if (rows === 2) for (let x = 0; x < w; x += 1) divide(x, Math.floor(h / 2));
  for (let y = 0; y < h; y += 1) divide(Math.floor(w / 2), y);
  return image;
}

const isGiven = (view: unknown) => view !== null && view !== undefined;

export type Projection = 'first-angle' | 'third-angle';

export interface DrawingOptions {
  projection?: Projection;
  side?: 'left' | 'right';
  /** Whether the free corner shows the whole model. */
  iso?: boolean;
}

/** A drawing as workshops read it: from the front, from above and from a side, each where its projection puts it. */
export function _drawing(
  scene: _Scene,
  w: number,
  h: number,
  options: ViewOptions,
  drawing: unknown,
): FloatImage {
  // A string names the projection and a record is read as options; anything else, such as true,
  // leaves the defaults.
  const given: Record<string, unknown> =
    typeof drawing === 'string' ? { projection: drawing } : isPlainRecord(drawing) ? drawing : {};
  const projection = given.projection || 'first-angle';
  if (projection !== 'first-angle' && projection !== 'third-angle') {
    throw new RangeError(
      `drawing: the projection is 'first-angle' or 'third-angle', got ${_reprValue(projection)}`,
    );
  }
  const isFirst = projection === 'first-angle';
  const side = given.side ?? (isFirst ? 'left' : 'right');
  if (side !== 'left' && side !== 'right') {
    throw new RangeError(`drawing: the side is 'left' or 'right', got ${_reprValue(side)}`);
  }
  // In the first angle, each view lies on the far side of what it shows; in the third, on the near side.
  const frontRow = isFirst ? 0 : 1;
  // The front view stands on the left for first-angle with the left side and for third-angle with
  // the right side, and on the right for the other two pairs.
  const frontColumn = isFirst === (side === 'left') ? 0 : 1;
  const at = (row: number, column: number) => 2 * row + column;
  // The free corner lies diagonally across from the front view. First-angle from the left puts the
  // front at 0, the side at 1, the top at 2 and leaves 3.
  const free = at(1 - frontRow, 1 - frontColumn);
  const hasIso = !('iso' in given) || Boolean(given.iso);
  const places = [
    [at(frontRow, frontColumn), 'front', 'FRONT'],
    [at(1 - frontRow, frontColumn), 'top', 'TOP'],
    [at(frontRow, 1 - frontColumn), side, `FROM ${side.toUpperCase()}`],
    [free, hasIso ? 'iso' : null, hasIso ? 'ISO' : ''],
  ] as const;
  // The sheet takes a view's place from its index, so the list must be in order of places.
  // Third-angle from the right becomes top, free corner, front, side.
  const ordered = places.toSorted(([a], [b]) => a - b);
  // All views but the free corner are drawn in lines, so only that corner can carry a legend. It
  // is also passed as the band, which keeps room for the caption.
  const image = _sheet(
    scene,
    ordered.map(([, view]) => view),
    w,
    h,
    { ...options, xray: false },
    ordered.map(([place]) => place !== free),
    ordered.map(([, , label]) => label),
    free,
  );
  const caption = isFirst ? 'FIRST-ANGLE PROJECTION - ISO E' : 'THIRD-ANGLE PROJECTION - ISO A';
  const [width, height] = [Math.floor(w / 2), Math.floor(h / 2)];
  // The caption shrinks to single size if the double one would not leave 20 pixels of the tile's
  // width.
  const scale = _textWidth(caption, 2) <= width - 20 ? 2 : 1;
  const x = (free % 2) * width + width - 10;
  // At double size the text starts 12 + 14 = 26 pixels above the tile's lower edge, within the 40
  // that CAPTION reserves.
  const y = Math.floor(free / 2) * height + height - 12 - 7 * scale;
  _text(image, x, y, caption, _inkOn(options.bg, LABEL), scale, 'end');
  return image;
}
