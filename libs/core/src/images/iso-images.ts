import type { ByteReader } from './byte-reader.ts';
import type { ImageFormat } from './image-formats.ts';
import { imageHeader, type ImageHeader } from './raster-headers.ts';

// HEIC, AVIF and their relatives are containers of boxes within boxes, like MP4 films.

interface Box {
  readonly type: string;
  readonly start: number;
  readonly end: number;
  /** Where its content begins. */
  readonly body: number;
}

const heicBrands = ['heic', 'heix', 'heim', 'heis', 'hevc', 'hevx', 'hevm', 'hevs'];
const avifBrands = ['avif', 'avis'];
/** Brands whose files hold films or bursts. */
const sequenceBrands = new Set(['hevc', 'hevx', 'hevm', 'hevs', 'avis', 'msf1']);

/** Files are labelled with every brand whose readers can open them, so the most telling one counts. */
export function isoFormat(reader: ByteReader): ImageFormat | undefined {
  const brands = brandsOf(reader)?.brands;
  if (!brands) return undefined;
  if (avifBrands.some((brand) => brands.has(brand))) return 'avif';
  if (heicBrands.some((brand) => brands.has(brand))) return 'heic';
  return brands.has('mif1') || brands.has('msf1') ? 'heif' : undefined;
}

/** The size of the image that programs show first, not that of a preview beside it. */
export function probeIso(reader: ByteReader): ImageHeader | undefined {
  const brands = brandsOf(reader);
  const meta = findBox(boxes(reader, 0, reader.length), 'meta');
  if (!brands || !meta) return undefined;
  const children = boxes(reader, meta.body + 4, meta.end); // after its version and flags
  const iprp = findBox(children, 'iprp');
  const propertyBoxes = iprp ? boxes(reader, iprp.body, iprp.end) : [];
  const ipco = findBox(propertyBoxes, 'ipco');
  if (!ipco) return undefined;
  const properties = boxes(reader, ipco.body, ipco.end);

  const ipma = findBox(propertyBoxes, 'ipma');
  const primary = primaryItemOf(reader, findBox(children, 'pitm'));
  const indices = ipma && primary !== undefined ? associationsOf(reader, ipma, primary) : undefined;
  const associated = indices?.flatMap((index) => properties[index - 1] ?? []);

  const sizeOf = ({ body }: Box) => [reader.u32(body + 4) ?? 0, reader.u32(body + 8) ?? 0] as const;
  const areaOf = (box: Box) => sizeOf(box)[0] * sizeOf(box)[1];
  const size =
    findBox(associated ?? [], 'ispe') ??
    properties
      .filter(({ type }) => type === 'ispe')
      .toSorted((first, second) => areaOf(second) - areaOf(first))[0];
  if (!size) return undefined;
  const channels = findBox(associated ?? properties, 'pixi');
  return imageHeader(...sizeOf(size), {
    components: channels ? reader.u8(channels.body + 4) : 3,
    animated: sequenceBrands.has(brands.major),
  });
}

/** Stops at the first box that doesn't fit. */
function boxes(reader: ByteReader, start: number, end: number): Box[] {
  const found: Box[] = [];
  for (let offset = start; offset < end;) {
    const size = reader.u32(offset);
    const type = reader.ascii(offset + 4, 4);
    const length = size === 1 ? reader.u64(offset + 8) : size === 0 ? end - offset : size;
    const headerLength = size === 1 ? 16 : 8;
    if (type === undefined || length === undefined) break;
    if (length < headerLength || offset + length > end) break;
    found.push({ type, start: offset, end: offset + length, body: offset + headerLength });
    offset += length;
  }
  return found;
}

function findBox(among: readonly Box[], type: string): Box | undefined {
  return among.find((box) => box.type === type);
}

function brandsOf(
  reader: ByteReader,
): { readonly major: string; readonly brands: ReadonlySet<string> } | undefined {
  const maxLength = 4096; // each brand takes four bytes, and a file has a handful
  const [first] = boxes(reader, 0, Math.min(reader.length, maxLength));
  const major = first?.type === 'ftyp' ? reader.ascii(first.body, 4) : undefined;
  if (!first || major === undefined) return undefined;
  const brands = new Set([major]);
  for (let offset = first.body + 8; offset + 4 <= first.end; offset += 4) {
    brands.add(reader.ascii(offset, 4)!);
  }
  return { major, brands };
}

function primaryItemOf(reader: ByteReader, pitm: Box | undefined): number | undefined {
  if (!pitm) return undefined;
  return reader.u8(pitm.body) === 0 ? reader.u16(pitm.body + 4) : reader.u32(pitm.body + 4);
}

/** The numbers of an item's properties, which count from 1. */
function associationsOf(reader: ByteReader, ipma: Box, item: number): number[] | undefined {
  const version = reader.u8(ipma.body);
  const flags = reader.u32(ipma.body);
  const entryCount = reader.u32(ipma.body + 4);
  if (version === undefined || flags === undefined || entryCount === undefined) return undefined;
  const isWide = (flags & 1) === 1;
  let offset = ipma.body + 8;
  for (let entry = 0; entry < entryCount; entry += 1) {
    const id = version === 0 ? reader.u16(offset) : reader.u32(offset);
    offset += version === 0 ? 2 : 4;
    const count = reader.u8(offset);
    offset += 1;
    if (id === undefined || count === undefined) return undefined;
    const indices: number[] = [];
    for (let index = 0; index < count; index += 1) {
      const value = isWide ? reader.u16(offset) : reader.u8(offset);
      if (value === undefined) return undefined;
      indices.push(value & (isWide ? 0x7fff : 0x7f)); // the top bit marks what readers must know
      offset += isWide ? 2 : 1;
    }
    if (id === item) return indices;
  }
  return undefined;
}
