/*
 * Tests the SVG conversion from the plugin's entry down to the pixels. Most cases go through draw,
 * which sends a small drawing to the transcoders, decodes the picture with sharp and counts the
 * pixels of one colour along a row, so they check what can be seen and not the markup. The
 * layout's numbers and the refusals are compared directly.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DrawingImageOptions } from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { image } from '../index.ts';
import { filesOf, startTranscoders } from '../testing/index.ts';
import { createLayout } from './layout.ts';

/**
 * Started once and shared by the tests of this file.
 */
const transcode = await startTranscoders(image());

const svgFile = (content: string) => {
  // The origin is the middle of the drawing, so the middle row of a picture cuts through y = 0.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="-50 -50 100 100">${content}</svg>`;
  return createExportFile('svg', 'drawing.svg', new TextEncoder().encode(svg));
};

async function draw(content: string, options: DrawingImageOptions = {}, to = 'png') {
  // A test's own options are spread after these and win over them.
  const size = { width: 300, height: 300, margin: 0 };
  const request = { from: 'svg', to, files: [svgFile(content)], options: { ...size, ...options } };
  const [file] = filesOf(await transcode(request));
  // Without alpha a pixel takes three bytes, which the index in countIn relies on.
  const { data, info } = await sharp(file!.bytes)
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  return {
    file: file!,
    size: [info.width, info.height],
    /** How many pixels of the row are of the colour, or nearly. */
    countIn(row: number, [red, green, blue]: readonly [number, number, number]): number {
      const distanceAt = (x: number) => {
        // In a picture 300 wide, column 5 of row 2 starts at (2 * 300 + 5) * 3 = 1815.
        const at = (row * info.width + x) * 3;
        return (
          Math.abs(data[at]! - red) +
          Math.abs(data[at + 1]! - green) +
          Math.abs(data[at + 2]! - blue)
        );
      };
      // The differences of the three channels are summed. A limit of 60 forgives the small errors
      // of lossy WebP, but leaves out a half-covered edge pixel, which is some 380 away from
      // black.
      return Array.from({ length: info.width }, (_, x) => distanceAt(x)).filter(
        (distance) => distance < 60,
      ).length;
    },
  };
}

const white = [255, 255, 255] as const;
const red = [255, 0, 0] as const;
const black = [0, 0, 0] as const;

test.for(['png', 'webp'])('a drawing stands in the middle of its picture (%s)', async (to) => {
  const square = '<rect x="-25" y="-25" width="50" height="50" fill="red"/>';
  const { file, size, countIn } = await draw(square, { width: 400 }, to);
  expect(file).toMatchObject({ name: `render.${to}`, mimeType: `image/${to}` });
  expect(size).toEqual([400, 300]);
  // A precision of -1 allows a difference of less than 5 pixels.
  expect(countIn(150, red)).toBeCloseTo(141, -1); // half of what the inset leaves
  expect(countIn(20, white)).toBe(400);
});

test.for<[title: string, transform: string, attributes: string, width: number]>([
  ['grow with their drawing', 'scale(1)', '', 11],
  ['stay as wide as they are', 'scale(1)', 'vector-effect="non-scaling-stroke"', 4],
  ['stay so in a larger group', 'matrix(5 0 0 5 0 0)', 'vector-effect="non-scaling-stroke"', 4],
  [
    'stay so by their style',
    'scale(2)',
    'style="stroke: black; vector-effect: non-scaling-stroke"',
    4,
  ],
])('lines %s', async ([, transform, attributes, width]) => {
  // The line runs from top to bottom through the middle, so row 150 crosses it and the count is
  // its width. At about 2.8 pixels to the unit, an ordinary stroke of 4 becomes 11 pixels wide,
  // while a non-scaling one stays at 4 even in the group enlarged five times.
  const line = `<g stroke="black" stroke-width="4" transform="${transform}"><path d="M0 -50V50" ${attributes}/></g>`;
  const { countIn } = await draw(line);
  expect(Math.abs(countIn(150, black) - width)).toBeLessThan(2);
});

test('a drawing gets no files of the computer into its picture', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'drawing-'));
  // Registered before anything is written, so the folder goes away even if the test fails.
  onTestFinished(() => rm(folder, { recursive: true }));
  const path = join(folder, 'secret.png');
  const secret = sharp({ create: { width: 9, height: 9, channels: 3, background: '#ff0000' } });
  const bytes = await secret.png().toBuffer();
  await writeFile(path, bytes);
  const linked = (href: string) =>
    `<image x="-50" y="-50" width="100" height="100" href="${href}"/>`;
  const within = `data:image/png;base64,${bytes.toString('base64')}`;
  // The embedded image has to show up first. Otherwise the white rows below would prove nothing,
  // as a broken image element would give them too.
  expect((await draw(linked(within))).countIn(150, red)).toBeGreaterThan(200);
  // The file exists and is a valid picture, so a row that is white across its 300 pixels means it
  // wasn't loaded, neither by its path nor by its URL.
  for (const href of [path, `file://${path}`]) {
    expect((await draw(linked(href))).countIn(150, white)).toBe(300);
  }
});

test('a label, a scale and axes stand in the corners', async () => {
  const side = { width: 1000, height: 1000 };
  // The drawing is empty, so the pixels counted belong to the annotations. The label holds
  // characters that would break the markup if they weren't escaped.
  const { countIn } = await draw('', { ...side, label: '<H> & HH', axes: true, scaleBar: true });
  expect(countIn(60, black)).toBeGreaterThan(10); // letters
  expect(countIn(922, black)).toBeGreaterThan(100); // the bar
  expect(countIn(920, red)).toBeGreaterThan(80); // the axis
});

test('the place of a drawing follows from the size of its picture', () => {
  const size = { width: 1000, height: 1000, margin: 0 };
  // The height decides here: 1000 - 104 - 230 = 666, less than the 940 left between the insets.
  // Centring then gives (1000 - 666) / 2 = 167 for contentX.
  expect(createLayout({ ...size, label: 'Top', axes: true, scaleBar: true }, 1)).toMatchObject({
    inset: 30,
    guard: 20,
    fontSize: 25,
    chipHeight: 54,
    axesSide: 180,
    scaleWidth: 420,
    contentWidth: 666, // from 104 below the top to 230 above the bottom
    contentX: 167,
    contentY: 104,
  });
});

// A margin of 0.5 takes half of the shorter side from both ends, which leaves nothing.
test.for<
  [title: string, message: string, files: number, content: string, options?: DrawingImageOptions]
>([
  [
    'a margin that leaves no room',
    'SVG margin and annotations leave no room for the drawing',
    1,
    '',
    { margin: 0.5 },
  ],
  [
    'a label that is too long',
    'SVG label does not fit the top-left overlay slot',
    1,
    '',
    { label: 'A'.repeat(200) },
  ],
  ['a drawing that is cut off', 'SVG data parsing failed', 1, '<path d="M0'],
  [
    'a filter without end',
    'The drawing asks for more than can be drawn',
    1,
    '<filter id="f" width="1e9" height="1e9"><feGaussianBlur stdDeviation="1e9"/></filter><path filter="url(#f)" d="M0 0H9V9Z"/>',
  ],
  ['two drawings', 'SVG transcoding expected exactly one source artifact, received 2', 2, ''],
])('%s is refused', async ([, message, count, content, options = {}]) => {
  const files = Array.from({ length: count }, () => svgFile(content));
  // The promise resolves in these cases too, and the refusal is found among the issues of the
  // result.
  expect(await transcode({ from: 'svg', to: 'png', files, options })).toMatchObject({
    issues: [
      { message: expect.stringContaining(message), details: { type: 'render', code: 'parse' } },
    ],
  });
});
