/*
 * Runs diffImages on tiny handmade images and on one rendered box, and checks counts, boxes,
 * colours and error messages. The small cases start from one white image, which changedAt copies
 * before it lowers a number, so the cases can't disturb each other. The rendered picture also goes
 * through a file in a temporary folder, which is removed when its test ends, whether it passes or
 * not.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Box, type ImageLike, Picture, diffImages, render } from '../index.ts';
import { _png } from './png.ts';

const white = { width: 8, height: 9, data: new Uint8Array(216).fill(255) };
const changedAt = (x: number, y: number, by: number): ImageLike => {
  const data = white.data.slice();
  // Only green is lowered, so a change in a single channel has to be enough. For (5, 7) the index
  // is 3 * 61 + 1 = 184.
  data[3 * (y * 8 + x) + 1]! -= by;
  return { ...white, data };
};

// One pixel of 72 gives 0.01389. A difference equal to the tolerance doesn't count: 2.9 is cut to
// 2, and 2 isn't above 2. With −1 even equal pixels differ, since 0 is above −1.
test.each<[string, ImageLike, number, string]>([
  ['nothing', white, 0, 'changed=0, fraction=0, bbox=null'],
  ['one pixel', changedAt(5, 7, 1), 0, 'changed=1, fraction=0.01389, bbox=[5, 7, 5, 7]'],
  [
    'more than tolerated',
    changedAt(5, 7, 11),
    10,
    'changed=1, fraction=0.01389, bbox=[5, 7, 5, 7]',
  ],
  ['what is tolerated', changedAt(5, 7, 2), 2.9, 'changed=0, fraction=0, bbox=null'],
  ['anything', white, -1, 'changed=72, fraction=1, bbox=[0, 0, 7, 8]'],
])('tells that %s changed', (_, after, tolerance, told) => {
  expect(String(diffImages(white, after, tolerance))).toBe(`ImageDiff(${told})`);
});

test('changed pixels are red, and the others a pale grey', () => {
  const [before, after] = [
    [255, 255, 255, 0, 0, 0, 9, 9, 9],
    [255, 255, 255, 0, 0, 0, 8, 9, 9],
  ].map((bytes) => ({ width: 3, height: 1, data: Uint8Array.from(bytes) }));
  // The last pixel differs by 1 in red alone. Black fades to 191, from 255 − 255 / 4 = 191.25.
  expect([...diffImages(before!, after!).picture.pixels]).toEqual([
    255, 255, 255, 191, 191, 191, 220, 30, 30,
  ]);
});

test('pictures, files, bytes and numbers can be compared', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrelio-pictures-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'part.png');
  const picture = render(Box(1, 2, 3), { width: 40, height: 30 });
  picture.save(path);
  const bytes = readFileSync(path);
  expect(new Picture(bytes).pixels).toEqual(picture.pixels);
  // The fourth number varies from pixel to pixel, so the comparison below fails if transparency
  // counts.
  const rgba = Array.from({ length: 1200 }, (_, at) => [
    ...picture.pixels.subarray(3 * at, 3 * at + 3),
    at % 256,
  ]);
  // The buffer behind a Buffer can be larger than the file, so the slice takes just the bytes of
  // the PNG.
  const images = [
    path,
    bytes,
    bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.length),
    { width: 40, height: 30, data: Uint8ClampedArray.from(rgba.flat()) },
    { width: 40, height: 30, data: Array.from(picture.pixels, (byte) => byte / 255) },
    { width: 40, height: 30, data: Float32Array.from(picture.pixels, (byte) => byte / 255) },
  ];
  for (const image of images) expect(diffImages(picture, image).changed).toBe(0);
});

test("refuses what can't be compared", () => {
  const small = { width: 1, height: 2, data: new Uint8Array(6) };
  expect(() => diffImages(white, small)).toThrow(
    'diffImages: the pictures differ in size (8 x 9 and 1 x 2)',
  );
  expect(() => diffImages({ ...small, data: [0, 0] }, small)).toThrow(
    'diffImages: 2 numbers for 1 x 2 pixels (3 or 4 per pixel)',
  );
  expect(() => diffImages(12 as never, small)).toThrow('({width, height, data}), got number');
  expect(() => diffImages(_png(new Uint8Array(3), 1, 1).subarray(0, 40), small)).toThrow('damaged');
  const empty = { width: 0, height: 0, data: [] };
  // No pixels at all means 0 / 0, which is passed on as NaN and not as an error.
  expect(diffImages(empty, empty).fraction).toBeNaN();
});
