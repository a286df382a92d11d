// Numbers as text files have them. Every digit is part of the formats that use these forms, so that a file comes out
// the same wherever it is written.

const BIAS = 1075;

interface Digits {
  /** Significant decimal digits. */
  readonly digits: string;
  /** The power of ten of the first digit. */
  readonly exponent: number;
}

/** The whole decimal expansion of a positive finite value, without trailing zeros. */
export function _exactDigits(value: number): Digits {
  const { significand, exponent } = splitBits(value);
  // A fraction of 2^-n has n decimals: m / 2^n is m * 5^n / 10^n.
  const whole =
    exponent >= 0 ? significand << BigInt(exponent) : significand * 5n ** BigInt(-exponent);
  const text = whole.toString();
  return {
    digits: text.replace(/0+$/, ''),
    exponent: text.length - 1 - Math.max(0, -exponent),
  };
}

const bytes = new DataView(new ArrayBuffer(8));

/** How many binary digits a positive finite value has behind the point. Asked for each number that is written. */
export function _fractionBits(value: number): number {
  bytes.setFloat64(0, value);
  const high = bytes.getUint32(0);
  const low = bytes.getUint32(4);
  const biased = high >>> 20;
  const fractionHigh = high & 0xfffff;
  const exponent = biased === 0 ? 1 - BIAS : biased - BIAS;
  if (low !== 0) return Math.max(0, -(exponent + trailingZeros(low)));
  const zeros = fractionHigh === 0 ? 52 : 32 + trailingZeros(fractionHigh);
  return Math.max(0, -(exponent + zeros));
}

function trailingZeros(word: number): number {
  return 31 - Math.clz32(word & -word);
}

/** The value is `significand * 2 ** exponent`. */
function splitBits(value: number): { readonly significand: bigint; readonly exponent: number } {
  bytes.setFloat64(0, value);
  const bits = bytes.getBigUint64(0);
  const biased = Number((bits >> 52n) & 0x7ffn);
  const fraction = bits & 0xfffffffffffffn;
  return biased === 0
    ? { significand: fraction, exponent: 1 - BIAS }
    : { significand: fraction + 2n ** 52n, exponent: biased - BIAS };
}

/** A positive finite value with so many significant digits. What lies exactly between two goes up. */
export function _digitsRoundedUp(value: number, count: number): Digits {
  const [mantissa, power] = value.toExponential(count - 1).split('e') as [string, string];
  return { digits: mantissa.replace('.', ''), exponent: Number(power) };
}

/** A positive finite value with so many significant digits. What lies exactly between two goes to the even one. */
export function _roundedDigits(value: number, count: number): Digits {
  const rounded = _digitsRoundedUp(value, count);
  return isPossiblyBetween(value, count, rounded.exponent) ? roundExactly(value, count) : rounded;
}

/** The platform rounds such values up. Few have the one digit more that makes them: all others needn't be unfolded. */
function isPossiblyBetween(value: number, count: number, exponent: number): boolean {
  const bits = _fractionBits(value);
  if (bits === 0) return value >= 10 ** count;
  return count - bits === exponent || count - bits === exponent - 1; // rounding may have added a digit
}

function roundExactly(value: number, count: number): Digits {
  const { digits, exponent } = _exactDigits(value);
  if (digits.length <= count) return { digits: digits.padEnd(count, '0'), exponent };
  const kept = digits.slice(0, count);
  const rest = digits.slice(count);
  const isOdd = Number(kept.at(-1)) % 2 === 1;
  const isUp = rest[0] === '5' && rest.length === 1 ? isOdd : rest[0]! >= '5';
  if (!isUp) return { digits: kept, exponent };
  const raised = String(BigInt(kept) + 1n);
  return raised.length > count
    ? { digits: raised.slice(0, count), exponent: exponent + 1 }
    : { digits: raised, exponent };
}

/** The text with one digit before the point and an exponent: "5.000000e-01". */
export function _exponentText(value: number, decimals = 6): string {
  if (!Number.isFinite(value)) return specialText(value);
  const sign = signOf(value);
  if (value === 0) return `${sign}${withPoint('0', '0'.repeat(decimals))}e+00`;
  const { digits, exponent } = _roundedDigits(Math.abs(value), decimals + 1);
  return sign + withPoint(digits[0]!, digits.slice(1)) + exponentSuffix(exponent);
}

/** The text with at most so many significant digits, and an exponent only for the very large and small: "0.0001", "1e-05". */
export function _generalText(value: number, precision = 6, round = _roundedDigits): string {
  if (!Number.isFinite(value)) return specialText(value);
  const sign = signOf(value);
  if (value === 0) return `${sign}0`;
  const count = Math.max(precision, 1);
  const { digits, exponent } = round(Math.abs(value), count);
  const wanted = digits.replace(/0+$/, '');
  if (exponent < -4 || exponent >= count) {
    return sign + withPoint(wanted[0]!, wanted.slice(1)) + exponentSuffix(exponent);
  }
  if (exponent < 0) return `${sign}0.${'0'.repeat(-exponent - 1)}${wanted}`;
  return sign + withPoint(digits.slice(0, exponent + 1), wanted.slice(exponent + 1));
}

/** The text with the fewest digits that read back to the same number, and always as a fraction: "0.1", "123.0". */
export function _shortestText(value: number): string {
  if (!Number.isFinite(value)) return specialText(value);
  const sign = signOf(value);
  if (value === 0) return `${sign}0.0`;
  const [mantissa, power] = Math.abs(value).toExponential().split('e') as [string, string];
  const digits = mantissa.replace('.', '');
  const point = Number(power) + 1;
  if (point <= -4 || point > 16) {
    return sign + withPoint(digits[0]!, digits.slice(1)) + exponentSuffix(point - 1);
  }
  if (point <= 0) return `${sign}0.${'0'.repeat(-point)}${digits}`;
  if (point >= digits.length) return `${sign}${digits.padEnd(point, '0')}.0`;
  return `${sign}${digits.slice(0, point)}.${digits.slice(point)}`;
}

function signOf(value: number): string {
  return value < 0 || Object.is(value, -0) ? '-' : '';
}

function withPoint(whole: string, decimals: string): string {
  return decimals === '' ? whole : `${whole}.${decimals}`;
}

function exponentSuffix(exponent: number): string {
  const digits = String(Math.abs(exponent)).padStart(2, '0');
  return `e${exponent < 0 ? '-' : '+'}${digits}`;
}

function specialText(value: number): string {
  if (Number.isNaN(value)) return 'nan';
  return value > 0 ? 'inf' : '-inf';
}

const NUMBER_WORD =
  /^[+-]?(?:(?:\d(?:_?\d)*(?:\.(?:\d(?:_?\d)*)?)?|\.\d(?:_?\d)*)(?:e[+-]?\d(?:_?\d)*)?|inf|infinity|nan)$/i;

/** Reads a number as text files have it. */
export function _float(word: string): number {
  if (!NUMBER_WORD.test(word)) {
    throw new RangeError(`could not convert string to float: '${word}'`);
  }
  const text = word.toLowerCase().replace(/^\+/, '');
  if (/inf(?:inity)?$/.test(text)) return text.startsWith('-') ? -Infinity : Infinity;
  return text.endsWith('nan') ? Number.NaN : Number(text.replaceAll('_', ''));
}
