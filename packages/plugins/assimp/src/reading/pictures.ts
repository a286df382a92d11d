import type { GlbSceneImage } from '@zorlen/gltf';

/** More would fill the memory, and no program for models writes them. */
const MAX_PIXELS = 64_000_000;

interface Pixels {
  readonly width: number;
  readonly height: number;
  /** Red, green, blue and alpha of each, row by row from the top. */
  readonly data: Uint8Array;
}

/**
 * A picture as a glTF takes it: PNG and JPEG as they are, BMP and TGA as PNG. Gives nothing for any other. TGA files are
 * known only by their name or media type.
 */
export async function toGltfPicture(
  kind: string,
  bytes: Uint8Array,
): Promise<GlbSceneImage | undefined> {
  const mimeType = imageTypeOf(bytes);
  if (mimeType) return { mimeType, data: bytes };
  const read = isBmp(bytes) ? readBmp : /tga$/i.test(kind) ? readTga : undefined;
  if (!read) return undefined;
  try {
    const pixels = await read(bytes);
    const { encode } = await import('fast-png');
    const data = encode({ ...pixels, data: withVisiblePixels(pixels.data), channels: 4 });
    return { mimeType: 'image/png', data };
  } catch {
    return undefined; // a damaged picture doesn't keep a model from being shown
  }
}

/** Tells an image's type by its first bytes: the names of files are often wrong. */
export function imageTypeOf(bytes: Uint8Array): string | undefined {
  if (bytes[0] === 0x89 && bytes[1] === 0x50) return 'image/png';
  if (bytes[0] === 0xff && bytes[1] === 0xd8) return 'image/jpeg';
  return undefined;
}

function isBmp(bytes: Uint8Array): boolean {
  return bytes[0] === 0x42 && bytes[1] === 0x4d; // "BM"
}

async function readBmp(bytes: Uint8Array): Promise<Pixels> {
  const { decode } = await import('bmp-ts');
  return decode(Buffer.from(bytes), { toRGBA: true, maxResolutionInMP: MAX_PIXELS / 1e6 });
}

async function readTga(bytes: Uint8Array): Promise<Pixels> {
  const header = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const [width, height] = [header.getUint16(12, true), header.getUint16(14, true)];
  if (width * height > MAX_PIXELS) throw new RangeError(`${width} by ${height} pixels`);
  const { TGALoader } = await import('three/addons/loaders/TGALoader.js');
  const { data } = new TGALoader().parse(Uint8Array.from(bytes).buffer);
  return { width, height, data: data as Uint8Array };
}

/** Many programs leave the alpha of all pixels at nothing and mean a picture without any. */
function withVisiblePixels(data: Uint8Array): Uint8Array {
  for (let at = 3; at < data.length; at += 4) if (data[at] !== 0) return data;
  return data.map((value, at) => (at % 4 === 3 ? 255 : value));
}
