/*
 * Converts small generated pictures through the plug-in's transcoders and reads the results back
 * with sharp or probeImage. Sources come from sharp, except for a bitmap that is written byte by
 * byte and a few spoilt or random inputs. Tests compare samples, sizes or messages, with
 * tolerances where a lossy codec or rounding may shift a value. They all use the same started
 * transcoders, so state left behind by one conversion would show in the next.
 */
import { probeImage } from '@zorlen/core/images';
import { createRandom } from '@zorlen/core/testing';
import sharp, { type Sharp } from 'sharp';
import { expect, test } from 'vitest';
import { image } from '../index.ts';
import { filesOf, startTranscoders } from '../testing/index.ts';

const transcode = await startTranscoders(image());

type Rgba = readonly [red: number, green: number, blue: number, alpha: number];
// These are colours that print has as well.
const red: Rgba = [200, 40, 40, 255];
const blue: Rgba = [40, 80, 160, 255];
/**
 * Black with no alpha: once laid onto a colour, nothing of the black may remain.
 */
const clear: Rgba = [0, 0, 0, 0];

/** 20 pixels wide and 10 high; the left half has the first colour. */
function halves(left: Rgba, right: Rgba): Sharp {
  // The remainder is the column: index 25 is column 5 of the second row, so it gets the left
  // colour.
  const pixels = Array.from({ length: 200 }, (_, index) => (index % 20 < 10 ? left : right));
  return sharp(new Uint8Array(pixels.flat()), { raw: { width: 20, height: 10, channels: 4 } });
}
const picture = () => halves(red, blue);

/**
 * The header takes 54 bytes, and the pixels follow at once. The height of -10 means that rows run
 * from the top.
 */
function bitmap(): Uint8Array {
  const header = new DataView(new ArrayBuffer(54));
  header.setUint16(0, 0x424d);
  for (const [offset, value] of [
    [10, 54],
    [14, 40],
    [18, 20],
    [22, -10],
    [26, 1 + 32 * 2 ** 16],
  ]) {
    // Numbers are little-endian here, unlike the two letters at the start. The last entry fills
    // two fields of 16 bits in one write: 1 in the lower half, 32 in the upper.
    header.setInt32(offset!, value!, true);
  }
  // Samples are stored as blue, green, red and a spare byte, so 40, 40, 200 is the red of the left
  // half. The spare 0 must not be read as alpha, since an opaque result is expected.
  const pixels = Array.from({ length: 200 }, (_, index) =>
    index % 20 < 10 ? [40, 40, 200, 0] : [160, 80, 40, 0],
  );
  return new Uint8Array([...new Uint8Array(header.buffer), ...pixels.flat()]);
}

const bytesOf = (image: Sharp) => image.toBuffer();
/**
 * Neither the extension nor the MIME type names a real format, so the format has to come from the
 * request and the bytes. The default name also shows that the folder is dropped and the extension
 * replaced.
 */
const fileOf = (bytes: Uint8Array, name = 'photos/door.x') => [
  { name, bytes, mimeType: 'image/x' },
];

// Each source is a function, so a picture is made only when its own test runs. The phone photo is
// stored with its halves swapped; orientation 3 means half a turn, which puts red on the left
// again.
test.for<[title: string, from: string, source: () => Promise<Uint8Array> | Uint8Array]>([
  ['a JPEG', 'jpeg', () => bytesOf(picture().jpeg())],
  ['a JPEG in print colours', 'jpeg', () => bytesOf(picture().toColourspace('cmyk').jpeg())],
  ['a PNG', 'png', () => bytesOf(picture().png())],
  ['a PNG of 16 bits', 'png', () => bytesOf(picture().toColourspace('rgb16').png())],
  ['a WebP', 'webp', () => bytesOf(picture().webp())],
  ['an AVIF', 'avif', () => bytesOf(picture().avif())],
  ['a GIF', 'gif', () => bytesOf(picture().gif())],
  ['a TIFF', 'tiff', () => bytesOf(picture().tiff())],
  ['a TIFF in print colours', 'tiff', () => bytesOf(picture().toColourspace('cmyk').tiff())],
  ['a BMP', 'bmp', bitmap],
  [
    'a photo taken with the phone upside down',
    'jpeg',
    () => bytesOf(halves(blue, red).withMetadata({ orientation: 3 }).jpeg()),
  ],
])('%s is converted', async ([, from, source]) => {
  const [file] = filesOf(await transcode({ from, to: 'png', files: fileOf(await source()) }));
  expect(file).toMatchObject({ name: 'door.png', mimeType: 'image/png' });
  const { data, info } = await sharp(file!.bytes).raw().toBuffer({ resolveWithObject: true });
  expect(info).toMatchObject({ width: 20, height: 10, channels: 4 });
  // Both columns lie well away from the border at 10, where lossy compression mixes the two
  // colours. Only the first row is looked at.
  for (const [x, color] of [
    [2, red],
    [17, blue],
  ] as const) {
    const found = [...data.subarray(x * 4, x * 4 + 4)];
    // The worst of the four channels counts, alpha included, so a single wrong channel can't hide
    // in an average.
    const distance = Math.max(
      ...found.map((sample, channel) => Math.abs(sample - color[channel]!)),
    );
    expect(distance, String(found)).toBeLessThan(30);
  }
});

test('a picture is scaled down, laid onto a colour, and squeezed below a limit', async () => {
  // Noise compresses badly, so the byte limit really forces the encoders to give up quality.
  const noise = sharp({
    create: {
      width: 900,
      height: 600,
      channels: 3,
      background: 'grey',
      noise: { type: 'gaussian', mean: 128, sigma: 60 },
    },
  });
  // Half the size leaves 450 × 300 = 135000 pixels, or about 0.3 bytes for each. The full 450 ×
  // 300 is expected below, so quality alone has to meet the limit.
  const options = { maxEdge: 450, maxBytes: 40_000 };
  const files = fileOf(await bytesOf(noise.png()));
  for (const to of ['jpeg', 'webp']) {
    const [file] = filesOf(await transcode({ from: 'png', to, files, options }));
    expect(file!.bytes.length).toBeLessThanOrEqual(options.maxBytes);
    expect(probeImage(file!.bytes)).toMatchObject({ format: to, width: 450, height: 300 });
  }
  // PNG has no quality to give up, so the same limit ends in an error rather than a smaller
  // picture.
  expect(await transcode({ from: 'png', to: 'png', files, options })).toMatchObject({
    issues: [{ message: expect.stringMatching(/^PNG of \d+ bytes exceeds the 40000-byte limit$/) }],
  });

  const [onGreen] = filesOf(
    await transcode({
      from: 'png',
      to: 'jpeg',
      files: fileOf(await bytesOf(halves(clear, clear).png())),
      options: { background: '#00ff00' },
    }),
  );
  // Sharp finds the dominant colour in steps of 16 and gives the middle of a step: 0 becomes 8,
  // and 255 becomes 248. A precision of -1 allows a difference below 5.
  const { dominant } = await sharp(onGreen!.bytes).stats();
  expect(dominant).toMatchObject({ r: expect.closeTo(8, -1), g: expect.closeTo(248, -1) });
});

// Zero is the lowest quality allowed. The others aren't whole: 0.57 * 100 gives 56.99999999999999,
// so fractions must get through to the encoders.
test.for([0, 0.57 * 100, 85.5])('a picture is written in a quality of %d', async (quality) => {
  const files = fileOf(await bytesOf(picture().png()));
  for (const to of ['jpeg', 'webp']) {
    const [file] = filesOf(await transcode({ from: 'png', to, files, options: { quality } }));
    expect(probeImage(file!.bytes)).toMatchObject({ format: to });
  }
});

const claimsHugeSize = async () => {
  const bytes = await bytesOf(picture().png());
  // The width of a PNG is at byte 16, big-endian as DataView writes by default. The byte offset
  // matters because a Buffer may begin in the middle of a larger ArrayBuffer.
  new DataView(bytes.buffer, bytes.byteOffset).setUint32(16, 2 ** 30);
  return bytes;
};
const animated = async () => {
  const frames = [halves(red, blue), halves(blue, red)].map((frame) => bytesOf(frame.png()));
  return bytesOf(sharp(await Promise.all(frames), { join: { animated: true } }).webp());
};

// Messages need only be contained, so those that end in a colon leave the codec's own words open.
// Cutting off the last 20 bytes keeps the header, so the format is still recognised and the
// failure comes from decoding.
test.for<[title: string, source: () => Promise<Uint8Array>, from: string, message: string]>([
  [
    'a header that claims a huge size',
    claimsHugeSize,
    'png',
    'PNG of 1073741824×10 exceeds the 134217728-pixel limit',
  ],
  [
    'a wrong file extension',
    () => bytesOf(picture().png()),
    'jpeg',
    'The source was declared JPEG but its bytes are PNG',
  ],
  [
    'text',
    async () => new TextEncoder().encode('solid'),
    'gif',
    'The source is not a readable GIF image',
  ],
  [
    'an animated WebP',
    animated,
    'webp',
    'Animated WebP is not supported; export one frame as PNG or JPEG',
  ],
  [
    'a file that is cut off',
    async () => (await bytesOf(picture().tiff())).subarray(0, -20),
    'tiff',
    'TIFF decoding failed: ',
  ],
  [
    'a photo that is cut off',
    async () => (await bytesOf(picture().jpeg())).subarray(0, -20),
    'jpeg',
    'JPEG decoding failed: ',
  ],
])('%s is refused, and the next image converted', async ([, source, from, message]) => {
  expect(await transcode({ from, to: 'png', files: fileOf(await source()) })).toMatchObject({
    success: false,
    issues: [{ message: expect.stringContaining(message), code: 'RUNTIME' }],
  });
  // The same transcoders must still work after a failure.
  filesOf(
    await transcode({ from: 'png', to: 'png', files: fileOf(await bytesOf(picture().png())) }),
  );
});

test('one image is converted at a time', async () => {
  expect(await transcode({ from: 'png', to: 'jpeg', files: [] })).toMatchObject({
    issues: [{ message: 'Raster transcoding expected exactly one source image, received 0' }],
  });
});

test('each pixel of a reduced picture is the mean of those that it stands for', async () => {
  const random = createRandom(1);
  // 48 pixels shrink to 12, a whole factor of 4, so each result pixel stands for exactly one block
  // of 16.
  const [edge, factor] = [12, 4];
  // Alpha is 255 throughout, because the reduction weights colours by alpha and a plain mean would
  // no longer match.
  const pixels = Uint8Array.from({ length: (edge * factor) ** 2 * 4 }, (_, index) =>
    index % 4 === 3 ? 255 : random(256),
  );
  const raw = { width: edge * factor, height: edge * factor, channels: 4 } as const;
  const files = fileOf(await bytesOf(sharp(pixels, { raw }).png()), 'a.png');
  const [file] = filesOf(
    await transcode({ from: 'png', to: 'png', files, options: { maxEdge: edge } }),
  );
  // Gives four samples a pixel even if the PNG was written without alpha, as the indexes below
  // need.
  const reduced = await sharp(file!.bytes).ensureAlpha().raw().toBuffer();
  expect(reduced).toHaveLength(edge ** 2 * 4);
  // Index 50 is pixel 12, so x is 0, y is 1 and the channel is blue: the mean covers rows 4 to 7
  // and columns 0 to 3 of the source.
  const meanAt = (index: number) => {
    const [x, y, channel] = [Math.floor(index / 4) % edge, Math.floor(index / 4 / edge), index % 4];
    let sum = 0;
    for (let row = 0; row < factor; row += 1) {
      for (let column = 0; column < factor; column += 1) {
        sum += pixels[((y * factor + row) * edge * factor + x * factor + column) * 4 + channel]!;
      }
    }
    return sum / factor ** 2;
  };
  const differences = Array.from(reduced, (sample, index) => Math.abs(sample - meanAt(index)));
  // Leaves room for rounding to whole samples.
  expect(Math.max(...differences)).toBeLessThan(2);
});
