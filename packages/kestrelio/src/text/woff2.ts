/*
 * Unpacks a WOFF 2.0 file into a map from tag to plain table. The directory is read first, and for
 * a collection the lists of its fonts, since only then does `input.at` stand at the Brotli stream.
 * The tables are cut out of the decoded stream, and outlines and advances in the shorter form are
 * replaced in the map. Outlines come first, because the advances may need the least x of the
 * rebuilt glyphs. `Stream` moves on with each read, so the order of reads follows the format and
 * cannot be changed freely.
 */
import { decodeBrotli } from './brotli.ts';
import { TableView } from './table-view.ts';
import { _Writer } from './table-writer.ts';
import { OVERLAP, _ON_CURVE, _X_SAME, _X_SHORT, _Y_SAME, _Y_SHORT } from './point-flags.ts';

/*
 * WOFF 2.0 (W3C recommendation): the tables are one Brotli stream, and those of the outlines and the advances are told in
 * a shorter way, which is undone here. What is wrong is a range error.
 */

const HEADER_LENGTH = 48;

/** The tables of the file, or of the first font of a collection. */
export function readWoff2(data: Uint8Array): Map<string, Uint8Array> {
  const input = new Stream(data, HEADER_LENGTH);
  const isCollection = input.view.tag(4) === 'ttcf';
  const entries = readDirectory(input, input.view.u16(12));
  const wanted = isCollection ? firstFontOf(input, entries) : entries;
  const contents = decodeBrotli(data.subarray(input.at));
  const stored = new Map(
    wanted.map(({ tag, start, length }) => {
      // `subarray` would shorten a range that reaches past the end without an error.
      if (start + length > contents.length) throw new RangeError(`the ${tag} table is cut short`);
      return [tag, contents.subarray(start, start + length)];
    }),
  );
  if (isTransformed(wanted, 'glyf')) rebuildOutlines(stored);
  if (isTransformed(wanted, 'hmtx')) rebuildAdvances(stored);
  return stored;
}

const isTransformed = (entries: readonly Entry[], wanted: string) =>
  entries.some(({ tag, transformed }) => tag === wanted && transformed);

/** Reads numbers one after the other. */
class Stream {
  readonly view: TableView;
  at: number;

  constructor(bytes: Uint8Array, at = 0) {
    this.view = new TableView(bytes);
    this.at = at;
  }

  get rest(): number {
    return this.view.length - this.at;
  }

  u8(): number {
    // `at` moves on first, and the read takes the place before the step.
    return this.view.u8((this.at += 1) - 1);
  }

  u16(): number {
    return this.view.u16((this.at += 2) - 2);
  }

  i16(): number {
    return this.view.i16((this.at += 2) - 2);
  }

  u32(): number {
    return this.view.u32((this.at += 4) - 4);
  }

  bytes(count: number): Uint8Array {
    // Arguments are evaluated from left to right, so the slice starts at the old place and ends at
    // the new one.
    return this.view.slice(this.at, (this.at += count));
  }

  /** A number in 7 bits a byte. */
  base128(): number {
    const [value, end] = _base128(this.view.bytes, this.at);
    this.at = end;
    return value;
  }

  /** A number up to 65535 in one to three bytes. */
  shortNumber(): number {
    // Codes below 253 are the number itself. The bytes 255, 10 give 263, and 254, 0 give 506.
    const code = this.u8();
    if (code === 253) return this.u16();
    if (code === 254) return 506 + this.u8();
    return code === 255 ? 253 + this.u8() : code;
  }
}

export function _base128(bytes: Uint8Array, offset: number): [value: number, end: number] {
  if (bytes[offset] === 0x80) throw new RangeError('a number with leading zeros');
  let value = 0;
  for (let at = offset; at < offset + 5; at += 1) {
    const byte = bytes[at];
    if (byte === undefined) throw new RangeError('the directory ends early');
    // Seven more bits on 2 ** 25 would reach 2 ** 32, beyond 32 bits.
    if (value >= 2 ** 25) throw new RangeError('a number that overflows');
    // The high bit says that more bytes follow: 0x81, 0x00 gives 1 * 128 + 0 = 128.
    value = value * 128 + (byte & 127);
    if (byte < 128) return [value, at + 1];
  }
  throw new RangeError('a number longer than five bytes');
}

interface Entry {
  readonly tag: string;
  readonly transformed: boolean;
  /** Where it lies in the decoded stream. */
  readonly start: number;
  readonly length: number;
}

/**
 * A tag and its space take five characters, so number 10 begins at 50 and is glyf. The double
 * spaces belong to tags that are padded to four characters and must stay.
 */
const knownTags =
  'cmap head hhea hmtx maxp name OS/2 post cvt  fpgm glyf loca prep CFF  VORG EBDT EBLC gasp hdmx kern LTSH PCLT VDMX vhea vmtx BASE GDEF GPOS GSUB EBSC JSTF MATH CBDT CBLC COLR CPAL SVG  sbix acnt avar bdat bloc bsln cvar fdsc feat fmtx fvar gvar hsty just lcar mort morx opbd prop trak Zapf Silf Glat Gloc Feat Sill';

function readDirectory(input: Stream, count: number): Entry[] {
  // The directory holds no offsets: each table begins where the one before it ends.
  let start = 0;
  return Array.from({ length: count }, () => {
    const flags = input.u8();
    // Number 63 gives 315, which is past the list and means that the tag itself follows in four
    // bytes.
    const known = 5 * (flags & 63);
    const tag =
      known === 315 ? String.fromCharCode(...input.bytes(4)) : knownTags.slice(known, known + 4);
    const version = flags >>> 6;
    const transformed = transformOf(tag, version);
    // Read in either case, as the length in the stream comes after it for a transformed table.
    const plainLength = input.base128();
    const length = transformed ? input.base128() : plainLength;
    const entry = { tag, transformed, start, length };
    start += length;
    return entry;
  });
}

/** Whether a table is told in the shorter way of its kind. */
function transformOf(tag: string, version: number): boolean {
  const isOutline = tag === 'glyf' || tag === 'loca';
  const plain = isOutline ? 3 : 0;
  // Version 0 means the shorter form for glyf and loca but the plain one for others. A table
  // without a shorter form gets `plain` here, so any other version is refused.
  const shorter = isOutline ? 0 : tag === 'hmtx' ? 1 : plain;
  if (version !== plain && version !== shorter) {
    throw new RangeError(`an unknown form of the ${tag} table`);
  }
  return version !== plain;
}

function firstFontOf(input: Stream, entries: readonly Entry[]): Entry[] {
  input.u32(); // version
  const fonts = input.shortNumber();
  if (fonts === 0) throw new RangeError('an empty font collection');
  // The lists of all fonts are read, though one is used, because the Brotli stream begins after
  // the last.
  const indices = Array.from({ length: fonts }, () => {
    const count = input.shortNumber();
    input.u32(); // kind of outlines
    return Array.from({ length: count }, () => input.shortNumber());
  });
  return indices[0]!.map((index) => {
    const entry = entries[index];
    if (!entry) throw new RangeError('a font with a table that is not there');
    return entry;
  });
}

const required = (tables: ReadonlyMap<string, Uint8Array>, tag: string) => {
  const table = tables.get(tag);
  if (!table) throw new RangeError(`the ${tag} table is missing`);
  return new TableView(table);
};

/** What the transformed outlines consist of, each told in a stream of its own. */
const outlineStreams = [
  'contourCounts',
  'pointCounts',
  'flags',
  'glyphs',
  'composites',
  'boxes',
  'instructions',
] as const;

type OutlineStreams = Readonly<Record<(typeof outlineStreams)[number], Stream>>;

function rebuildOutlines(tables: Map<string, Uint8Array>): void {
  // Begins at byte 2, where the options are.
  const input = new Stream(required(tables, 'glyf').bytes, 2);
  const options = input.u16();
  const glyphCount = input.u16();
  input.u16(); // format of the loca table, which becomes the long one
  const lengths = outlineStreams.map(() => input.u32());
  // The seven streams lie one after the other in the order of `outlineStreams`, so that array must
  // keep its order.
  const streams = Object.fromEntries(
    outlineStreams.map((name, at) => [name, new Stream(input.bytes(lengths[at]!))]),
  ) as OutlineStreams;
  // Takes the bitmap off the front of the stream and leaves the boxes themselves next. It is
  // padded to whole 32-bit words: 33 glyphs need 8 bytes.
  const hasBox = bitmap(streams.boxes, 4 * Math.ceil(glyphCount / 32));
  // This bitmap follows the seven streams and is there only if bit 0 of the options is set.
  const overlaps = (options & 1) === 0 ? () => false : bitmap(input, Math.ceil(glyphCount / 8));

  const [glyf, loca] = [new _Writer(), new _Writer()];
  for (let glyph = 0; glyph < glyphCount; glyph += 1) {
    // Stands before the check for an empty glyph, which thus gets the same offset as the next one,
    // the sign that it has no outline.
    loca.u32(glyf.length);
    const contours = streams.contourCounts.u16();
    if (contours === 0) {
      if (hasBox(glyph)) throw new RangeError('an empty glyph with a bounding box');
      continue;
    }
    const box = hasBox(glyph) ? streams.boxes.bytes(8) : null;
    // 0xffff is -1 as a signed number, the mark of a composite glyph.
    if (contours === 0xffff) writeComposite(glyf, streams, box);
    else writeSimple(glyf, streams, contours, box, overlaps(glyph));
    // Pads to a multiple of four: a length of 13 gets 3 bytes, and 16 gets none.
    glyf.bytes(new Uint8Array(-glyf.length & 3));
  }
  loca.u32(glyf.length);

  // A copy, so that the change does not reach into the decoded stream.
  const head = Uint8Array.from(required(tables, 'head').bytes);
  head.set([0, 1], 50); // Glyphs are longer now, so that short offsets may not reach them.
  tables.set('head', head).set('glyf', glyf.done()).set('loca', loca.done());
}

function bitmap(input: Stream, length: number): (glyph: number) => boolean {
  const bytes = input.bytes(length);
  // The highest bit comes first: glyph 10 is the bit 0x20 of byte 1.
  return (glyph) => ((bytes[glyph >>> 3]! << (glyph & 7)) & 0x80) !== 0;
}

const component = {
  WORDS: 0x0001,
  SCALE: 0x0008,
  MORE: 0x0020,
  TWO_SCALES: 0x0040,
  MATRIX: 0x0080,
  INSTRUCTIONS: 0x0100,
};

function writeComposite(glyf: _Writer, streams: OutlineStreams, box: Uint8Array | null): void {
  // The box cannot be worked out here, as the points belong to other glyphs.
  if (!box) throw new RangeError('a composite glyph without a bounding box');
  glyf.i16(-1);
  glyf.bytes(box);
  const { composites } = streams;
  let hasInstructions = false;
  let flags = component.MORE;
  while ((flags & component.MORE) !== 0) {
    flags = composites.u16();
    hasInstructions ||= (flags & component.INSTRUCTIONS) !== 0;
    const placement = (flags & component.WORDS) === 0 ? 2 : 4;
    const matrix =
      (flags & component.SCALE) !== 0
        ? 2
        : (flags & component.TWO_SCALES) !== 0
          ? 4
          : (flags & component.MATRIX) !== 0
            ? 8
            : 0;
    glyf.u16(flags);
    // Copies the glyph number, the placement and the matrix as they are: with words and one scale,
    // 2 + 4 + 2 = 8 bytes.
    glyf.bytes(composites.bytes(2 + placement + matrix));
  }
  // The instructions stand once, after the last component, whichever component had the flag.
  if (hasInstructions) writeInstructions(glyf, streams);
}

function writeInstructions(glyf: _Writer, { glyphs, instructions }: OutlineStreams): void {
  // The length comes from the stream of the glyphs, the bytes from that of the instructions.
  const length = glyphs.shortNumber();
  glyf.u16(length);
  glyf.bytes(instructions.bytes(length));
}

interface Point {
  readonly dx: number;
  readonly dy: number;
  readonly onCurve: boolean;
}

function writeSimple(
  glyf: _Writer,
  streams: OutlineStreams,
  contours: number,
  box: Uint8Array | null,
  overlap: boolean,
): void {
  let count = 0;
  // Turns counts into last points: contours of 4 and 3 points end at 3 and 6.
  const ends = Array.from(
    { length: contours },
    () => (count += streams.pointCounts.shortNumber()) - 1,
  );
  // Each point has one flag byte, so this stops a huge count before an array is made for it.
  if (count > streams.flags.rest) throw new RangeError('a glyph with more points than there are');
  // The points are read before the instructions, although they are written after them, because the
  // length of the instructions follows the points' data in `glyphs`.
  const points = Array.from({ length: count }, () => readPoint(streams.flags.u8(), streams.glyphs));
  glyf.u16(contours);
  if (box) glyf.bytes(box);
  else writeBox(glyf, points);
  for (const end of ends) glyf.u16(end);
  writeInstructions(glyf, streams);
  writePoints(glyf, points, overlap);
}

function writeBox(glyf: _Writer, points: readonly Point[]): void {
  let [x, y] = [0, 0];
  let [left, bottom, right, top] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { dx, dy } of points) {
    x += dx;
    y += dy;
    left = Math.min(left, x);
    right = Math.max(right, x);
    bottom = Math.min(bottom, y);
    top = Math.max(top, y);
  }
  // Without points the sides would still be infinite, which `i16` refuses.
  for (const side of [left, bottom, right, top]) glyf.i16(points.length > 0 ? side : 0);
}

/** Steps are told in one to four bytes, by the standard's table of flags. */
function readPoint(flag: number, data: Stream): Point {
  // Here a clear high bit means on the curve, unlike in the flags of glyf.
  const onCurve = flag < 128;
  const code = flag & 127;
  const x = (size: number) => ((code & 1) === 0 ? -size : size);
  const y = (size: number) => ((code & 2) === 0 ? -size : size);
  const first = data.u8();
  // The sign is in the lowest bit for either axis here, hence `x` for a vertical step. Code 3 with
  // byte 5 gives 256 + 5 = 261 upwards.
  if (code < 10) return { dx: 0, dy: x(((code & 14) << 7) + first), onCurve };
  if (code < 20) return { dx: x((((code - 10) & 14) << 7) + first), dy: 0, onCurve };
  // One byte holds four bits of each step: code 25 with byte 0x21 gives dx = 1 + 0 + 2 = 3 and dy
  // = -(1 + 16 + 1) = -18.
  if (code < 84) {
    const high = code - 20;
    const dx = x(1 + (high & 0x30) + (first >>> 4));
    return { dx, dy: y(1 + ((high & 0x0c) << 2) + (first & 15)), onCurve };
  }
  const second = data.u8();
  // A byte for each step: code 99 with bytes 10 and 20 gives dx = 1 + 256 + 10 = 267 and dy = 1 +
  // 0 + 20 = 21.
  if (code < 120) {
    const high = code - 84;
    const dx = x(1 + (Math.floor(high / 12) << 8) + first);
    return { dx, dy: y(1 + (((high % 12) >>> 2) << 8) + second), onCurve };
  }
  const third = data.u8();
  // Three bytes are split into 12 bits for each step.
  if (code < 124) {
    const dx = x((first << 4) + (second >>> 4));
    return { dx, dy: y(((second & 15) << 8) + third), onCurve };
  }
  return { dx: x((first << 8) + second), dy: y((third << 8) + data.u8()), onCurve };
}

function writePoints(glyf: _Writer, points: readonly Point[], overlap: boolean): void {
  // A zero step needs its flag only. Beyond 255 neither bit is set, which announces a 16-bit step;
  // otherwise `same` carries the plus sign.
  const flagOf = (step: number, short: number, same: number) =>
    step === 0 ? same : Math.abs(step) > 255 ? 0 : step > 0 ? short | same : short;
  for (const [index, { dx, dy, onCurve }] of points.entries()) {
    const own = (onCurve ? _ON_CURVE : 0) | (overlap && index === 0 ? OVERLAP : 0);
    glyf.u8(own | flagOf(dx, _X_SHORT, _X_SAME) | flagOf(dy, _Y_SHORT, _Y_SAME));
  }
  // The format wants the x steps of the whole glyph before the first y step.
  for (const axis of ['dx', 'dy'] as const) {
    for (const { [axis]: step } of points) {
      if (step === 0) continue;
      if (Math.abs(step) <= 255) glyf.u8(Math.abs(step));
      else glyf.i16(step);
    }
  }
}

/** Left side bearings may be left out where they equal the glyph's least x. */
function rebuildAdvances(tables: Map<string, Uint8Array>): void {
  const input = new Stream(required(tables, 'hmtx').bytes);
  const glyphCount = required(tables, 'maxp').u16(4);
  // Glyphs from this number on have a bearing but no advance of their own.
  const paired = Math.min(required(tables, 'hhea').u16(34), glyphCount);
  const flags = input.u8();
  // At least one of the two low bits must be set, as the shorter form otherwise leaves nothing
  // out.
  if ((flags & 0xfc) !== 0 || (flags & 3) === 0) {
    throw new RangeError('a transformed hmtx table with invalid flags');
  }
  const least = leastX(tables, glyphCount);
  // With 10 glyphs, 4 of them paired, and flags 1, there are 8 bytes of advances and 12 of the
  // other bearings, 20 in all.
  const lengths = 2 * paired + ((flags & 1) === 0 ? 2 * paired : 0);
  const others = (flags & 2) === 0 ? 2 * (glyphCount - paired) : 0;
  if (input.rest !== lengths + others) {
    throw new RangeError('a transformed hmtx table of the wrong length');
  }
  // The advances stand together in the input but alternate with bearings in the output, so they
  // are read ahead.
  const advances = Array.from({ length: paired }, () => input.u16());
  const hmtx = new _Writer();
  for (let glyph = 0; glyph < glyphCount; glyph += 1) {
    if (glyph < paired) hmtx.u16(advances[glyph]!);
    const isTold = (flags & (glyph < paired ? 1 : 2)) === 0;
    hmtx.i16(isTold ? input.i16() : least[glyph]!);
  }
  tables.set('hmtx', hmtx.done());
}

function leastX(tables: ReadonlyMap<string, Uint8Array>, glyphCount: number): number[] {
  const [glyf, loca] = [required(tables, 'glyf'), required(tables, 'loca')];
  const isLong = required(tables, 'head').i16(50) === 1;
  const offset = (glyph: number) => (isLong ? loca.u32(4 * glyph) : 2 * loca.u16(2 * glyph));
  // The least x follows the two bytes of the contour count. A glyph without data has none and
  // counts as 0.
  return Array.from({ length: glyphCount }, (_, glyph) =>
    offset(glyph) === offset(glyph + 1) ? 0 : glyf.i16(offset(glyph) + 2),
  );
}
