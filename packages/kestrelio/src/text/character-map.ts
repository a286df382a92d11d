/*
 * Builds a map from character codes to glyph numbers out of a font's cmap table. `_readCmap`
 * collects where each encoding's subtable lies, then tries the encodings in its own order of
 * preference and returns the first whose format `readSubtable` knows. Subtables are not merged.
 * Formats 4, 12 and 13 list ranges, whose running length is checked before the codes of a range
 * are stored.
 */
import { FontError } from './font-error.ts';
import { TableView } from './table-view.ts';

/** The glyph of each character, by its code. Symbol fonts also hold -1 → 1. */
export type CharacterMap = Map<number, number>;

/** Platform and encoding of the maps that may be used, the widest first. */
const encodings = [
  [3, 10],
  [0, 6],
  [0, 4],
  [3, 1],
  [0, 3],
  [0, 2],
  [0, 1],
  [0, 0],
  [3, 0],
] as const;

export function _readCmap(table: Uint8Array): CharacterMap {
  const cmap = new TableView(table);
  const count = cmap.u16(2);
  const offsets = new Map<string, number>();
  for (let record = 4; record < 4 + 8 * count; record += 8) {
    const key = `${cmap.u16(record)},${cmap.u16(record + 2)}`;
    // If an encoding is listed twice, its first record counts.
    if (!offsets.has(key)) offsets.set(key, cmap.u32(record + 4));
  }
  for (const [platform, encoding] of encodings) {
    const offset = offsets.get(`${platform},${encoding}`);
    const map = offset === undefined ? null : readSubtable(cmap, offset);
    // An encoding that is absent or of an unknown format isn't an error yet; the next one may do.
    if (!map) continue;
    // Glyph 0 means that a character is missing, so such codes are removed and a lookup finds
    // nothing. A map allows deleting during iteration.
    for (const [code, glyph] of map) if (glyph === 0) map.delete(code);
    if (platform === 3 && encoding === 0) map.set(-1, 1);
    return map;
  }
  throw new FontError('the font has no Unicode character map');
}

function readSubtable(cmap: TableView, offset: number): CharacterMap | null {
  // Cut at the end of the whole cmap table; the length that the subtable gives itself isn't
  // consulted.
  const table = new TableView(cmap.slice(offset, cmap.length));
  const format = table.u16(0);
  if (format === 0)
    return new Map(Array.from({ length: 256 }, (_, code) => [code, table.u8(6 + code)]));
  if (format === 4) return readSegments(table);
  if (format === 6) {
    const [first, count] = [table.u16(6), table.u16(8)];
    return new Map(Array.from({ length: count }, (_, at) => [first + at, table.u16(10 + 2 * at)]));
  }
  if (format === 12 || format === 13) return readGroups(table, format === 12);
  return null;
}

function readSegments(table: TableView): CharacterMap {
  const map: CharacterMap = new Map();
  // The size of each array in bytes, hence the steps of 2. The ends start at 14, and two unused
  // bytes follow them, so the other three arrays count from 16.
  const size = table.u16(6);
  let total = 0;
  for (let segment = 0; segment < size; segment += 2) {
    const end = table.u16(14 + segment);
    const [start, delta, range] = [1, 2, 3].map((array) =>
      table.u16(16 + array * size + segment),
    ) as [number, number, number];
    // The segment that closes the list holds no characters.
    if (start === 0xffff) continue;
    checkTotal((total += end - start));
    for (let code = start; code <= end; code += 1) {
      if (range === 0) {
        // The sum wraps at 16 bits, which lets a delta lower a number: 65 + 65500 gives 29.
        map.set(code, (code + delta) & 0xffff);
        continue;
      }
      // Counted from where the range offset itself stands.
      const at = 16 + 3 * size + segment + range + 2 * (code - start);
      // An index past the end of the table counts as a missing glyph.
      const glyph = at + 2 > table.length ? 0 : table.u16(at);
      // Zero is kept as it is, since adding the delta would turn a missing glyph into a real one.
      map.set(code, glyph === 0 ? 0 : (glyph + delta) & 0xffff);
    }
  }
  return map;
}

const LAST_CHARACTER = 0x10_ffff;

/** Ranges follow each other, so that they hold no more characters than there are. */
function checkTotal(characters: number): void {
  if (characters > LAST_CHARACTER) {
    throw new FontError('a damaged font: it lists characters time and again');
  }
}

function readGroups(table: TableView, isRising: boolean): CharacterMap {
  const map: CharacterMap = new Map();
  const count = table.u32(12);
  let total = 0;
  for (let group = 16; group < 16 + 12 * count; group += 12) {
    const start = table.u32(group);
    // Limited to the last character, so that a huge end can't make the loop run on beyond it.
    const end = Math.min(table.u32(group + 4), LAST_CHARACTER);
    const glyph = table.u32(group + 8);
    checkTotal((total += end - start));
    for (let code = start; code <= end; code += 1) {
      // A group from 65 to 67 with glyph 10 gives 10, 11 and 12 in format 12, but 10 for all three
      // in format 13.
      map.set(code, isRising ? glyph + code - start : glyph);
    }
  }
  return map;
}
