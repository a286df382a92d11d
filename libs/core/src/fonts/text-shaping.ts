import createBidi, { type Bidi, type EmbeddingLevels } from 'bidi-js';
import { Blob, Buffer, BufferFlag, Direction, Face, Feature, Font, shape } from 'harfbuzzjs';
import { joinArabic } from './arabic-forms.ts';

// "harfbuzzjs" needs a wait to load, and models draw texts without one. So it is loaded at the start, in 8 ms.

// The types are those of a module, which the package isn't in Node.js.
const bidi = (createBidi as unknown as () => Bidi)();

/** A letter with its marks, or several that the font draws as one. Lengths are in units of the font. */
export interface ShapedLetter {
  /** How far from here the next one stands. */
  advance: number;
  readonly glyphs: { readonly index: number; readonly x: number; readonly y: number }[];
}

/** What a font was read from. It is asked for its file once, when a line needs it. */
export interface FontSource {
  /** TTF, OTF or TTC. */
  readonly file: Uint8Array;
}

export interface ShapingOptions {
  /** With "rtl", a mixed line begins at the right. With "ltr", Hebrew and Arabic stay as they were typed. */
  readonly direction?: string | undefined;
  readonly kerning?: boolean;
}

const scripts =
  'Arab Beng Deva Gujr Guru Hebr Khmr Knda Laoo Mlym Mong Mymr Nkoo Orya Sinh Syrc Taml Telu Thai Tibt'
    .split(' ')
    .map((name) => `\\p{Script=${name}}`);
const anyOfThem = scripts.join('');

/** Each of these scripts has its own rules. Others need rules only for their marks, unless those are of emoji. */
const needsRules = new RegExp(`[[${anyOfThem}\\p{M}]--[\\p{Me}\\p{Variation_Selector}]]`, 'v');

const partsInOneScript = new RegExp(
  `${scripts.map((own) => `${own}[${own}\\p{Script=Common}\\p{Script=Inherited}]*`).join('|')}|[^${anyOfThem}]+`,
  'gu',
);

/** Each holds a copy of its file. */
const fonts = new WeakMap<FontSource, Font>();
const buffer = new Buffer();

/**
 * The letters of a line from left to right, as the rules of their scripts and of a font have them. Gives nothing for lines
 * such as Latin ones, whose letters just stand side by side: models rely on where their drawing has always put these.
 */
export function shapeLine(
  line: string,
  source: FontSource,
  { direction, kerning = true }: ShapingOptions = {},
): ShapedLetter[] | undefined {
  const isFromRight = embed(line).levels.some((level) => level % 2 === 1);
  if (isFromRight ? direction === 'ltr' : !needsRules.test(line)) return undefined;

  const font = fonts.getOrInsertComputed(source, () => new Font(new Face(new Blob(source.file))));
  const text = joinArabic(line.replaceAll(/[\p{Cc}\u2028\u2029]/gu, ' '), font);
  const embedding = embed(text, direction);
  if (direction === 'rtl' && !isFromRight) embedding.levels.fill(1);
  const order = bidi.getReorderedIndices(text, embedding);
  const features = kerning ? [] : [new Feature('kern', 0)];
  return partsOf(text, embedding)
    .toSorted((one, other) => order.indexOf(one.start) - order.indexOf(other.start))
    .flatMap(({ start, end }) => {
      buffer.reset();
      buffer.setFlags(BufferFlag.REMOVE_DEFAULT_IGNORABLES);
      buffer.addText(text, start, end - start);
      buffer.setDirection(embedding.levels[start]! % 2 === 1 ? Direction.RTL : Direction.LTR);
      buffer.guessSegmentProperties();
      shape(font, buffer, features);
      return lettersOf(buffer);
    });
}

function embed(line: string, direction?: string): EmbeddingLevels {
  // The package takes each half of a long character for a Latin letter.
  const units = line.replaceAll(/[\u{10000}-\u{10ffff}]/gu, (letter) => {
    const type = bidi.getBidiCharTypeName(letter);
    return type === 'R' ? 'אא' : type === 'ON' ? '**' : 'aa';
  });
  return bidi.getEmbeddingLevels(units, direction === 'rtl' ? direction : 'auto');
}

/** Those that run in one direction and are in one script. */
function partsOf(text: string, { levels }: EmbeddingLevels) {
  const starts = new Set(text.matchAll(partsInOneScript).map(({ index }) => index));
  const parts: { readonly start: number; end: number }[] = [];
  for (const [at, level] of levels.entries()) {
    if (starts.has(at) || level !== levels[at - 1]) parts.push({ start: at, end: at });
    parts.at(-1)!.end += 1;
  }
  return parts;
}

function lettersOf(shaped: Buffer): ShapedLetter[] {
  const letters = new Map<number, ShapedLetter>();
  for (const glyph of shaped.getGlyphInfosAndPositions()) {
    const { codepoint: index, cluster, xAdvance = 0, xOffset = 0, yOffset = 0 } = glyph;
    const letter = letters.getOrInsertComputed(cluster, () => ({ advance: 0, glyphs: [] }));
    letter.glyphs.push({ index, x: letter.advance + xOffset, y: yOffset });
    letter.advance += xAdvance;
  }
  return [...letters.values()];
}

/** The letters of a line such as a Latin one as they stand when it runs from the right. */
export function turnLine(line: string): string {
  const turned = Array.from(line).toReversed();
  // What chooses a variant of a letter would now come before it.
  const letters = turned.map((letter) => bidi.getMirroredCharacter(letter) ?? letter);
  return letters.join('').replaceAll(/\p{Variation_Selector}/gu, '');
}
