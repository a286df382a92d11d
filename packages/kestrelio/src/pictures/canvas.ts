import { pyround } from '../planar/complex.ts';
import { type Anchor, type Color, _text } from './bitmap-text.ts';
import { type _Camera, _dot } from './camera.ts';
import type { Triple } from './mesh-cuts.ts';
import type { Frame } from './picture.ts';
import type { FloatImage } from './png.ts';

type QueuedText = readonly [
  x: number,
  y: number,
  text: string,
  color: Color,
  scale: number,
  anchor: Anchor,
  halo: Color | null,
];

/**
 * What a view is painted on: `k` times as wide and as high as the picture, so that averaging makes edges smooth. Texts wait
 * until then, and stay sharp. It is painted band by band, since a whole one would take hundreds of megabytes.
 */
export class _Canvas {
  readonly w: number;
  readonly h: number;
  readonly k: number;
  readonly W: number;
  readonly H: number;
  readonly cam: _Camera;
  /** Its pixels for a millimetre. */
  readonly s: number;
  readonly mx: number;
  readonly my: number;
  /** What sizes of texts and marks are multiples of, in pixels of the picture. */
  readonly u: number;
  /** The first row of the band that is being painted, and the first below it. */
  top = 0;
  bottom = 0;
  /** The colours in the band: three numbers for each pixel. */
  readonly img: Float32Array;
  /** How near to the viewer each pixel of the band is; −Infinity where there is nothing. */
  readonly zbuf: Float64Array;
  /** The number of the triangle or cut face at each pixel of the band, or −1. */
  readonly tbuf: Int32Array;
  readonly background: Color;
  /** How many rows of the picture a band has. */
  readonly #rowsOfBand: number;
  #texts: QueuedText[] = [];

  constructor(w: number, h: number, k: number, camera: _Camera, frame: Frame, background: Color) {
    this.w = w;
    this.h = h;
    this.k = k;
    this.W = w * k;
    this.H = h * k;
    this.cam = camera;
    this.s = frame.scale * k;
    this.mx = frame.midX;
    this.my = frame.midY;
    this.u = _unitOf(w, h);
    this.background = background;
    this.#rowsOfBand = Math.min(Math.ceil(BAND / (this.W * k)), h);
    const pixels = this.W * k * (this.#rowsOfBand + 2);
    this.img = new Float32Array(3 * pixels);
    this.zbuf = new Float64Array(pixels);
    this.tbuf = new Int32Array(pixels);
  }

  /** Makes the picture. `draw` paints the whole view, once for each band, and what lies outside of the band is left out. */
  paint(draw: () => void): FloatImage {
    const { w: width, h: height, k } = this;
    const image = { data: new Float64Array(3 * width * height), width, height };
    for (let first = 0; first < height; first += this.#rowsOfBand) {
      const end = Math.min(first + this.#rowsOfBand, height);
      // A row more on each side, because edges are seen by what is beside them.
      this.top = Math.max(first - 1, 0) * k;
      this.bottom = Math.min(end + 1, height) * k;
      _filled(this.img, this.background);
      this.zbuf.fill(-Infinity);
      this.tbuf.fill(-1);
      this.#texts = [];
      draw();
      this.#average(image.data, first, end);
    }
    for (const text of this.#texts) _text(image, ...text);
    return image;
  }

  /** Where points lie on the canvas, and how near to the viewer. */
  screen(
    points: ArrayLike<number>,
  ): readonly [x: Float64Array, y: Float64Array, depth: Float64Array] {
    const count = points.length / 3;
    const found = [0, 1, 2].map(() => new Float64Array(count)) as [
      Float64Array,
      Float64Array,
      Float64Array,
    ];
    const { W, H, s, mx, my } = this;
    const { right, up, back } = this.cam;
    for (let at = 0; at < count; at += 1) {
      const x = points[3 * at]!;
      const y = points[3 * at + 1]!;
      const z = points[3 * at + 2]!;
      found[0][at] = W / 2 + (x * right[0] + y * right[1] + z * right[2] - mx) * s;
      found[1][at] = H / 2 - (x * up[0] + y * up[1] + z * up[2] - my) * s;
      found[2][at] = x * back[0] + y * back[1] + z * back[2];
    }
    return found;
  }

  screenPoint(point: Triple): Triple {
    const { right, up, back } = this.cam;
    return [
      this.W / 2 + (_dot(point, right) - this.mx) * this.s,
      this.H / 2 - (_dot(point, up) - this.my) * this.s,
      _dot(point, back),
    ];
  }

  /** Writes a text at a pixel of the picture, once all is painted. */
  text(
    x: number,
    y: number,
    text: string,
    color: Color,
    scale = 2,
    anchor: Anchor = 'start',
    halo: Color | null = null,
  ): void {
    this.#texts.push([x, y, text, color, scale, anchor, halo]);
  }

  /** Enters rows of the picture: each pixel is the mean of those on the canvas. */
  #average(data: Float64Array, first: number, end: number): void {
    const { w, k, W, img, top } = this;
    const count = k * k;
    for (let row = first; row < end; row += 1) {
      for (let column = 0; column < w; column += 1) {
        let [red, green, blue] = [0, 0, 0];
        for (let line = 0; line < k; line += 1) {
          const start = 3 * ((row * k + line - top) * W + column * k);
          for (let from = start; from < start + 3 * k; from += 3) {
            red += img[from]!;
            green += img[from + 1]!;
            blue += img[from + 2]!;
          }
        }
        const at = 3 * (row * w + column);
        data[at] = red / count;
        data[at + 1] = green / count;
        data[at + 2] = blue / count;
      }
    }
  }
}

const BAND = 2 ** 20; // pixels of the canvas, which take 24 megabytes

/** What texts and marks of a picture are sized by, in its pixels. */
export const _unitOf = (width: number, height: number): number =>
  Math.max(1, pyround(Math.min(width, height) / 600));

/** Paints every pixel of an array in one colour. */
export function _filled<Data extends Float32Array | Float64Array>(data: Data, color: Color): Data {
  data.set(color.slice(0, data.length));
  for (let done = 3; done < data.length; done *= 2) data.copyWithin(done, 0, done);
  return data;
}

/** Draws segments, x and y of both ends on the canvas, with a round pen. */
export function _screenLines(
  { W, top, bottom, img }: Pick<_Canvas, 'W' | 'top' | 'bottom' | 'img'>,
  segments: Iterable<readonly [x0: number, y0: number, x1: number, y1: number]>,
  color: Color,
  radius: number,
): void {
  const pen = penOf(radius);
  const reach = Math.ceil(radius);
  for (const [x0, y0, x1, y1] of segments) {
    const stretch = _insideOf([x0, y0, x1, y1], { W, top, bottom }, reach + 1);
    if (!stretch) continue;
    const count = Math.ceil(Math.hypot(x1 - x0, y1 - y0) / STEP) + 1;
    const last = Math.max(count - 1, 1);
    let [lastX, lastY] = [NaN, NaN];
    const end = Math.min(Math.ceil(stretch[1] * last), count - 1);
    for (let i = Math.floor(stretch[0] * last); i <= end; i += 1) {
      const x = pixelOf(x0 + ((x1 - x0) * i) / last);
      const y = pixelOf(y0 + ((y1 - y0) * i) / last);
      if (x === lastX && y === lastY) continue;
      [lastX, lastY] = [x, y];
      for (const [dx, dy] of pen) {
        if (x + dx < 0 || x + dx >= W || y + dy < top || y + dy >= bottom) continue;
        const at = 3 * ((y + dy - top) * W + x + dx);
        img[at] = color[0];
        img[at + 1] = color[1];
        img[at + 2] = color[2];
      }
    }
  }
}

const STEP = 0.5;

/** The pixel of a place, which is rounded first, or a line along the border of two pixels would waver between them. */
const pixelOf = (place: number) => Math.floor(Math.round(place * 1e6) / 1e6);

function penOf(radius: number): (readonly [dx: number, dy: number])[] {
  const reach = Math.ceil(radius);
  const offsets = Array.from({ length: 2 * reach + 1 }, (_, at) => at - reach);
  return offsets
    .flatMap((dy) => offsets.map((dx) => [dx, dy] as const))
    .filter(([dx, dy]) => dx * dx + dy * dy <= radius * radius + 1e-9);
}

/**
 * The stretch of a segment, from 0 to 1, that lies in the band or `margin` beside it. A picture may show a small part of a
 * model, and pixels far outside needn't be visited.
 */
export function _insideOf(
  [x0, y0, x1, y1]: readonly [x0: number, y0: number, x1: number, y1: number],
  { W, top, bottom }: Pick<_Canvas, 'W' | 'top' | 'bottom'>,
  margin: number,
): readonly [from: number, to: number] | null {
  let [from, to] = [0, 1];
  for (const [start, way, least, most] of [
    [x0, x1 - x0, 0, W],
    [y0, y1 - y0, top, bottom],
  ] as const) {
    const [low, high] = [least - margin - start, most + margin - start];
    if (way === 0) {
      if (low > 0 || high < 0) return null;
      continue;
    }
    const ends = [low / way, high / way];
    from = Math.max(from, Math.min(...ends));
    to = Math.min(to, Math.max(...ends));
  }
  return from <= to ? [from, to] : null;
}
