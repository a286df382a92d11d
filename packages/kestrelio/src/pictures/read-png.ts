import { createRequire } from 'node:module';
import type { DecodedPng } from 'fast-png';
import type { ByteImage } from './png.ts';

/** The pixels of a PNG file of any kind. How transparent they are doesn't count. */
export function _readPng(file: Uint8Array): ByteImage {
  const png = decode(file);
  const { width, height, depth, palette } = png;
  const channels = palette ? 1 : png.channels;
  const samples = depth < 8 ? unpacked(png) : png.data;
  const most = 2 ** depth - 1;
  const pixels = new Uint8Array(3 * width * height);
  for (let pixel = 0; pixel < width * height; pixel += 1) {
    const from = pixel * channels;
    for (let color = 0; color < 3; color += 1) {
      const value = samples[from + (channels < 3 ? 0 : color)]!;
      const level = palette ? palette[value]?.[color] : Math.round((value / most) * 255);
      pixels[3 * pixel + color] = level ?? 0;
    }
  }
  return { pixels, width, height };
}

let library: typeof import('fast-png') | undefined;

function decode(file: Uint8Array): DecodedPng {
  // Few models read pictures, so it is loaded for those that do.
  library ??= createRequire(import.meta.url)('fast-png') as typeof import('fast-png');
  if (!library.hasPngSignature(file)) throw new Error('this is no PNG file');
  try {
    return library.decode(file, { checkCrc: true });
  } catch (error) {
    throw new Error('this PNG file is damaged', { cause: error });
  }
}

/** Pixels of 1, 2 or 4 bits lie side by side in a byte, and each row begins with a new one. */
function unpacked({ data, width, height, depth }: DecodedPng): Uint8Array {
  const perByte = 8 / depth;
  const bytesPerRow = Math.ceil(width / perByte);
  return Uint8Array.from({ length: width * height }, (_, pixel) => {
    const column = pixel % width;
    const byte = data[Math.floor(pixel / width) * bytesPerRow + Math.floor(column / perByte)]!;
    return (byte >> (8 - depth * ((column % perByte) + 1))) & (2 ** depth - 1);
  });
}
