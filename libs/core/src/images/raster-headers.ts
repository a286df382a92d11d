/*
 * Reads size, samples and animation from raster headers without decoding pixels. The probes rely
 * on the caller having matched the signature, and read at fixed offsets or walk along the lengths
 * in the data. A read that yields undefined ends a walk or reaches imageHeader, which turns a
 * missing or zero size into no header.
 */
import type { ByteReader } from './byte-reader.ts';

export interface ImageHeader {
  /** In pixels. */
  readonly width: number;
  readonly height: number;
  /** Samples of each pixel: 3 for colours, 4 with transparency or for print colours. */
  readonly components?: number | undefined;
  /** Whether there is more than one frame. */
  readonly animated: boolean;
}

/** An image without pixels, or whose size can't be read, has no header. */
export function imageHeader(
  width: number | undefined,
  height: number | undefined,
  { components, animated = false }: { components?: number | undefined; animated?: boolean } = {},
): ImageHeader | undefined {
  // Zero is refused along with undefined, but a negative number would pass, so probeBmp checks the
  // sign itself.
  if (!width || !height) return undefined;
  return { width, height, ...(components !== undefined && { components }), animated };
}

/** Walks from marker to marker until one starts a frame. */
export function probeJpeg(reader: ByteReader): ImageHeader | undefined {
  let offset = 2;
  while (reader.u8(offset) === 0xff) {
    const marker = reader.u8(offset + 1);
    // The image ends at 0xd9 and compressed data follow 0xda; a frame header has to come before
    // either.
    if (marker === undefined || marker === 0xd9 || marker === 0xda) return undefined;
    // A repeated 0xff is padding, so only one byte is skipped and the next may still begin a
    // marker. The markers of the branch after it stand alone, without a length.
    if (marker === 0xff) offset += 1;
    else if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) offset += 2;
    else if (startsFrame(marker)) {
      const components = reader.u8(offset + 9);
      // Height comes before width in a JPEG frame, hence the offsets 7 and 5.
      return imageHeader(reader.u16(offset + 7), reader.u16(offset + 5), { components });
    } else {
      const length = reader.u16(offset + 2);
      // The length counts its own two bytes: 16 moves the offset on by 18, and less than 2 is
      // malformed.
      if (length === undefined || length < 2) return undefined;
      offset += 2 + length;
    }
  }
  return undefined;
}

function startsFrame(marker: number): boolean {
  // The three left out lie in the range of frame markers but hold Huffman tables, a reserved code
  // and arithmetic coding conditions.
  return marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
}

/** Samples of each pixel by colour type. Palettes have colours; grey and transparency are told by the others. */
const pngComponents: Readonly<Record<number, number>> = { 0: 1, 2: 3, 3: 3, 4: 2, 6: 4 };

export function probePng(reader: ByteReader): ImageHeader | undefined {
  if (reader.ascii(12, 4) !== 'IHDR') return undefined;
  // The table has no -1, so a missing or unknown colour type leaves the components undefined and
  // the size is still told.
  const ownComponents = pngComponents[reader.u8(25) ?? -1];
  let components = ownComponents;
  let animated = false;
  for (let offset = 8; ;) {
    const length = reader.u32(offset);
    const type = reader.ascii(offset + 4, 4);
    // Both chunks looked for here, acTL and tRNS, have to precede the pixels, so the walk can stop
    // at IDAT.
    if (length === undefined || type === undefined || type === 'IDAT' || type === 'IEND') break;
    if (type === 'acTL') animated = true;
    // Comparing the colour type's own count keeps a repeated tRNS from adding twice: grey goes
    // from 1 to 2, colours from 3 to 4, and types with alpha stay.
    const isTransparencyNew = ownComponents === 1 || ownComponents === 3;
    if (type === 'tRNS' && isTransparencyNew) components = ownComponents + 1;
    // Length, type and checksum take 4 bytes each around the data: IHDR with its 13 bytes leads
    // from 8 to 33.
    offset += 12 + length;
  }
  return imageHeader(reader.u32(16), reader.u32(20), { components, animated });
}

export function probeWebp(reader: ByteReader): ImageHeader | undefined {
  switch (reader.ascii(12, 4)) {
    case 'VP8 ': {
      if (reader.ascii(23, 3) !== '\x9d\x01\x2a') return undefined;
      // The upper two bits of each field are a scaling hint, not size. A missing field becomes 0,
      // which imageHeader refuses.
      const [width = 0, height = 0] = [reader.u16(26, true), reader.u16(28, true)];
      return imageHeader(width & 0x3fff, height & 0x3fff, { components: 3 });
    }
    case 'VP8L': {
      const bits = reader.u32(21, true);
      if (reader.u8(20) !== 0x2f || bits === undefined) return undefined;
      // Both sizes are stored less one in 14 bits, width lowest: 99 stands for 100 pixels.
      return imageHeader((bits & 0x3fff) + 1, ((bits >>> 14) & 0x3fff) + 1, {
        components: bits & (1 << 28) ? 4 : 3,
      });
    }
    case 'VP8X': {
      const flags = reader.u8(20);
      // 24 bits each: the fields are read together with a byte of their neighbour.
      const [width, height] = [reader.u32(24, true), reader.u32(26, true)];
      if (flags === undefined || width === undefined || height === undefined) return undefined;
      // Width fills bytes 24 to 26 and height 27 to 29, so the mask drops the byte above and the
      // shift the one below. Both are stored less one.
      return imageHeader((width & 0xffffff) + 1, (height >>> 8) + 1, {
        components: flags & 0x10 ? 4 : 3,
        animated: (flags & 0x02) !== 0,
      });
    }
    default:
      return undefined;
  }
}

/** Looks for a second frame, and no further. */
export function probeGif(reader: ByteReader): ImageHeader | undefined {
  const packed = reader.u8(10);
  if (packed === undefined) return undefined;
  let offset = 13 + colorTableLength(packed);
  let frames = 0;
  let isTransparent = false;
  while (frames < 2) {
    const block = reader.u8(offset);
    if (block === 0x2c) {
      frames += 1;
      const framePacked = reader.u8(offset + 9);
      if (framePacked === undefined) break;
      // The descriptor takes 10 bytes and the code size before the pixel data 1 more, with the
      // frame's own colour table between them.
      offset = afterSubBlocks(reader, offset + 11 + colorTableLength(framePacked));
    } else if (block === 0x21) {
      const isGraphicControl = reader.u8(offset + 1) === 0xf9;
      if (isGraphicControl && (reader.u8(offset + 3) ?? 0) & 1) isTransparent = true;
      offset = afterSubBlocks(reader, offset + 2);
    } else {
      break;
    }
  }
  return imageHeader(reader.u16(6, true), reader.u16(8, true), {
    components: isTransparent ? 4 : 3,
    animated: frames === 2,
  });
}

function colorTableLength(packed: number): number {
  // The low three bits give the number of colours as a power of two: 7 means 256 colours, 768
  // bytes.
  return packed & 0x80 ? 3 * 2 ** ((packed & 7) + 1) : 0;
}

function afterSubBlocks(reader: ByteReader, start: number): number {
  let offset = start;
  // A zero length ends the chain, and so does the end of the data. Lengths 3 and 0 lead to start +
  // 5.
  for (let length = reader.u8(offset); length; length = reader.u8(offset)) offset += 1 + length;
  return offset + 1;
}

const bmpBitDepths = new Set([1, 4, 8, 16, 24, 32]);

export function probeBmp(reader: ByteReader): ImageHeader | undefined {
  const headerSize = reader.u32(14, true) ?? 0;
  const isCoreHeader = headerSize === 12;
  // The longer header keeps its bit depth at 28, so 30 bytes are needed; that also covers the
  // sizes asserted below.
  if (!isCoreHeader && (headerSize < 40 || reader.length < 30)) return undefined;
  const bits = reader.u16(isCoreHeader ? 24 : 28, true);
  if (bits === undefined || !bmpBitDepths.has(bits)) return undefined;
  const components = bits === 32 ? 4 : 3;
  if (isCoreHeader) {
    return imageHeader(reader.u16(18, true), reader.u16(20, true), { components });
  }
  const width = reader.i32(18, true)!;
  const height = Math.abs(reader.i32(22, true)!); // negative where rows run downwards
  return width > 0 ? imageHeader(width, height, { components }) : undefined;
}

const tiffTags = { width: 256, height: 257, components: 277 } as const;

/** Reads the directory of the first image. */
export function probeTiff(reader: ByteReader): ImageHeader | undefined {
  const isLittleEndian = reader.u8(0) === 0x49;
  const directory = reader.u32(4, isLittleEndian);
  const count = directory && reader.u16(directory, isLittleEndian);
  if (!directory || count === undefined) return undefined;
  const values = new Map<number, number | undefined>();
  for (let index = 0; index < count; index += 1) {
    const entry = directory + 2 + index * 12;
    const [tag, type] = [reader.u16(entry, isLittleEndian), reader.u16(entry + 2, isLittleEndian)];
    if (tag === undefined || type === undefined) return undefined;
    // A 16-bit value fills only the first half of its 4-byte field; read as 32 bits in a
    // big-endian file, 640 would become 41943040.
    if (type === 3) values.set(tag, reader.u16(entry + 8, isLittleEndian));
    if (type === 4) values.set(tag, reader.u32(entry + 8, isLittleEndian));
  }
  const { width, height, components } = tiffTags;
  return imageHeader(values.get(width), values.get(height), {
    components: values.get(components) ?? 1,
  });
}
