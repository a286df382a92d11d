/*
 * Runs a small HEIC photo through the decoder alone and through the whole plugin, and checks
 * pixels, file names, refusals and a second attempt after a failed load. The transcoders are
 * started once and shared by the tests that convert, while the tests of the decoder create their
 * own. The broken inputs are cut or patched from the same photo.
 */
import { readFile } from 'node:fs/promises';
import { filesOf, startTranscoders } from '@zorlen/image-plugin/testing';
import { compileWasmStreaming } from '@zorlen/runtime/kernel-services';
import { expect, test } from 'vitest';
import { createHeifDecoder } from './heif-decoder.ts';
import { heif } from './index.ts';

const transcode = await startTranscoders(heif());

/** 60 × 40 pixels: red on the left, blue on the right, transparent in the lower half. */
const photo = await readFile(new URL('./fixtures/halves.heic', import.meta.url));
const filesWith = (bytes: Uint8Array) => [{ name: 'halves.heic', mimeType: 'image/heic', bytes }];

test('a photo is converted with its colours and its transparency', async () => {
  const { data, width, height } = await createHeifDecoder().decode(photo);
  expect([width, height, data.length]).toEqual([60, 40, 60 * 40 * 4]);
  // Pixel (2, 1) begins at byte (1 × 60 + 2) × 4 = 248.
  const pixel = (x: number, y: number) => [...data.subarray((y * 60 + x) * 4).subarray(0, 4)];
  expect(pixel(2, 1)).toEqual([200, 40, 40, 255]);
  expect(pixel(57, 38)[3]).toBe(0);

  for (const [to, mimeType] of [
    ['jpeg', 'image/jpeg'],
    ['png', 'image/png'],
  ] as const) {
    const [file] = filesOf(await transcode({ from: 'heic', to, files: filesWith(photo) }));
    expect(file).toMatchObject({ name: to === 'png' ? 'halves.png' : 'halves.jpg', mimeType });
  }
});

/**
 * Bytes 8 to 11 hold the major brand of the container, so the content stays HEIC and just its
 * declaration changes.
 */
const asAvif = Uint8Array.from(photo, (byte, index) =>
  index >= 8 && index < 12 ? 'avif'.charCodeAt(index - 8) : byte,
);

test.for<[title: string, bytes: Uint8Array, message: string, options?: { maxPixels: number }]>([
  ['an AVIF', asAvif, 'The source was declared HEIC but its bytes are avif'],
  [
    'a photo with too many pixels',
    photo,
    'HEIC of 60×40 exceeds the 100-pixel limit',
    { maxPixels: 100 },
  ],
  ['a photo that is cut off', photo.subarray(0, -100), 'HEIC decoding failed: '],
])('%s is refused', async ([, bytes, message, options = {}]) => {
  const result = await transcode({ from: 'heic', to: 'jpeg', files: filesWith(bytes), options });
  expect(result).toMatchObject({ issues: [{ message: expect.stringContaining(message) }] });
});

test('a library that failed to load is loaded again', async () => {
  const failures = ['no memory'];
  const decoder = createHeifDecoder(async (url) => {
    // Takes the one failure out of the list, so the second call finds none and compiles.
    const [failure] = failures.splice(0, 1);
    if (failure !== undefined) throw new Error(failure);
    return compileWasmStreaming(url);
  });
  // Has to be over before the second attempt starts; a decoder that kept the rejected load would
  // fail both.
  await expect(decoder.decode(photo)).rejects.toThrow('no memory');
  await expect(decoder.decode(photo)).resolves.toMatchObject({ width: 60 });
});
