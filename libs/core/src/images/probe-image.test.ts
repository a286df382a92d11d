/*
 * Builds image files byte by byte and checks what probeImage tells of them. The builders nest:
 * file joins pieces, big and little write numbers, and segment, chunk and box put a length before
 * their content. Images are 30 by 20, so swapped sides would show; 300 by 200 is the preview in
 * the iso files. Files that have an answer are also tried at each shorter length.
 */
import { expect, test } from 'vitest';
import { probeImage, type ImageProbe } from './index.ts';

type Piece = string | readonly number[] | Uint8Array;

/** Joins texts, bytes and fields of a file. */
function file(...pieces: readonly Piece[]): Uint8Array {
  return new Uint8Array(
    pieces.flatMap((piece) =>
      typeof piece === 'string' ? Array.from(piece, (char) => char.charCodeAt(0)) : [...piece],
    ),
  );
}
/**
 * The bytes of a number, highest first: big(0x8003, 2) is [0x80, 3]. Rounding down gives negative
 * numbers their two's complement, which bmp needs for a height of -20: its lowest byte is 236, the
 * others 255.
 */
const big = (value: number, bytes: number) =>
  Array.from({ length: bytes }, (_, index) => Math.floor(value / 256 ** (bytes - 1 - index)) & 255);
const little = (value: number, bytes: number) => big(value, bytes).toReversed();
const zeros = (count: number): number[] => Array.from({ length: count }, () => 0);

const segment = (marker: number, ...pieces: Piece[]) => {
  const content = file(...pieces);
  // The length of a JPEG segment counts its own two bytes but not the marker, hence the 2.
  return file([0xff, marker], big(content.length + 2, 2), content);
};
/**
 * A frame header has the height before the width, then three bytes for each component.
 */
const frame = (components: number) =>
  segment(0xc2, [8], big(20, 2), big(30, 2), [components], zeros(components * 3));
const scan = segment(0xda, zeros(6));

const chunk = (type: string, ...pieces: Piece[]) => {
  const content = file(...pieces);
  // Here the length counts the content alone. The four zeros stand in the place of the checksum.
  return file(big(content.length, 4), type, content, zeros(4));
};
/**
 * The last acTL comes after IDAT, where it no longer makes a PNG animated. Only one passed in
 * chunks, ahead of IDAT, does.
 */
const png = (colorType: number, ...chunks: Piece[]) =>
  file(
    '\x89PNG\r\n\x1a\n',
    chunk('IHDR', big(30, 4), big(20, 4), [8, colorType, 0, 0, 0]),
    ...chunks,
    chunk('IDAT'),
    chunk('acTL'),
  );

const webp = (type: string, ...pieces: Piece[]) =>
  file('RIFF', zeros(4), 'WEBP', type, zeros(4), ...pieces);
/**
 * A lossless WebP packs width - 1 and height - 1 into 14 bits each, so 29 and 19 mean 30 by 20.
 * Bit 28 tells of transparency.
 */
const lossless = (hasAlpha: boolean) => little(29 + 19 * 2 ** 14 + (hasAlpha ? 2 ** 28 : 0), 4);

/**
 * The flag 0x80 announces a colour table of two entries, which are the six zeros.
 */
const gif = (...blocks: Piece[]) =>
  file('GIF89a', little(30, 2), little(20, 2), [0x80, 0, 0], zeros(6), ...blocks, [0x3b]);
/**
 * Nine bytes of place, size and flags follow the marker, then the code size 2, a data block of one
 * byte and the 0 that ends the blocks.
 */
const gifFrame = [0x2c, ...zeros(8), 0, 2, 1, 0, 0];
const transparency = [0x21, 0xf9, 4, 1, 0, 0, 0, 0];

const bmp = (height: number, bits: number) =>
  file(
    'BM',
    zeros(12),
    little(40, 4),
    little(30, 4),
    little(height, 4),
    [1, 0],
    little(bits, 2),
    zeros(24),
  );

/**
 * A value shorter than four bytes stands at the front of its field. A width or height of type 3
 * must be read as two bytes: 20 read as four would be 1310720.
 */
const tiffEntry = (tag: number, type: number, value: readonly number[]) =>
  file(big(tag, 2), big(type, 2), big(1, 4), value, zeros(4 - value.length));

/**
 * Unlike in a PNG chunk, the size counts the eight bytes of the header too.
 */
const box = (type: string, ...pieces: Piece[]) => {
  const content = file(...pieces);
  return file(big(content.length + 8, 4), type, content);
};
const ispe = (width: number, height: number) =>
  box('ispe', zeros(4), big(width, 4), big(height, 4));
const pixi = (channels: number) => box('pixi', zeros(4), [channels], zeros(channels));
/** Item 1 is a preview, item 2 the image. */
const iso = (brands: string, { ipma }: { ipma?: Piece } = {}) =>
  file(
    box('ftyp', brands.slice(0, 4), zeros(4), brands.slice(4)),
    box(
      'meta',
      zeros(4),
      box('pitm', zeros(4), big(2, 2)),
      box('iprp', box('ipco', ispe(300, 200), pixi(4), ispe(30, 20), pixi(3)), ipma ?? []),
    ),
  );
/**
 * Item 2 has the properties 0x83 and 4. Without the top bit these are 3 and 4, counted from 1 in
 * ipco: the size 30 by 20 and three channels. Item 1 comes first, so its entry has to be stepped
 * over.
 */
const narrowIpma = box('ipma', zeros(4), big(2, 4), big(1, 2), [1, 0x81], big(2, 2), [2, 0x83, 4]);
/**
 * The lowest flag makes property numbers two bytes wide: 0x8003 is property 3, the size 30 by 20.
 * No pixi is associated, so the components fall back to 3.
 */
const wideIpma = box('ipma', [0, 0, 0, 1], big(1, 4), big(2, 2), [1], big(0x8003, 2));

type Expected = readonly [format: string, width: number, height: number, components: number];

// Without an ipma, the largest ispe and the first pixi count, so those files give 300 by 200 and
// 4. The major brand alone makes a burst: "msf1" does, while "heic" followed by "mif1" doesn't.
test.for<[title: string, bytes: Uint8Array, expected: Expected, animated?: 'animated']>([
  [
    'a JPEG behind its EXIF data',
    file([0xff, 0xd8, 0xff], segment(0xe1, zeros(9)), frame(3)),
    ['jpeg', 30, 20, 3],
  ],
  ['a JPEG in print colours', file([0xff, 0xd8], frame(4)), ['jpeg', 30, 20, 4]],
  ['a PNG', png(6), ['png', 30, 20, 4]],
  ['a PNG with one transparent colour', png(2, chunk('tRNS')), ['png', 30, 20, 4]],
  ['a grey PNG with transparency', png(0, chunk('tRNS')), ['png', 30, 20, 2]],
  ['a film as PNG', png(3, chunk('acTL')), ['png', 30, 20, 3], 'animated'],
  [
    'a lossy WebP',
    webp('VP8 ', zeros(3), [0x9d, 1, 0x2a], little(30 + 2 ** 14, 2), little(20, 2)),
    ['webp', 30, 20, 3],
  ],
  ['a lossless WebP', webp('VP8L', [0x2f], lossless(true)), ['webp', 30, 20, 4]],
  [
    'a film as WebP',
    webp('VP8X', [0x12], zeros(3), little(29, 3), little(19, 3)),
    ['webp', 30, 20, 4],
    'animated',
  ],
  ['a GIF', gif(transparency, gifFrame), ['gif', 30, 20, 4]],
  ['a film as GIF', gif(gifFrame, gifFrame, gifFrame), ['gif', 30, 20, 3], 'animated'],
  ['a BMP from the bottom up', bmp(20, 32), ['bmp', 30, 20, 4]],
  ['a BMP from the top down', bmp(-20, 24), ['bmp', 30, 20, 3]],
  [
    'a TIFF with its size in fields of two widths',
    file(
      'MM',
      big(42, 2),
      big(8, 4),
      big(2, 2),
      tiffEntry(256, 4, big(30, 4)),
      tiffEntry(257, 3, big(20, 2)),
    ),
    ['tiff', 30, 20, 1],
  ],
  ['a HEIC with a larger preview', iso('heicmif1', { ipma: narrowIpma }), ['heic', 30, 20, 3]],
  ['an AVIF with wide property numbers', iso('mif1avif', { ipma: wideIpma }), ['avif', 30, 20, 3]],
  ['a HEIC without associations', iso('mif1heic'), ['heic', 300, 200, 4]],
  ['a burst', iso('msf1hevc'), ['heic', 300, 200, 4], 'animated'],
])('%s', ([, bytes, [format, width, height, components], animated]) => {
  const probe: ImageProbe = {
    format: format as ImageProbe['format'],
    width,
    height,
    components,
    animated: animated !== undefined,
  };
  expect(probeImage(bytes)).toEqual(probe);
  // Wherever a file is cut off, the answer is nothing or the header that was still there.
  for (let length = 0; length < bytes.length; length += 1) {
    // A subarray shares the whole file's buffer, so reads must be held to the length of the view.
    // No answer takes the expected width and passes.
    const { width: found = width } = probeImage(bytes.subarray(0, length)) ?? {};
    expect([width, 300]).toContain(found);
  }
});

// Most of these begin like an image and fail on a later field. The film has the same meta box as
// the images above, but none of its brands names an image format.
test.for<[title: string, bytes: Uint8Array]>([
  ['a JPEG whose scan begins before any frame', file([0xff, 0xd8], scan, frame(3))],
  ['a JPEG with a segment that has no length', file([0xff, 0xd8, 0xff, 0xe0, 0, 0], frame(3))],
  ['a PNG without width', file('\x89PNG\r\n\x1a\n', chunk('IHDR', zeros(13)))],
  ['a BMP header with a depth that none has', bmp(20, 7)],
  ['text that begins with BM', file('BMW drives')],
  ['a film of another kind', iso('isommp41')],
  ['nothing', file()],
])('%s is no image', ([, bytes]) => {
  expect(probeImage(bytes)).toBeUndefined();
});
