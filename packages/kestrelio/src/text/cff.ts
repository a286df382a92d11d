/*
 * Reads glyph outlines from CFF and CFF2 tables. The two entry points differ in how they find the
 * top dictionary and the global subroutines, and then share `outlines`, which gathers the
 * charstrings and the private data of each part once and returns a function that draws a glyph on
 * demand. `regions` also tells the kinds apart: it is null for CFF and a list, perhaps empty, for
 * CFF2. Offsets in the top dictionary count from the start of the table.
 */
import { _keepDefaults, _Type2 } from './charstring.ts';
import { FontError } from './font-error.ts';
import type { Contour, Segment } from './outline.ts';
import { TableView } from './table-view.ts';
import type { OutlineReader } from './truetype.ts';

/*
 * Outlines of the CFF and CFF2 tables: cubic curves.
 */

type Dict = ReadonlyMap<number, readonly number[]>;

/** Operators of a DICT. */
const CHARSET = 15;
const CHAR_STRINGS = 17;
const PRIVATE = 18;
const SUBROUTINES = 19;
const VARIATION_INDEX = 22;
const BLEND = 23;
const VARIATION_STORE = 24;
const FONT_DICTS = 1236;
const FONT_DICT_SELECT = 1237;

export function cffOutlines(cff: TableView): OutlineReader {
  const headerSize = cff.u8(2);
  // The lists lie directly behind each other, so each can be found only from the end of the one
  // before, even where its items aren't used.
  const [, names] = _cffIndex(cff, headerSize, false);
  const [[top], tops] = _cffIndex(cff, names, false);
  const [, strings] = _cffIndex(cff, tops, false);
  const [gsubrs] = _cffIndex(cff, strings, false);
  if (!top) throw new FontError('a damaged font: its CFF table is empty');
  return outlines(cff, _cffDict(top), gsubrs, null);
}

export function cff2Outlines(cff: TableView): OutlineReader {
  const headerSize = cff.u8(2);
  const top = headerSize + cff.u16(3);
  const [gsubrs] = _cffIndex(cff, top, true);
  // The top dictionary must be read before the region counts, as it tells where they are. The
  // empty list stands in for them and marks the dictionary as CFF2's.
  const dict = _cffDict(cff.slice(headerSize, top), []);
  return outlines(cff, dict, gsubrs, regionCounts(cff, dict.get(VARIATION_STORE)?.[0]));
}

/** How many regions the deltas of each variation data are for. */
function regionCounts(cff: TableView, store: number | undefined): number[] {
  if (store === undefined) return [];
  const start = store + 2; // after the length
  // The offsets to the variation data count from `start`, and the number of regions is the third
  // 16-bit field of each.
  return Array.from({ length: cff.u16(start + 6) }, (_, at) =>
    cff.u16(start + cff.u32(start + 8 + 4 * at) + 4),
  );
}

interface PrivateData {
  readonly subroutines: readonly Uint8Array[];
  readonly vsindex: number;
}

function outlines(
  cff: TableView,
  top: Dict,
  gsubrs: readonly Uint8Array[],
  regions: readonly number[] | null,
): OutlineReader {
  const isCff2 = regions !== null;
  const offsetOf = (operator: number) => top.get(operator)?.at(-1);
  const charStrings = offsetOf(CHAR_STRINGS);
  if (charStrings === undefined) throw new FontError('a damaged font: it has no charstrings');
  const [glyphs] = _cffIndex(cff, charStrings, isCff2);

  const readPrivate = (dict: Dict): PrivateData => {
    // The operator has two operands, size first. A dictionary without them gets no local
    // subroutines.
    const [size, offset] = dict.get(PRIVATE) ?? [];
    if (size === undefined || offset === undefined) return { subroutines: [], vsindex: 0 };
    const own = _cffDict(cff.slice(offset, offset + size), regions);
    const local = own.get(SUBROUTINES)?.at(-1);
    // The offset of the local subroutines counts from the start of the private data, not of the
    // table.
    return {
      subroutines: local === undefined ? [] : _cffIndex(cff, offset + local, isCff2)[0],
      vsindex: own.get(VARIATION_INDEX)?.at(-1) ?? 0,
    };
  };
  const dicts = offsetOf(FONT_DICTS);
  // A font without a list of dictionaries has one part, whose private data the top dictionary
  // names.
  const privates =
    dicts === undefined
      ? [readPrivate(top)]
      : _cffIndex(cff, dicts, isCff2)[0].map((dict) => readPrivate(_cffDict(dict, regions)));
  const select = offsetOf(FONT_DICT_SELECT);
  const selected = select === undefined ? null : _fdSelect(cff, select, glyphs.length);

  const draw = (glyph: number) => {
    // Without a selection each glyph belongs to part 0, and a part that doesn't exist falls back
    // to the first.
    const { subroutines, vsindex } = privates[selected?.[glyph] ?? 0] ?? privates[0]!;
    const program = new _Type2(gsubrs, subroutines, regions, vsindex);
    // `run` has to come before `seac` is read, and the properties are evaluated in this order.
    return { contours: program.run(glyphs[glyph]!), seac: program.seac };
  };
  return (glyph) => {
    // Only a glyph number without a charstring ends here; an empty charstring is still an object
    // and gets drawn.
    if (!glyphs[glyph]) return [];
    const { contours, seac } = draw(glyph);
    if (!seac) return contours;
    // Old fonts make an accented letter of two glyphs, which they name by a code of the standard's.
    const [dx, dy, letter, accent] = seac as [number, number, number, number];
    const charset = offsetOf(CHARSET) ?? 0;
    const part = (code: number) => {
      // The encoding turns a code into the number of a name: 65 lies in the range from 32 on and
      // becomes 34. The glyph found goes to `draw`, which ignores a `seac` of its own, so parts
      // can't nest without end.
      const found = glyphOf(cff, charset, glyphs.length, _STANDARD_ENCODING.get(code));
      return found === undefined ? [] : draw(found).contours;
    };
    return [...contours, ...part(letter), ...part(accent).map((contour) => moved(contour, dx, dy))];
  };
}

const moved = (contour: Contour, dx: number, dy: number) =>
  contour.map((segment): Segment => segment.map(([x, y]) => [x + dx, y + dy] as const));

/** The codes of the standard encoding in ranges; their characters are numbered from 1 on. */
const standardCodes = [
  [32, 126],
  [161, 175],
  [177, 180],
  [182, 189],
  [191, 191],
  [193, 200],
  [202, 203],
  [205, 208],
  [225, 225],
  [227, 227],
  [232, 235],
  [241, 241],
  [245, 245],
  [248, 251],
] as const;

/** The number of the character's name for each code. */
export const _STANDARD_ENCODING: ReadonlyMap<number, number> = new Map(
  standardCodes
    .flatMap(([first, last]) => Array.from({ length: last - first + 1 }, (_, at) => first + at))
    .map((code, at) => [code, at + 1]),
);

/** The glyph with a name, by the name's number. */
function glyphOf(
  cff: TableView,
  charset: number,
  glyphCount: number,
  name: number | undefined,
): number | undefined {
  if (name === undefined || charset < 3) return name; // the predefined one numbers both alike
  const format = cff.u8(charset);
  if (format === 0) {
    for (let glyph = 1; glyph < glyphCount; glyph += 1) {
      // Glyph 0 isn't listed, so the name of glyph 1 stands right after the format byte.
      if (cff.u16(charset + 2 * glyph - 1) === name) return glyph;
    }
    return undefined;
  }
  const size = format === 1 ? 3 : 4;
  for (let [at, glyph] = [charset + 1, 1]; glyph < glyphCount; at += size) {
    const first = cff.u16(at);
    const more = format === 1 ? cff.u8(at + 2) : cff.u16(at + 2);
    // A range gives its first name and how many more follow. If glyph 1 starts a range at name 34
    // with 25 more, name 36 is glyph 3.
    if (name >= first && name <= first + more) return glyph + name - first;
    glyph += more + 1;
  }
  return undefined;
}

/**
 * Reads a list of byte strings and also returns where it ends. `offset` counts from the start of
 * the table.
 */
export function _cffIndex(
  { bytes }: TableView,
  offset: number,
  isCff2: boolean,
): readonly [items: Uint8Array[], end: number] {
  const cff = new TableView(bytes);
  const countSize = isCff2 ? 4 : 2;
  const count = isCff2 ? cff.u32(offset) : cff.u16(offset);
  // An empty list consists of its count alone, without a size or offsets.
  if (count === 0) return [[], offset + countSize];
  const size = cff.u8(offset + countSize);
  if (size < 1 || size > 4) throw new FontError('a damaged font: a list in its CFF table is wrong');
  const offsets = offset + countSize + 1;
  // There is one offset more than items, the last of them marking the end. For two items at offset
  // 0 of a CFF table with offsets of one byte, these start at 3, `data` is 5, and the first item,
  // at 1, begins at byte 6.
  const data = offsets + (count + 1) * size - 1; // items are counted from 1
  const place = (index: number) => {
    let value = 0;
    for (const byte of cff.slice(offsets + index * size, offsets + (index + 1) * size)) {
      // Multiplied rather than shifted, since a shift would make large offsets of four bytes
      // negative.
      value = value * 256 + byte;
    }
    return data + value;
  };
  const items: Uint8Array[] = [];
  for (let index = 0; index < count; index += 1)
    items.push(cff.slice(place(index), place(index + 1)));
  return [items, place(count)];
}

/** `regions` are given for CFF2, in whose dictionaries values may vary. */
export function _cffDict(bytes: Uint8Array, regions: readonly number[] | null = null): Dict {
  const view = new TableView(bytes);
  const dict = new Map<number, readonly number[]>();
  // Operands come before their operator, so they are collected until one turns up.
  let operands: number[] = [];
  let vsindex = 0;
  for (let at = 0; at < bytes.length;) {
    const b0 = bytes[at]!;
    at += 1;
    if (b0 >= 32 && b0 <= 246) {
      // One byte holds -107 to 107.
      operands.push(b0 - 139);
    } else if (b0 >= 247 && b0 <= 254) {
      const high = b0 < 251 ? b0 - 247 : b0 - 251;
      // Two bytes go on from there: 247 and 0 make 108, 251 and 0 make -108.
      operands.push((b0 < 251 ? 1 : -1) * (high * 256 + view.u8(at) + 108));
      at += 1;
    } else if (b0 === 28) {
      operands.push(view.i16(at));
      at += 2;
    } else if (b0 === 29) {
      operands.push(view.i32(at));
      at += 4;
    } else if (b0 === 30) {
      const [value, end] = readReal(view, at);
      operands.push(value);
      at = end;
    } else if (regions && b0 === BLEND) {
      // The operands stay collected, because the operator they are meant for is still to come. How
      // many regions count depends on the `vsindex` read so far.
      _keepDefaults(operands, regions[vsindex] ?? 0);
    } else if (b0 <= 24) {
      // Operators of two bytes are numbered from 1200 on, so 12 followed by 36 is 1236,
      // `FONT_DICTS`.
      const operator = b0 === 12 ? 1200 + view.u8(at) : b0;
      if (b0 === 12) at += 1;
      if (regions && operator === VARIATION_INDEX) vsindex = operands.at(-1) ?? 0;
      dict.set(operator, operands);
      operands = [];
    }
  }
  return dict;
}

const realCharacters = ['0', '1', '2', '3', '4', '5', '6', '7', '8', '9', '.', 'e', 'e-', '', '-'];

/**
 * Reads a decimal number of one character for each half byte, up to a half of 15. The bytes e2 a2
 * 5f spell -2.25. Text that isn't a number counts as 0.
 */
function readReal(view: TableView, start: number): [value: number, end: number] {
  let text = '';
  for (let at = start; ; at += 1) {
    const byte = view.u8(at);
    for (const nibble of [byte >>> 4, byte & 15]) {
      if (nibble === 15) return [Number(text) || 0, at + 1];
      text += realCharacters[nibble]!;
    }
  }
}

/** The part that each glyph belongs to, in fonts of several parts. */
export function _fdSelect(cff: TableView, offset: number, glyphCount: number): Uint16Array {
  const format = cff.u8(offset);
  const parts = new Uint16Array(glyphCount);
  if (format === 0) {
    parts.set(cff.slice(offset + 1, offset + 1 + glyphCount));
    return parts;
  }
  if (format !== 3 && format !== 4) throw new FontError(`unknown FDSelect format ${format}`);
  const isLong = format === 4;
  const size = isLong ? 6 : 3;
  const glyphAt = (at: number) => (isLong ? cff.u32(at) : cff.u16(at));
  const count = glyphAt(offset + 1);
  // The ranges start behind the format byte and the count, which takes four bytes in format 4 and
  // two in format 3.
  const first = offset + (isLong ? 5 : 3);
  for (let at = first; at < first + count * size; at += size) {
    const part = isLong ? cff.u16(at + 4) : cff.u8(at + 2);
    // A range ends where the next one starts, and behind the last range stands one more glyph
    // number for that purpose. Glyphs outside the ranges keep part 0.
    parts.fill(part, glyphAt(at), Math.min(glyphAt(at + size), glyphCount));
  }
  return parts;
}
