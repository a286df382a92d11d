/*
 * Decodes a bitmap into RGBA pixels. The header is read into one common shape and validated, then
 * either a palette (up to 8 bits a pixel) or colour masks (16 bits and more) are prepared, and
 * each row is written through them. The order matters: later steps rely on the bit depths,
 * compressions and sizes that `validate` lets through. Rows come out from the top down, however
 * they were stored. What can't be decoded throws a `BmpDecodeError`.
 */
import type { RasterImage } from './raster-image.ts';

// Uncompressed Windows bitmaps, which the image library doesn't read. All numbers are little-endian.

export class BmpDecodeError extends Error {
  constructor(message: string) {
    super(message);
    this.name = 'BmpDecodeError';
  }
}

/**
 * Both kinds of header are brought into this shape, so later steps need `headerSize` alone to tell
 * them apart.
 */
interface BmpHeader {
  readonly width: number;
  readonly height: number;
  /** Whether the first row stored is the top one. */
  readonly topDown: boolean;
  readonly bitsPerPixel: number;
  readonly compression: number;
  readonly headerSize: number;
  /**
   * 0 stands for as many as the bit depth allows.
   */
  readonly colorsUsed: number;
  /**
   * Counted from the start of the file.
   */
  readonly pixelOffset: number;
}

const FILE_HEADER_SIZE = 14;
const CORE_HEADER_SIZE = 12;
const INFORMATION_HEADER_SIZE = 40;

/** Allocates nothing before the header, the colours and the number of pixels have passed. */
export function decodeBmp(bytes: Uint8Array, maxPixels: number): RasterImage {
  // The bytes may be a part of a larger buffer. With its offset passed on, position 0 is the start
  // of the image.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const header = readHeader(view);
  validate(header, maxPixels);
  const { width, height, topDown, bitsPerPixel, headerSize, pixelOffset } = header;
  const isIndexed = bitsPerPixel <= 8;
  const palette = isIndexed ? readPalette(view, header) : undefined;
  const masks = isIndexed ? undefined : readMasks(view, header);
  // Rows are padded to whole 4-byte words. Three pixels of 24 bits are 72 bits, or 2.25 words, so
  // the row takes 3 words, 12 bytes.
  const stride = Math.ceil((width * bitsPerPixel) / 32) * 4;
  const isOffsetValid = pixelOffset >= FILE_HEADER_SIZE + headerSize;
  // Checks the last row too, so the row readers can go without bounds checks of their own.
  if (!isOffsetValid || pixelOffset + stride * height > bytes.length) {
    throw new BmpDecodeError('BMP pixel data is truncated');
  }

  const data = new Uint8ClampedArray(width * height * 4);
  const pixels = new Uint32Array(data.buffer); // each holds its bytes in the order of the output
  for (let row = 0; row < height; row += 1) {
    // With the bottom row stored first and a height of 2, row 0 is read from stored row 1.
    const start = pixelOffset + stride * (topDown ? row : height - 1 - row);
    // A subarray shares its memory, so the row readers write straight into `data`.
    const output = pixels.subarray(row * width, (row + 1) * width);
    if (palette) readIndexedRow(bytes, start, bitsPerPixel, palette, output);
    else readColorRow(view, start, bitsPerPixel, masks!, output);
  }
  // Without an alpha mask each pixel already has 255, and indexed images take their alpha from the
  // palette.
  if (masks?.alpha.mask) fillUnusedAlpha(data);
  return { data, width, height };
}

function readHeader(view: DataView): BmpHeader {
  // 18 bytes reach to the end of the header size, the last field read before the kinds part. The
  // signature is read big-endian, so "BM" is 0x424d.
  if (view.byteLength < 18 || view.getUint16(0) !== 0x424d) {
    throw new BmpDecodeError('Not a BMP file');
  }
  const pixelOffset = view.getUint32(10, true);
  const headerSize = view.getUint32(14, true);
  // This header has 16-bit sizes without a sign, so its rows can't run downwards, and it has no
  // fields for compression or colour count. It ends at byte 14 + 12 = 26.
  if (headerSize === CORE_HEADER_SIZE) {
    if (view.byteLength < 26) throw new BmpDecodeError('BMP header is truncated');
    return {
      width: view.getUint16(18, true),
      height: view.getUint16(20, true),
      topDown: false,
      bitsPerPixel: view.getUint16(24, true),
      compression: 0,
      headerSize,
      colorsUsed: 0,
      pixelOffset,
    };
  }
  const isLongEnough = view.byteLength >= FILE_HEADER_SIZE + INFORMATION_HEADER_SIZE;
  // Sizes below 40, other than 12, are refused. Longer headers pass, as they begin with the same
  // 40 bytes.
  if (headerSize < INFORMATION_HEADER_SIZE || !isLongEnough) {
    throw new BmpDecodeError('BMP header is truncated or of an unknown kind');
  }
  // The sign is the direction of the rows: -2 means two rows, the top one first.
  const height = view.getInt32(22, true);
  return {
    width: view.getInt32(18, true),
    height: Math.abs(height),
    topDown: height < 0,
    bitsPerPixel: view.getUint16(28, true),
    compression: view.getUint32(30, true),
    headerSize,
    colorsUsed: view.getUint32(46, true),
    pixelOffset,
  };
}

/**
 * Known compressions, listed so that the message can name them. Others are refused by number.
 */
const refusedCompressions: Readonly<Record<number, string>> = {
  1: 'RLE8',
  2: 'RLE4',
  4: 'JPEG',
  5: 'PNG',
};
/** Compressions that tell which bits of a pixel belong to which colour. */
const maskCompressions = [3, 6];

/**
 * Compression is checked first, so a compressed file is refused for that and not for its bit
 * depth.
 */
function validate(
  { width, height, bitsPerPixel, compression }: BmpHeader,
  maxPixels: number,
): void {
  const refused = refusedCompressions[compression];
  if (refused) throw new BmpDecodeError(`${refused}-compressed BMP is not supported`);
  const hasMasks = maskCompressions.includes(compression);
  if (compression !== 0 && !hasMasks) {
    throw new BmpDecodeError(`BMP compression ${compression} is not supported`);
  }
  if (![1, 4, 8, 16, 24, 32].includes(bitsPerPixel)) {
    throw new BmpDecodeError(`BMP with ${bitsPerPixel} bits per pixel is not supported`);
  }
  if (hasMasks && bitsPerPixel !== 16 && bitsPerPixel !== 32) {
    throw new BmpDecodeError(
      `BMP colour masks require 16 or 32 bits per pixel, not ${bitsPerPixel}`,
    );
  }
  // The height has lost its sign by now and can fail just by being 0, while a negative width is
  // still seen here.
  if (width <= 0 || height <= 0) throw new BmpDecodeError('BMP has no pixels');
  if (width * height > maxPixels) {
    throw new BmpDecodeError(`BMP of ${width}×${height} exceeds ${maxPixels} pixels`);
  }
}

/** Colours that the file doesn't have are black. */
function readPalette(
  view: DataView,
  { bitsPerPixel, headerSize, colorsUsed, pixelOffset }: BmpHeader,
): Uint32Array {
  const slots = 2 ** bitsPerPixel;
  // A larger number than the pixels can address is cut down: 300 colours at 4 bits are read as 16.
  const count = colorsUsed === 0 ? slots : Math.min(slots, colorsUsed);
  const start = FILE_HEADER_SIZE + headerSize;
  const entrySize = headerSize === CORE_HEADER_SIZE ? 3 : 4;
  const end = start + count * entrySize;
  // The colours must end before the pixels start, even when the file goes on for long enough.
  if (end > view.byteLength || end > pixelOffset) {
    throw new BmpDecodeError('BMP palette is truncated');
  }
  // Has a slot for every index that a pixel can hold, so a lookup can't miss. Slots past `count`
  // keep their zeros and get just the alpha.
  const colors = new Uint8Array(slots * 4);
  for (let slot = 0; slot < slots; slot += 1) {
    const entry = start + slot * entrySize;
    if (slot < count) {
      colors[slot * 4] = view.getUint8(entry + 2);
      colors[slot * 4 + 1] = view.getUint8(entry + 1);
      colors[slot * 4 + 2] = view.getUint8(entry);
    }
    colors[slot * 4 + 3] = 255;
  }
  // The same bytes seen as one number a colour. The output is written through such a view too, so
  // the byte order of the machine doesn't matter.
  return new Uint32Array(colors.buffer);
}

function readIndexedRow(
  bytes: Uint8Array,
  start: number,
  bitsPerPixel: number,
  palette: Uint32Array,
  output: Uint32Array,
): void {
  const pixelsPerByte = 8 / bitsPerPixel;
  for (let column = 0; column < output.length; column += 1) {
    const byte = bytes[start + Math.floor(column / pixelsPerByte)]!;
    // At 1 bit, column 1 is shifted by 8 - 1 × 2 = 6, so 0b01000000 gives index 1. At 4 bits,
    // column 1 is shifted by 0 and gives the lower half of the byte.
    const shift = 8 - bitsPerPixel * ((column % pixelsPerByte) + 1); // the first pixel in the highest bits
    output[column] = palette[(byte >>> shift) & (palette.length - 1)]!;
  }
}

/** The bits of one colour. Without any, the colour isn't stored. */
interface ChannelMask {
  readonly mask: number;
  readonly shift: number;
  /**
   * The largest value that the bits can hold, 31 for five of them. It is what becomes 255.
   */
  readonly max: number;
}

type Masks = Readonly<Record<'red' | 'green' | 'blue' | 'alpha', ChannelMask>>;

/**
 * Without masks in the file, 16 bits hold five for each colour and 32 bits a byte for each, with
 * alpha in the highest.
 */
function readMasks(view: DataView, { bitsPerPixel, compression, headerSize }: BmpHeader): Masks {
  if (compression === 0) {
    return bitsPerPixel === 16
      ? channelMasks(0x7c00, 0x03e0, 0x001f, 0)
      : channelMasks(0x00ff0000, 0x0000ff00, 0x000000ff, 0xff000000);
  }
  // A header of 56 bytes has room for four masks after its first 40; a shorter one has a fourth
  // mask with compression 6 alone.
  const hasAlpha = compression === 6 || headerSize >= 56;
  // Masks start at byte 54, whether they follow a 40-byte header or belong to a longer one. Three
  // end at 66, four at 70.
  if (view.byteLength < (hasAlpha ? 70 : 66)) {
    throw new BmpDecodeError('BMP colour masks are truncated');
  }
  const maskAt = (offset: number) => view.getUint32(offset, true);
  return channelMasks(maskAt(54), maskAt(58), maskAt(62), hasAlpha ? maskAt(66) : 0);
}

function channelMasks(red: number, green: number, blue: number, alpha: number): Masks {
  return {
    red: channelMask(red),
    green: channelMask(green),
    blue: channelMask(blue),
    alpha: channelMask(alpha),
  };
}

function channelMask(mask: number): ChannelMask {
  // `mask & -mask` leaves the lowest bit set. For 0x7c00 that is 0x0400 with 21 leading zeros, so
  // the shift is 10 and the maximum 31. An empty mask would give -1, hence the 0.
  const shift = mask === 0 ? 0 : 31 - Math.clz32(mask & -mask);
  return { mask, shift, max: mask >>> shift };
}

function readColorRow(
  view: DataView,
  start: number,
  bitsPerPixel: number,
  { red, green, blue, alpha }: Masks,
  output: Uint32Array,
): void {
  // The same memory as `output`, byte by byte. The offset is needed because `output` is one row
  // within the whole image.
  const rgba = new Uint8Array(output.buffer, output.byteOffset, output.byteLength);
  for (let column = 0; column < output.length; column += 1) {
    const pixel = pixelAt(view, start, bitsPerPixel, column);
    rgba[column * 4] = channelOf(pixel, red, 0);
    rgba[column * 4 + 1] = channelOf(pixel, green, 0);
    rgba[column * 4 + 2] = channelOf(pixel, blue, 0);
    rgba[column * 4 + 3] = channelOf(pixel, alpha, 255);
  }
}

function pixelAt(view: DataView, start: number, bitsPerPixel: number, column: number): number {
  if (bitsPerPixel === 32) return view.getUint32(start + column * 4, true);
  if (bitsPerPixel === 16) return view.getUint16(start + column * 2, true);
  // Read as two bytes and one, since four at once could run past the end of the file at the last
  // pixel.
  const offset = start + column * 3;
  return view.getUint16(offset, true) | (view.getUint8(offset + 2) << 16);
}

function channelOf(pixel: number, { mask, shift, max }: ChannelMask, missing: number): number {
  if (mask === 0) return missing;
  // Scales to 0–255: 16 of 31 becomes 131.6, rounded to 132. The unsigned shift matters for masks
  // with the highest bit, where `&` gives a negative number.
  return Math.round((((pixel & mask) >>> shift) * 255) / max);
}

/** Many programs leave the fourth byte at 0 and mean an opaque image. */
function fillUnusedAlpha(data: Uint8ClampedArray): void {
  // A single alpha other than 0 shows that the channel is in use, and then every value stays,
  // zeros included.
  for (let pixel = 3; pixel < data.length; pixel += 4) if (data[pixel] !== 0) return;
  for (let pixel = 3; pixel < data.length; pixel += 4) data[pixel] = 255;
}
