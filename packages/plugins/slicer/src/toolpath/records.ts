import { CodedError } from '@zorlen/core';

export class ToolpathParseError extends CodedError {
  declare readonly code: 'TOOLPATH_INVALID_RECORD' | 'TOOLPATH_UNINITIALIZED_MOTION';
  /** The number of the line at fault, from 1. */
  readonly record: number;

  constructor(code: ToolpathParseError['code'], record: number, problem: string) {
    super(code, `Record ${record} ${problem}`);
    this.record = record;
  }
}

export function invalidRecord(record: number, problem: string): ToolpathParseError {
  return new ToolpathParseError('TOOLPATH_INVALID_RECORD', record, problem);
}

/** Numbers by letter; undefined for a letter without a number. */
export type Words = Partial<Record<string, number | undefined>>;

const wordPattern = /^[A-Z](?:[-+]?(?:\d+(?:\.\d*)?|\.\d+))?$/i;
/** "X5Y98F9000", and "XY" after G28 */
const joinedPattern = /^(?:[A-Z][-+]?(?:\d+(?:\.\d*)?|\.\d+)|[XYZE])+$/i;
const BLANK = 0x20;

export function readWords(tail: string, record: number): Words {
  const words: Words = {};
  for (let start = 0; start < tail.length;) {
    if (tail.charCodeAt(start) <= BLANK) {
      start += 1;
      continue;
    }
    let end = start + 1;
    while (end < tail.length && tail.charCodeAt(end) > BLANK) end += 1;
    const letter = tail[start]!.toUpperCase();
    const value = end === start + 1 ? undefined : readDecimal(tail, start + 1, end);
    // The pattern costs more than all the rest, so it only looks at what isn't plain.
    const isPlain = letter >= 'A' && letter <= 'Z' && !Number.isNaN(value);
    const token = isPlain ? '' : tail.slice(start, end);
    if (!isPlain && joinedPattern.test(token)) {
      for (const [word] of token.matchAll(/[A-Z][^A-Z]*/gi)) {
        words[word[0]!.toUpperCase()] = word.length > 1 ? Number(word.slice(1)) : undefined;
      }
      start = end;
      continue;
    }
    if (!isPlain && !(wordPattern.test(token) && Number.isFinite(Number(token.slice(1))))) {
      throw invalidRecord(record, `carries the unsupported word "${token}".`);
    }
    words[letter] = isPlain ? value : Number(token.slice(1));
    start = end;
  }
  return words;
}

/** Up to this many digits, the quotient of two whole numbers is the nearest number to the text. */
const EXACT_DIGITS = 15;

/** A number such as "-12.345", or NaN for whatever is written in another way. */
function readDecimal(text: string, start: number, end: number): number {
  const isNegative = text.charCodeAt(start) === 0x2d;
  let digits = 0;
  let unit = 1;
  let count = 0;
  let hasPoint = false;
  for (let index = isNegative ? start + 1 : start; index < end; index += 1) {
    const code = text.charCodeAt(index);
    if (code === 0x2e && !hasPoint) {
      hasPoint = true;
      continue;
    }
    if (code < 0x30 || code > 0x39) return NaN;
    digits = digits * 10 + (code - 0x30);
    count += 1;
    if (hasPoint) unit *= 10;
  }
  if (count === 0 || count > EXACT_DIGITS) return NaN;
  return (isNegative ? -digits : digits) / unit;
}
