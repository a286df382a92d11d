/*
 * Checks how images are scaled and squeezed before they are written, without real codecs.
 * `recordCalls` supplies encoders that note each request and return bytes of a predictable length,
 * so the tests can compare the exact order of attempts. The last test calls `boxReduce` directly.
 */
import { expect, test } from 'vitest';
import { encodeRasterImage, type RasterEncoders } from './encode-image.ts';
import { boxReduce } from './scaling.ts';
import type { RasterImage } from './raster-image.ts';

const blank = (width: number, height: number): RasterImage => ({
  data: new Uint8ClampedArray(width * height * 4),
  width,
  height,
});

/** Codecs that only tell what they are asked. An image takes a byte for each pixel of its width and quality. */
function recordCalls() {
  const calls: string[] = [];
  const encode = async ({ width }: RasterImage, quality: number) => {
    calls.push(`${width} at ${quality}`);
    // The length is what the byte limits are held against: 1000 wide at 70 gives 70,000 bytes,
    // which just meets the first limit below.
    return new Uint8Array(width * quality);
  };
  const encoders: RasterEncoders = {
    encodeJpeg: encode,
    encodeWebp: encode,
    encodePng: (image) => encode(image, 100),
    async resize({ width, height }, newWidth, newHeight) {
      calls.push(`${width}×${height} to ${newWidth}×${newHeight}`);
      return blank(newWidth, newHeight);
    },
  };
  return { calls, encoders };
}

// The recorded resize starts from an image already reduced by a whole factor, a step that the
// codecs don't see: 3000×2000 is halved, then brought to 1000×667.
test.for<[size: readonly [number, number], maxEdge: number, calls: readonly string[]]>([
  [[3000, 2000], 1000, ['1500×1000 to 1000×667', '1000 at 90']],
  [[2000, 1000], 900, ['1000×500 to 900×450', '900 at 90']],
  [[3000, 2000], 4000, ['3000 at 90']],
  [[1000, 10], 100, ['100×1 to 100×1', '100 at 90']],
])('%s pixels are fitted to %d', async ([[width, height], maxEdge, expected]) => {
  const { calls, encoders } = recordCalls();
  await encodeRasterImage(encoders, blank(width, height), { to: 'webp', options: { maxEdge } });
  expect(calls).toEqual(expected);
});

// At 30 the image still takes 30,000 bytes, so it is scaled to 800 and encoded at 30 again, which
// gives 24,000.
test.for<[size: number, maxBytes: number, calls: readonly string[], width: number]>([
  [1000, 70_000, ['1000 at 90', '1000 at 80', '1000 at 70'], 1000],
  [
    1000,
    25_000,
    [
      '1000 at 90',
      '1000 at 80',
      '1000 at 70',
      '1000 at 60',
      '1000 at 50',
      '1000 at 40',
      '1000 at 30',
      '1000×1 to 800×1',
      '800 at 30',
    ],
    800,
  ],
])('%d pixels are squeezed into %d bytes', async ([size, maxBytes, expected, width]) => {
  const { calls, encoders } = recordCalls();
  const encoded = await encodeRasterImage(encoders, blank(size, 1), {
    to: 'jpeg',
    options: { maxBytes },
  });
  expect(calls).toEqual(expected);
  expect(encoded).toMatchObject({ width, mimeType: 'image/jpeg' });
  const impossible = encodeRasterImage(encoders, blank(size, 1), {
    to: 'jpeg',
    options: { maxBytes: 9 },
  });
  await expect(impossible).rejects.toThrow('JPEG of 24000 bytes exceeds the 9-byte limit');
});

test('what is transparent gives no colour to its neighbours', () => {
  const red = [200, 0, 0, 255];
  const hiddenGreen = [0, 255, 0, 0];
  const data = new Uint8ClampedArray([...red, ...hiddenGreen, ...red, ...hiddenGreen]);
  // Alpha is the mean of 255, 0, 255 and 0, rounded to 128. A plain mean of the colours would have
  // given a red of 100 and some green.
  expect([...boxReduce({ data, width: 2, height: 2 }, 2).data]).toEqual([200, 0, 0, 128]);
});
