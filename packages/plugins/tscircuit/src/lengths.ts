import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { CircuitComponent } from '../libraries/index.js';
import type { CircuitElement } from './circuit-json.ts';
import { warningOf } from './quantities.ts';

/** Whether a property is a length, as "pcbX", "holeDiameter" and "solderMaskMarginTop" are, but not "pulseWidth" and "wavelength". */
const isLength = (name: string) =>
  /^[xyz]$|[XYZ]$/.test(name) ||
  /(?:(?<!pulse)width|height|(?<!wave)length|depth|radius|diameter|thickness|gap|pitch|clearance|spacing|pullback|size|(?:margin|padding|offset)[A-Z]?\w*)$/i.test(
    name,
  );

/**
 * The compiler reads a number up to the first sign that it doesn't know, and a unit that it doesn't know as millimetres:
 * "12,5mm" would be 12 mm, "1/4in" an inch, and 5" as long as 5 mm. Of places in other units, such as "0.25in", it says
 * that they are invalid.
 */
export function readableLengths(properties: PlainRecord): PlainRecord {
  return Object.fromEntries(
    Object.entries(properties).flatMap(([name, value]) => {
      const readable = isLength(name) ? readableLength(value) : readableMembers(value);
      return readable === value ? [] : [[name, readable]];
    }),
  );
}

/** The points of an outline, and styles, hold lengths, too. The elements within an element have been read before. */
function readableMembers(value: unknown): unknown {
  if (Array.isArray(value)) {
    const members = value.map(readableMembers);
    return members.some((member, index) => member !== value[index]) ? members : value;
  }
  if (!isPlainRecord(value) || '$$typeof' in value) return value;
  const changed = readableLengths(value);
  return Object.keys(changed).length > 0 ? { ...value, ...changed } : value;
}

function readableLength(value: unknown): unknown {
  if (typeof value !== 'string' || /^[-+]?[\d.]+(?:mm)?$/.test(value)) return value;
  const [, sign, whole, part, of, written = ''] = number.exec(withPlainFraction(value)) ?? [];
  const unit = written && unitBySpelling.get(written.toLowerCase().replace(/\.$/, ''));
  const isNumber = whole !== undefined || part !== undefined;
  // In "1,000", the comma may part thousands, but not in "0,254".
  if (!isNumber || unit === undefined || /^[1-9]\d*,\d{3}/.test(whole ?? '')) return value;
  const sum = Number(whole?.replace(',', '.') ?? 0) + (part ? Number(part) / Number(of) : 0);
  return unit === '' ? `${sign}${sum}` : `${sign}${sum * unit}mm`;
}

/** What the compiler reads as it is meant. */
const readable = /^\s*[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?\s*(?:[cdkmnuµμ]?m|in|ft|yd|mil)?\s*$/;

/** "12,5mm", "1/4 in" and "1 1/2 in" */
const number =
  /^\s*([+-]?)(?:(\d*[.,]?\d+)(?![\d/]))?(?:[\s-]*(\d+)\/([1-9]\d*))?\s*([^\d\s]*)\s*$/;

const withPlainFraction = (text: string) =>
  text.replace(/[¼-¾⅐-⅞]/, (sign) => ` ${sign.normalize('NFKC').replace('⁄', '/')}`);

const units: readonly [millimetres: number, spellings: readonly string[]][] = [
  [1, ['mm', 'millimeter', 'millimeters', 'millimetre', 'millimetres']],
  [10, ['cm', 'centimeter', 'centimeters', 'centimetre', 'centimetres']],
  [1000, ['m', 'meter', 'meters', 'metre', 'metres']],
  [0.001, ['um', 'µm', 'μm', 'micron', 'microns']],
  [25.4, ['in', 'inch', 'inches', '"', '”', '″', "''"]],
  [304.8, ['ft', 'foot', 'feet', "'", '’', '′']],
  [0.0254, ['mil', 'mils', 'thou']],
];
const unitBySpelling: ReadonlyMap<string, number> = new Map(
  units.flatMap(([unit, words]) => words.map((word) => [word, unit] as const)),
);

/** Tells of lengths that begin with a number and can't be read: the compiler takes "5.08mm pitch" and "5' 6" for others. */
export function warnOfLengths(components: readonly CircuitComponent[]): CircuitElement[] {
  return components.flatMap((component) =>
    Object.entries(component.props ?? {})
      .filter(([name]) => isLength(name))
      .filter(
        ([, value]) => typeof value === 'string' && /^\W*\d/.test(value) && !readable.test(value),
      )
      .map(([name, value]) =>
        warningOf(
          component,
          name,
          `a ${name} that can't be read: "${String(value)}". Write only a number and its unit, such as "12.5mm" or "0.25in".`,
        ),
      ),
  );
}
