import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { sha256Hex } from '@zorlen/core';
import { nameOf, parseFont, type Font } from './font-file.ts';

/** Has the letters of a family that models name, in the measures that it has itself. */
interface OwnFamily {
  readonly name: string;
  readonly folder: string;
  /** What else goes by its measures. */
  readonly names: RegExp;
  /** Where letters stand one above the other, as a part of an em. */
  readonly lineHeight: number;
}

const sans: OwnFamily = {
  name: 'Liberation Sans',
  folder: 'arimo',
  names: /^$|^(?:liberation ?sans|arimo|arial|helvetica|sans)\b/i,
  lineHeight: 1922 / 2048,
};

const ownFamilies: readonly OwnFamily[] = [
  sans,
  {
    name: 'Liberation Serif',
    folder: 'tinos',
    names: /^(?:liberation ?serif|tinos|times|serif)\b/i,
    lineHeight: 1862 / 2048,
  },
  {
    name: 'Liberation Mono',
    folder: 'cousine',
    names: /^(?:liberation ?mono|cousine|courier|mono|monospace)\b/i,
    lineHeight: 1641 / 2048,
  },
];

const ownStyles: Readonly<Record<string, string>> = {
  Regular: '400Regular',
  Italic: '400Regular_Italic',
  Bold: '700Bold',
  'Bold Italic': '700Bold_Italic',
};

/** What may follow a family's name without telling of other letters. "Arial Black" and "Arial Narrow" are other fonts. */
const sameLetters =
  /\b(?:new|roman|serif|unicode|mt|ms|ps|regular|bold|italic|oblique|bolditalic)(?:mt)?\b/gi;

const ownFonts = new Map<string, Font>();

export interface FoundFont {
  /** Tells it from all others. */
  readonly id: string;
  readonly family: string;
  readonly style: string;
  /** Nothing that is there has the name, and this one stands in for it. */
  readonly isSubstitute: boolean;
  /** Where letters stand one above the other, as a part of an em. */
  readonly lineHeight: number;
  read(): Font;
}

/** Fonts of the project as they were last read, by the digests of their files. */
export type ParsedFonts = Map<string, Font>;

/** The fonts that a model may write with: those of the language, and those whose files it uses. */
export class FontBook {
  readonly #parsed: ParsedFonts;
  readonly #added: FoundFont[] = [];

  constructor(parsed: ParsedFonts) {
    this.#parsed = parsed;
  }

  /** Takes a file of the project. Throws where it is no font that can be read. */
  add(file: Uint8Array): void {
    const id = sha256Hex(file);
    const font = this.#parsed.getOrInsertComputed(id, () => parseFont(file));
    this.#added.push({
      id,
      family: nameOf(font, 'preferredFamily', 'fontFamily') ?? '',
      style: nameOf(font, 'preferredSubfamily', 'fontSubfamily') ?? 'Regular',
      isSubstitute: false,
      lineHeight: lineHeightOf(font),
      read: () => font,
    });
  }

  /** What models call the fonts of the project. */
  get addedNames(): readonly string[] {
    return this.#added.map(({ family, style }) => `${family}:style=${style}`);
  }

  /** Takes names such as "Liberation Sans:style=Bold Italic". */
  find(name: string): FoundFont {
    const family = plainName(name.split(':')[0]!);
    const style = /:\s*style\s*=\s*([^:]*)/i.exec(name)?.[1] ?? '';
    return this.#findAdded(family, plainName(style)) ?? findOwn(name);
  }

  #findAdded(family: string, style: string): FoundFont | undefined {
    // Some names have the style in them: "Open Sans Light".
    const full = ({ family: own, style: ownStyle }: FoundFont) => plainName(`${own} ${ownStyle}`);
    const sameName = this.#added.find((font) => full(font) === `${family}${style}`);
    const sameFamily = this.#added.filter((font) => plainName(font.family) === family);
    const regular = sameFamily.find((font) => /^(?:regular|book|normal)$/i.test(font.style));
    return sameName ?? (style === '' ? regular : undefined) ?? sameFamily[0];
  }
}

function lineHeightOf({ ascender, descender, unitsPerEm, tables: { os2 } }: Font): number {
  const height = os2 ? os2.sTypoAscender - os2.sTypoDescender : ascender - descender;
  return height / unitsPerEm;
}

function plainName(name: string): string {
  return name.replaceAll(/[\s_-]+/g, '').toLowerCase();
}

function findOwn(name: string): FoundFont {
  const family = name.split(/[:,]/)[0]!.trim();
  const known = ownFamilies.find(({ names }) => names.test(family));
  const { name: found, folder, lineHeight, names } = known ?? sans;
  const rest = family.replace(names, '').replaceAll(sameLetters, '');
  const isBold = /bold|black|heavy/i.test(name);
  const isItalic = /italic|oblique/i.test(name);
  const style = `${isBold ? 'Bold' : ''}${isItalic ? ' Italic' : ''}`.trim() || 'Regular';
  const id = `${folder} ${style}`;
  return {
    id,
    family: found,
    style,
    isSubstitute: known === undefined || /\p{L}/u.test(rest),
    lineHeight,
    read: () => ownFonts.getOrInsertComputed(id, () => readOwnFont(folder, ownStyles[style]!)),
  };
}

function readOwnFont(folder: string, style: string): Font {
  const family = `${folder[0]!.toUpperCase()}${folder.slice(1)}`;
  const url = import.meta.resolve(`@expo-google-fonts/${folder}/${style}/${family}_${style}.ttf`);
  return parseFont(readFileSync(fileURLToPath(url)));
}
