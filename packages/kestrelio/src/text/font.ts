import { fileURLToPath } from 'node:url';
import { CodedError, isNotFoundError } from '@zorlen/core';
import { joinTables } from '@zorlen/core/fonts';
import { _asBytes, _isInProject, _readFile, _withFiles } from '../values/files.ts';
import { _repr, _typeName } from '../values/text.ts';
import { cff2Outlines, cffOutlines } from './cff.ts';
import { type CharacterMap, _readCmap } from './character-map.ts';
import { _readTables, type FontTables } from './containers.ts';
import { FontError } from './font-error.ts';
import { _fontName } from './font-name.ts';
import { _Kerning, type PairAdjustment } from './kerning.ts';
import type { Contour } from './outline.ts';
import { TableView } from './table-view.ts';
import { type OutlineReader, truetypeOutlines } from './truetype.ts';

/** Open Sans, with Latin, Greek, Cyrillic and Hebrew letters. */
export const DEFAULT_FONT: string = fileURLToPath(
  import.meta.resolve('@expo-google-fonts/open-sans/400Regular/OpenSans_400Regular.ttf'),
);

/** The file's bytes, or its path. */
export type FontSource = ArrayBufferLike | ArrayBufferView | string;

/** Fonts by the object that was given, so that a font goes with its bytes. */
const byBytes = new WeakMap<object, Font>();

/** Fonts by file and state, the one that was used last at the end. */
const byPath = new Map<string, Font>();
const MAX_FILES = 16;

/** Reads a TrueType or OpenType font, also in a collection (its first one), WOFF or WOFF2. */
export function loadFont(source?: FontSource | null): Font {
  const wanted: unknown = source ?? DEFAULT_FONT;
  const bytes = _asBytes(wanted);
  if (bytes) return fontOf(wanted as object, bytes, 'the font');
  if (typeof wanted !== 'string') {
    throw new TypeError(
      `a font is a file path or the file's bytes (a byte array or an array buffer), not a ${_typeName(wanted)}`,
    );
  }
  const path = fromHome(wanted);
  const what = `reading the font ${_repr(wanted)}`;
  if (_isInProject(path)) {
    const file = projectFile(path, what);
    return fontOf(file, file, path);
  }
  return _withFiles(what, (fs) => {
    const status = fs.statSync(path, { bigint: true, throwIfNoEntry: false });
    if (!status?.isFile()) throw noFontFile(path);
    const realPath = fs.realpathSync(path);
    const key = [realPath, status.mtimeNs, status.size].join('\0');
    const font = byPath.get(key) ?? new Font(fs.readFileSync(realPath), realPath);
    byPath.delete(key);
    byPath.set(key, font);
    if (byPath.size > MAX_FILES) byPath.delete(byPath.keys().next().value!);
    return font;
  });
}

function projectFile(path: string, what: string): Uint8Array {
  try {
    return _readFile(path, what);
  } catch (error) {
    throw isNotFoundError(error) ? noFontFile(path) : error;
  }
}

/** People also try the names of fonts that are installed. */
const noFontFile = (path: string) =>
  new CodedError(
    'ENOENT',
    `no font file ${_repr(path)}: copy the font into the project and give its path, such as "fonts/label.ttf"`,
  );

function fontOf(owner: object, bytes: Uint8Array, name: string): Font {
  return byBytes.getOrInsertComputed(owner, () => new Font(bytes, name));
}

function fromHome(path: string): string {
  if (!/^~(?=$|[/\\])/.test(path)) return path;
  return process.getBuiltinModule('node:os').homedir() + path.slice(1);
}

/** A font that was read. Its measures are in font units. */
export class Font {
  /** What it calls itself, such as "Open Sans Bold". */
  readonly name: string | null;
  readonly unitsPerEm: number;
  /** The height of capital letters. */
  readonly capHeight: number;
  readonly #characters: CharacterMap;
  readonly #outlines: OutlineReader;
  readonly #advances: TableView;
  readonly #advanceCount: number;
  readonly #tables: FontTables;
  #kerning: _Kerning | undefined;

  constructor(data: Uint8Array, label: string) {
    const tables = _readTables(data, label);
    const table = (tag: string) => {
      const bytes = tables.get(tag);
      if (bytes) return new TableView(bytes);
      throw new FontError(`${label}: the font has no ${_repr(tag.trim())} table`);
    };
    const head = table('head');
    this.#tables = tables;
    this.name = _fontName(tables.get('name'));
    this.unitsPerEm = head.u16(18);
    this.#characters = _readCmap(table('cmap').bytes);
    this.#advances = table('hmtx');
    this.#advanceCount = table('hhea').u16(34);
    if (tables.has('CFF2')) this.#outlines = cff2Outlines(table('CFF2'));
    else if (tables.has('CFF ')) this.#outlines = cffOutlines(table('CFF '));
    else this.#outlines = truetypeOutlines(table('glyf'), table('loca'), head.i16(50) === 1);
    this.capHeight = this.#readCapHeight();
  }

  /** The glyph of a character, or 0, which stands for all that the font lacks. */
  glyphIndex(character: string): number {
    const code = character.codePointAt(0);
    if (code === undefined) return 0;
    // Symbol fonts have their characters at 0xF000.
    const symbol = this.#characters.has(-1) ? this.#characters.get(0xf000 + code) : undefined;
    return this.#characters.get(code) ?? symbol ?? 0;
  }

  /** How far the next glyph stands from this one. */
  advance(glyph: number): number {
    const last = this.#advanceCount - 1; // the glyphs after it are as wide
    return last < 0 ? 0 : this.#advances.u16(4 * Math.min(glyph, last));
  }

  /** A plain font file, whatever the font was read from. */
  get file(): Uint8Array {
    return joinTables(this.#tables);
  }

  kerning(left: number, right: number): PairAdjustment {
    this.#kerning ??= new _Kerning(this.#tables.get('GPOS'), this.#tables.get('kern'));
    return this.#kerning.pair(left, right);
  }

  /** The closed contours that a glyph is drawn with. */
  outline(glyph: number): Contour[] {
    return this.#outlines(glyph);
  }

  #readCapHeight(): number {
    const measures = this.#tables.get('OS/2');
    const told = measures && measures.length >= 90 ? new TableView(measures).i16(88) : 0;
    if (told > 0) return told;
    const heights = this.outline(this.glyphIndex('H'))
      .flat(2)
      .map(([, y]) => y);
    const drawn = heights.reduce((most, y) => Math.max(most, y), 0);
    return drawn > 0 ? drawn : 0.7 * this.unitsPerEm;
  }
}
