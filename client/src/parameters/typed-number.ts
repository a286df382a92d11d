import { convert, createQuantity, parseInput } from '@zorlen/units';

const { locale } = new Intl.NumberFormat().resolvedOptions();
/** Some languages have digits of their own, which can't be typed everywhere. */
const ownLocale = new Intl.Locale(locale, { numberingSystem: 'latn' }).toString();
const numbers = new Intl.NumberFormat(ownLocale, {
  useGrouping: false,
  maximumSignificantDigits: 10, // a micrometre of a kilometre, but no errors of conversions
});

/** Writes a number as people do where this one lives. */
export function showNumber(value: number): string {
  return numbers.format(value);
}

/** Writes a unit as people do. */
export function showUnit(code: string): string {
  return Object.keys(codes).find((written) => codes[written] === code) ?? code;
}

export interface TypedNumber {
  readonly value: number;
  readonly unit: string;
}

/** Reads "25", "2.5 cm" or "2 1/2 in", or gives nothing. A bare number is in the expected unit. */
export function readNumber(
  text: string,
  expectedUnit: string,
  typedLocale = ownLocale,
): TypedNumber | undefined {
  const typed = withoutMixedNumber(text).replace(
    /[^\d\s.,/]+\s*$/,
    (written) => codes[written.trim()] ?? written,
  );
  // A single point is that of a decimal, as in code, also where "0.125" could be read as 125. A single comma is one
  // wherever it doesn't set off three digits.
  const inCode = typed.replace(/^([^.,]*),(?!\d{3}(?!\d))([^.,]*)$/, '$1.$2');
  const isAsInCode = /^[^.,]*\.[^.,]*$/.test(inCode);
  for (const locale of isAsInCode ? ['en'] : [typedLocale, 'en']) {
    const read = parseInput({ text: inCode, expectedUnit, locale });
    if (read.status !== 'success') continue;
    const { quantity, consumedUnit } = read.value;
    return { value: Number(quantity.value), unit: consumedUnit };
  }
  return undefined;
}

/** The millimetres of a length, or nothing for what is none. */
export function millimetresOf({ value, unit }: TypedNumber): number | undefined {
  const quantity = createQuantity({ value, unit });
  if (quantity.status !== 'success') return undefined;
  const converted = convert({ quantity: quantity.value, to: 'mm' });
  return converted.status === 'success' ? Number(converted.value.value) : undefined;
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
};
