// Numbers that JSON carries as text are compared digit by digit: binary64 would merge neighbours.

export function isDecimalText(text: string): boolean {
  return /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/.test(text);
}

export function isIntegerText(text: string): boolean {
  return /^-?(?:0|[1-9]\d*)$/.test(text);
}

/** Negative, zero or positive, like the comparing function of a sort. */
export function compareDecimals(first: string, second: string): number {
  const [one, other] = [partsOf(first), partsOf(second)];
  if (one.isNegative !== other.isNegative) return one.isNegative ? -1 : 1;
  const order =
    one.whole.length - other.whole.length ||
    compareTexts(one.whole, other.whole) ||
    compareTexts(one.fraction, other.fraction);
  return one.isNegative ? -order : order;
}

const MAX_DIVIDED_CHARACTERS = 1_000; // a division of millions of digits takes seconds

/** Longer numbers than anybody measures count as no multiples. */
export function isDecimalMultiple(text: string, step: string): boolean {
  if (text.length + step.length > MAX_DIVIDED_CHARACTERS) return false;
  const [value, divisor] = [partsOf(text), partsOf(step)];
  const places = Math.max(value.fraction.length, divisor.fraction.length);
  return scaled(value, places) % scaled(divisor, places) === 0n;
}

interface DecimalParts {
  isNegative: boolean;
  whole: string;
  /**
   * The digits after the point, without the zeros at their end, so that the order of the texts is that of the numbers.
   */
  fraction: string;
}

function partsOf(text: string): DecimalParts {
  const [whole = '', fraction = ''] = text.replace('-', '').split('.');
  const digits = fraction.slice(0, lengthWithoutZeros(fraction));
  const isZero = whole === '0' && digits === '';
  return { isNegative: text.startsWith('-') && !isZero, whole, fraction: digits };
}

function lengthWithoutZeros(digits: string): number {
  let length = digits.length;
  while (digits[length - 1] === '0') length -= 1;
  return length;
}

function compareTexts(first: string, second: string): number {
  return first === second ? 0 : first < second ? -1 : 1;
}

function scaled({ whole, fraction }: DecimalParts, places: number): bigint {
  return BigInt(whole + fraction.padEnd(places, '0'));
}
