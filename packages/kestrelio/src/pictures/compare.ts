/*
 * Compares two images pixel by pixel and reports how many pixels differ, where they lie and a
 * picture that marks them. Both inputs are first brought to the same form, three bytes for each
 * pixel, whether they come as a picture, a path, PNG data or plain numbers. One pass then counts
 * the changed pixels, widens their box and colours the result. The sizes have to agree, because
 * pixels are matched by their index.
 */
import { pyround } from '../planar/complex.ts';
import { _asBytes, _readFile } from '../values/files.ts';
import { _formatG, _typeName } from '../values/text.ts';
import { Picture } from './picture.ts';
import { type ByteImage, _png, _toBytes } from './png.ts';
import { _readPng } from './read-png.ts';

/** An image with 3 or 4 numbers for each pixel, as bytes or from 0 to 1. How transparent it is doesn't count. */
export interface ImageLike {
  readonly width: number;
  readonly height: number;
  /**
   * Row by row from the top, with the numbers of a pixel side by side. The type of the array
   * decides how they are read: Uint8Array and Uint8ClampedArray hold bytes, and all others, plain
   * arrays too, hold numbers from 0 to 1.
   */
  readonly data: ArrayLike<number>;
}

export class ImageDiff {
  /** How many pixels changed. */
  readonly changed: number;
  readonly total: number;
  /**
   * From 0 to 1, or NaN for images without pixels.
   */
  readonly fraction: number;
  /** The first and last column and row of the changed pixels: x0, y0, x1 and y1. */
  readonly bbox: readonly [x0: number, y0: number, x1: number, y1: number] | null;
  /** The changed pixels in red. */
  readonly picture: Picture;

  constructor(
    changed: number,
    total: number,
    fraction: number,
    bbox: ImageDiff['bbox'],
    picture: Picture,
  ) {
    this.changed = changed;
    this.total = total;
    this.fraction = fraction;
    this.bbox = bbox;
    this.picture = picture;
  }

  /** Writes its picture as a PNG file. */
  save(path: string): void {
    this.picture.save(path);
  }

  toString(): string {
    const box = this.bbox && `[${this.bbox.join(', ')}]`;
    return `ImageDiff(changed=${this.changed}, fraction=${_formatG(this.fraction, 4)}, bbox=${box})`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

const CHANGED = [220, 30, 30];

/**
 * Which pixels differ by more than `tolerance`, out of 255. Take pictures of the model before and after a change with the
 * same frame: `render(after, { frame: before })`.
 */
export function diffImages(
  a: Picture | Uint8Array | ArrayBuffer | ImageLike | string,
  b: Picture | Uint8Array | ArrayBuffer | ImageLike | string,
  tolerance = 0,
): ImageDiff {
  const before = _pixelsOf(a);
  const after = _pixelsOf(b);
  const { width, height } = after;
  if (before.width !== width || before.height !== height) {
    throw new RangeError(
      `diffImages: the pictures differ in size (${before.width} x ${before.height} and ${width} x ${height})`,
    );
  }
  // Differences of bytes are whole numbers, so cutting 2.9 to 2 changes no outcome. A tolerance
  // between −1 and 0 becomes zero, and from −1 down every pixel counts as changed.
  const limit = Math.trunc(tolerance);
  const pixels = new Uint8Array(3 * width * height);
  let changed = 0;
  // An inverted box, so that the first changed pixel sets all four sides. It stays inverted if
  // nothing changed, which is why null is passed on then.
  let [x0, y0, x1, y1] = [width, height, -1, -1];
  for (let pixel = 0; pixel < width * height; pixel += 1) {
    const at = 3 * pixel;
    if (!isFarther(before.pixels, after.pixels, at, limit)) {
      // Unchanged pixels come from the second image, and may differ from the first within the
      // tolerance.
      pixels.fill(faded(after.pixels, at), at, at + 3);
      continue;
    }
    changed += 1;
    pixels.set(CHANGED, at);
    const x = pixel % width;
    const y = Math.floor(pixel / width);
    [x0, y0] = [Math.min(x0, x), Math.min(y0, y)];
    [x1, y1] = [Math.max(x1, x), Math.max(y1, y)];
  }
  const picture = new Picture(_png(pixels, width, height), { pixels, width, height });
  const total = width * height;
  return new ImageDiff(changed, total, changed / total, changed ? [x0, y0, x1, y1] : null, picture);
}

/**
 * Channels are judged one by one and not summed: with a limit of 2, a pixel that differs by 2 in
 * all three is unchanged.
 */
function isFarther(a: Uint8Array, b: Uint8Array, at: number, limit: number): boolean {
  return (
    Math.abs(a[at]! - b[at]!) > limit ||
    Math.abs(a[at + 1]! - b[at + 1]!) > limit ||
    Math.abs(a[at + 2]! - b[at + 2]!) > limit
  );
}

/** A light grey, by the brightness that people see. */
function faded(pixels: Uint8Array, at: number): number {
  // The weights add up to 1, so white stays 255. A quarter of the distance to white is kept: pure
  // red has a luma of 76.2 and becomes 210.
  const luma = 0.299 * pixels[at]! + 0.587 * pixels[at + 1]! + 0.114 * pixels[at + 2]!;
  return pyround(255 - (255 - luma) * 0.25);
}

function _pixelsOf(image: unknown): ByteImage {
  if (image instanceof Picture) return image;
  const bytes = typeof image === 'string' ? _readFile(image, 'diffImages') : _asBytes(image);
  if (bytes) return _readPng(bytes);
  const { width, height, data } = (image ?? {}) as Partial<ImageLike>;
  if (width === undefined || height === undefined || typeof data?.length !== 'number') {
    throw new TypeError(
      `diffImages takes pictures, PNG data, PNG file paths or images ({width, height, data}), got ${_typeName(image)}`,
    );
  }
  const [w, h] = [Math.trunc(width), Math.trunc(height)];
  // An empty image has nothing to divide by, and counts as one with three channels. Otherwise a
  // length that doesn't fit gives another quotient, such as 2 numbers for 2 pixels, and is
  // refused.
  const channels = w * h === 0 ? 3 : data.length / (w * h);
  if (channels !== 3 && channels !== 4) {
    throw new RangeError(
      `diffImages: ${data.length} numbers for ${w} x ${h} pixels (3 or 4 per pixel)`,
    );
  }
  const isBytes = data instanceof Uint8Array || data instanceof Uint8ClampedArray;
  const Numbers = isBytes ? Uint8Array : data instanceof Float32Array ? Float32Array : Float64Array;
  const colors = new Numbers(3 * w * h);
  for (let at = 0; at < colors.length; at += 1) {
    // Skips the fourth number if there is one: with four channels, entry 4 is read from 1 * 4 + 1
    // = 5, the green of the second pixel.
    colors[at] = data[Math.floor(at / 3) * channels + (at % 3)]!;
  }
  const pixels = colors instanceof Uint8Array ? colors : _toBytes({ data: colors });
  return { pixels, width: w, height: h };
}
