const SPACE = 32;
const LINE_FEED = 10;
const MINUS = 45;
const PLUS = 43;
export const COMMA = 44;
export const POINT = 46;
const ZERO = 48;
const LOWER_CASE = 32; // the bit that "E" lacks and "e" has
const E = 101;

const decoder = new TextDecoder();

/**
 * Reads words and numbers of a text without making strings of its numbers: a million triangles are written as ten
 * million of them.
 */
export class TextScanner {
  readonly bytes: Uint8Array;
  at: number;
  end: number;
  /** What numbers may have in place of a point. */
  otherPoint = POINT;

  constructor(bytes: Uint8Array, at = 0, end = bytes.length) {
    this.bytes = bytes;
    this.at = at;
    this.end = end;
  }

  /** Skips spaces, and line ends too unless they count. Tells whether anything follows. */
  skipSpace(acrossLines = true): boolean {
    const { bytes, end } = this;
    for (; this.at < end && bytes[this.at]! <= SPACE; this.at += 1) {
      if (bytes[this.at] === LINE_FEED && !acrossLines) return false;
    }
    return this.at < end;
  }

  /** The next word, or an empty one at the end. */
  word(acrossLines = true): string {
    if (!this.skipSpace(acrossLines)) return '';
    const { bytes, end } = this;
    const start = this.at;
    let word = ''; // a decoder takes ten times as long for a few letters
    let isAscii = true;
    for (; this.at < end && bytes[this.at]! > SPACE; this.at += 1) {
      word += String.fromCharCode(bytes[this.at]!);
      isAscii &&= bytes[this.at]! < 128;
    }
    return isAscii ? word : decoder.decode(bytes.subarray(start, this.at));
  }

  /** What is left of the line, without the space around it. */
  restOfLine(): string {
    const start = this.at;
    this.at = this.#lineEnd();
    return decoder.decode(this.bytes.subarray(start, this.at)).trim();
  }

  /** Goes to the start of the next line. */
  skipLine(): void {
    this.at = Math.min(this.#lineEnd() + 1, this.end);
  }

  #lineEnd(): number {
    const lineEnd = this.bytes.indexOf(LINE_FEED, this.at);
    return lineEnd < 0 || lineEnd > this.end ? this.end : lineEnd;
  }

  /** The next number, or NaN where there is none. What follows it directly, such as a slash, is left. */
  number(acrossLines = true): number {
    if (!this.skipSpace(acrossLines)) return NaN;
    const { bytes, end } = this;
    const start = this.at;
    let at = start;
    const isNegative = bytes[at] === MINUS;
    if (isNegative || bytes[at] === PLUS) at += 1;

    let digits = 0; // the number without its point
    let count = 0;
    let exponent = 0;
    for (let isFraction = false; at < end; at += 1) {
      const digit = bytes[at]! - ZERO;
      if (digit >= 0 && digit <= 9) {
        digits = digits * 10 + digit;
        count += 1;
        if (isFraction) exponent -= 1;
      } else if ((bytes[at] === POINT || bytes[at] === this.otherPoint) && !isFraction) {
        isFraction = true;
      } else {
        break;
      }
    }
    if (count === 0) return this.#wordAsNumber();
    if (at < end && (bytes[at]! | LOWER_CASE) === E) {
      const power = new TextScanner(bytes, at + 1, end);
      const value = power.number(false);
      if (Number.isInteger(value)) {
        exponent += value;
        at = power.at;
      }
    }
    this.at = at;
    // Up to these bounds, both numbers and the result of the one operation on them are exact.
    if (digits > Number.MAX_SAFE_INTEGER || Math.abs(exponent) > 22) {
      return Number(decoder.decode(bytes.subarray(start, at)).replace(',', '.'));
    }
    const size = exponent < 0 ? digits / powersOfTen[-exponent]! : digits * powersOfTen[exponent]!;
    return isNegative ? -size : size;
  }

  /** "nan" and "inf", which some programs write. Anything else is left where it is. */
  #wordAsNumber(): number {
    const start = this.at;
    const word = this.word();
    if (!/^[+-]?(?:nan|inf|infinity)$/i.test(word)) this.at = start;
    return NaN;
  }
}

const powersOfTen = Array.from({ length: 23 }, (_, exponent) => 10 ** exponent);
