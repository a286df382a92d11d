import { convert, createQuantity, parseInput, unitSpelled } from '@zorlen/units';

const { locale } = new Intl.NumberFormat().resolvedOptions();
/** Some languages have digits of their own, which can't be typed everywhere. */
const ownLocale = new Intl.Locale(locale, { numberingSystem: 'latn' }).toString();
const numbers = new Intl.NumberFormat(ownLocale, {
  useGrouping: false,
  maximumSignificantDigits: 10, // a micrometre of a kilometre, but no errors of conversions
});

/**
 * Writes a number as people do where this one lives. In another unit than its own, a length is told to a hundredth of a
 * millimetre.
 */
export function showNumber(value: number, { unit, inputUnit = unit }: ShownUnits = {}): string {
  if (unit === undefined || inputUnit === undefined || unit === inputUnit)
    return numbers.format(value);
  const converted = convertNumber({ value, unit }, inputUnit);
  const precision = convertNumber({ value: 0.01, unit: 'mm' }, inputUnit);
  if (converted === undefined || precision === undefined) return numbers.format(value);
  return numbers.format(nearestMultiple(converted, 10 ** Math.round(Math.log10(precision))));
}

interface ShownUnits {
  /** That of the number. */
  readonly unit?: string | undefined;
  /** That in which it is written. */
  readonly inputUnit?: string | undefined;
}

/** Writes a unit as people do. */
export function showUnit(code: string): string {
  return Object.keys(codes).find((written) => codes[written] === code) ?? code;
}

export interface TypedNumber {
  readonly value: number;
  readonly unit: string;
}

interface ReadingOptions {
  /** Thousands are likelier than decimals, as for whole numbers and turns a minute. */
  readonly expectsThousands?: boolean;
  readonly locale?: string;
}

/** Reads "25", "2.5 cm" or "2 1/2 in", or says what is wrong: a number is never taken for another one. */
export function readNumber(
  text: string,
  expectedUnit: string,
  { expectsThousands = false, locale = ownLocale }: ReadingOptions = {},
): TypedNumber | Problem {
  if (!text.trim()) return { problem: 'There has to be a number here.' };
  const isAngle = expectedUnit === 'deg' || expectedUnit === 'rad';
  const typed = withoutMixedNumber(inPlainSigns(text)).replace(
    /([^\d\s.,/]+)\.?\s*$/,
    (written, unit: string) =>
      (isAngle ? undefined : lengthMarks[unit]) ??
      codes[unit] ??
      unitSpelled(unit)?.code ??
      written,
  );
  const meanings = twoMeaningsOf(typed, { expectsThousands, locale });
  if (meanings) return { problem: `Is this ${meanings.join(' or ')}? Please write it so.` };
  const inCode = typed.replace(/^([^.,]*),(\d*)(?![\d.,])/, '$1.$2');
  const unit = codes[expectedUnit] ?? expectedUnit;
  const isAsInCode = /^[^.,]*\.\d*(?![\d.,])/.test(inCode);
  for (const aLocale of isAsInCode ? ['en', locale] : [locale, 'en', 'de']) {
    const read = parseInput({ text: inCode, expectedUnit: unit, locale: aLocale });
    if (read.status !== 'success') continue;
    const { quantity, consumedUnit } = read.value;
    return { value: Number(quantity.value), unit: consumedUnit };
  }
  const isLength = convertNumber({ value: 1, unit }, 'mm') !== undefined;
  const hint = isLength && /\d/.test(text) ? ' Write it like “2.5 cm” or “1/2 in”.' : '';
  return { problem: `Qiv can’t read “${text}” as a number.${hint}` };
}

interface Problem {
  readonly problem: string;
}

/**
 * A single point or comma before three digits may set off decimals or thousands. Many browsers speak English on the
 * computer of somebody who writes 3,175 for a bit more than 3. A point stays that of a decimal where thousands aren't
 * expected, since data sheets have 3.175 in every language.
 */
function twoMeaningsOf(
  typed: string,
  { expectsThousands, locale }: Required<ReadingOptions>,
): readonly string[] | undefined {
  const [, whole, sign, decimals = ''] =
    /^\s*([+-]?[1-9]\d{0,2})([.,])(\d{3})(?![\d.,])/.exec(typed) ?? [];
  if (sign === undefined) return undefined;
  const isDecimal = sign === '.' || new Intl.NumberFormat(locale).format(0.5).includes(',');
  // Who means 3.175 could only type it again.
  if (isDecimal && !(expectsThousands && decimals.endsWith('0'))) return undefined;
  return [`${whole}.${decimals}`, `${whole}${decimals}`].map((text) => showNumber(Number(text)));
}

/** Japanese keyboards type "０．２", and printed numbers have a minus of their own and spaces between thousands. */
function inPlainSigns(text: string): string {
  return text
    .replace(/[！-～]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0))
    .replace(/\p{Cf}/gu, '') // some languages have invisible marks of direction around a sign
    .replace('−', '-')
    .replace(/[¼-¾⅐-⅞]/, (part) => ` ${part.normalize('NFKC').replace('⁄', '/')}`) // "1½"
    .replace(/^\s*[+-]?\d{1,3}(?:\s\d{3})+(?!\d)/, (number) => number.replace(/\s/g, ''));
}

/** The number in another unit, or nothing where that one is for something else. */
export function convertNumber({ value, unit }: TypedNumber, to: string): number | undefined {
  const quantity = createQuantity({ value, unit });
  if (quantity.status !== 'success') return undefined;
  const converted = convert({ quantity: quantity.value, to });
  return converted.status === 'success' ? Number(converted.value.value) : undefined;
}

export function nearestMultiple(value: number, step: number): number {
  const multiple = Math.round(value / step) * step;
  return Number(multiple.toFixed(12)); // 3 * 0.1 is 0.30000000000000004
}

/** "2 1/2 in" is read as "2.5 in". */
function withoutMixedNumber(text: string): string {
  return text.replace(
    /^\s*([+-]?)(\d+)[\s-]+(\d+)\/([1-9]\d*)/,
    (_, sign: string, whole, part, of) => sign + String(Number(whole) + Number(part) / Number(of)),
  );
}

/** Units as people write them, where their codes are others. The first one of several is shown. */
const codes: Readonly<Record<string, string>> = {
  in: '[in_i]',
  inch: '[in_i]',
  '"': '[in_i]',
  '″': '[in_i]',
  ft: '[ft_i]',
  '°': 'deg',
  '°C': 'Cel',
  µm: 'um',
  μm: 'um',
  yd: '[yd_i]',
  º: 'deg',
  '˚': 'deg',
  degree: 'deg',
  Grad: 'deg', // German, and else a billion radians
  pc: 'pieces', // which is no unit, and else a parsec
};

/** What stands for lengths behind a number, unless it is an angle. Phones and word processors write them in their own way. */
const lengthMarks: Readonly<Record<string, string>> = {
  "''": '[in_i]',
  '”': '[in_i]',
  '“': '[in_i]',
  "'": '[ft_i]',
  '’': '[ft_i]',
  '′': '[ft_i]',
  foot: '[ft_i]',
};
