/*
 * Cuts a source into tokens, one for each call of `next`, so that a caller can stop, read a path
 * as raw text or start at an offset. `next` skips spaces and comments, then tries text, number,
 * name and symbol in that order. `#offset` is the only state that changes: a pattern that matches
 * moves it, and one that fails leaves it. The patterns are shared by all tokenizers, which works
 * because `#match` sets their `lastIndex` before each use.
 */
import { quotedCharacters } from '@zorlen/core/quoted-text';

/** A fault that leaves a source without a meaning, at an offset in its text. */
export class SyntaxFault extends Error {
  /**
   * Counts from the beginning of the text given to the tokenizer, without any base.
   */
  readonly offset: number;

  constructor(message: string, offset: number) {
    super(message);
    this.offset = offset;
  }
}

/**
 * `end` is the offset just behind the token. For a string, `text` is only a quote, and the content
 * is in `value`.
 */
export type Token = {
  readonly start: number;
  readonly end: number;
} & (
  | { readonly kind: 'name'; readonly text: string }
  | { readonly kind: 'number'; readonly text: string; readonly value: number }
  | { readonly kind: 'string'; readonly text: string; readonly value: string }
  | { readonly kind: 'symbol'; readonly text: string }
  | { readonly kind: 'end'; readonly text: '' }
);

export interface Comment {
  readonly start: number;
  readonly end: number;
  /** The comment without the marks around it. */
  readonly text: string;
  readonly isBlock: boolean;
}

/**
 * With the flag `y` a pattern matches exactly at `lastIndex` or not at all, so no character is
 * passed over unseen.
 */
const space = /\s*/y;
/**
 * The lookahead refuses digits with a letter behind them, which leaves "2d" to `name`.
 */
const number = /0[xX][\da-fA-F]+|(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?(?!\w)/y;
const name = /\$?\w+/y; // may begin with a digit, as in "2d"
/**
 * Pairs come first, as the first alternative that fits wins: "<=" would otherwise become "<" and
 * "=".
 */
const symbol = /<<|>>|<=|>=|==|!=|&&|\|\||[-+*/%^!~<>=?:;,.(){}[\]|&#]/y;
const path = /\s*<([^>\n]*)>/y;

/** Reads a source token by token. Comments go to `onComment`. */
export class Tokenizer {
  readonly #text: string;
  readonly #onComment: ((comment: Comment) => void) | undefined;
  #offset: number;

  constructor(text: string, onComment?: (comment: Comment) => void, offset = 0) {
    this.#text = text;
    this.#offset = offset;
    this.#onComment = onComment;
  }

  next(): Token {
    this.#skipSpaceAndComments();
    const start = this.#offset;
    if (start >= this.#text.length) return { kind: 'end', text: '', start, end: start };
    if (this.#text[start] === '"') return this.#readString(start);
    // Must come before names, since `\w` matches digits as well.
    const digits = this.#match(number);
    if (digits !== undefined) {
      return { kind: 'number', text: digits, value: Number(digits), start, end: this.#offset };
    }
    const word = this.#match(name);
    if (word !== undefined) return { kind: 'name', text: word, start, end: this.#offset };
    const mark = this.#match(symbol);
    if (mark !== undefined) return { kind: 'symbol', text: mark, start, end: this.#offset };
    throw new SyntaxFault(`Unexpected character ${this.#characterAt(start)}.`, start);
  }

  /** The path in angle brackets that follows `include` or `use`. */
  nextPath(): string | undefined {
    return this.#match(path, 1);
  }

  #match(pattern: RegExp, group = 0): string | undefined {
    pattern.lastIndex = this.#offset;
    const match = pattern.exec(this.#text);
    if (match === null) return undefined;
    this.#offset = pattern.lastIndex;
    return match[group];
  }

  #skipSpaceAndComments(): void {
    for (;;) {
      this.#match(space);
      const start = this.#offset;
      if (this.#text.startsWith('//', start)) {
        const lineEnd = this.#text.indexOf('\n', start);
        // A line comment ends before its line break, or with the text if there is none.
        this.#endComment(start, lineEnd === -1 ? this.#text.length : lineEnd, 0);
      } else if (this.#text.startsWith('/*', start)) {
        const close = this.#text.indexOf('*/', start + 2);
        if (close === -1) throw new SyntaxFault('This comment has no end.', start);
        this.#endComment(start, close + 2, 2);
      } else {
        return;
      }
    }
  }

  #endComment(start: number, end: number, closing: 0 | 2): void {
    this.#offset = end;
    const text = this.#text.slice(start + 2, end - closing);
    this.#onComment?.({ start, end, text, isBlock: closing === 2 });
  }

  #readString(start: number): Token {
    const text = this.#text;
    let value = '';
    // Where the part not yet added to `value` begins.
    let from = start + 1;
    for (let offset = from; offset < text.length; offset += 1) {
      const character = text[offset];
      if (character === '"') {
        this.#offset = offset + 1;
        value += withoutLineEnds(text.slice(from, offset));
        return { kind: 'string', text: '"', value, start, end: this.#offset };
      }
      if (character === '\\') {
        const escape = readEscape(text, offset);
        value += withoutLineEnds(text.slice(from, offset)) + escape.value;
        from = escape.end;
        // The loop adds one, so reading goes on right behind the escape. An escaped quote is
        // thereby skipped and does not end the text.
        offset = escape.end - 1;
      }
    }
    throw new SyntaxFault('This text has no closing quote.', start);
  }

  #characterAt(offset: number): string {
    return quotedCharacters(String.fromCodePoint(this.#text.codePointAt(offset)!));
  }
}

/** A long text may be written in several lines: they are joined, and only "\n" gives the text a new one. */
function withoutLineEnds(written: string): string {
  return written.replace(/[\r\n]/g, '');
}

/**
 * A backslash before a line end gives nothing, so the lines are joined.
 */
const escapedCharacters: Readonly<Record<string, string>> = {
  n: '\n',
  t: '\t',
  r: '\r',
  '\n': '',
  '\r': '',
};
const codeEscape = /\\(?:x([0-7][\da-fA-F])|u([\da-fA-F]{4})|U([\da-fA-F]{6}))/y;

/** An unknown escape stands for the character behind the backslash. */
function readEscape(text: string, offset: number): { value: string; end: number } {
  codeEscape.lastIndex = offset;
  const match = codeEscape.exec(text);
  if (match) {
    const code = Number.parseInt(match[1] ?? match[2] ?? match[3]!, 16);
    // Six digits can exceed the last code point, for which `fromCodePoint` throws a `RangeError`,
    // and the parser would take that for a full stack. Such a code and 0 give no character. "\x41"
    // is 65, thus "A".
    const isCharacter = code > 0 && code <= 0x10_ffff;
    return { value: isCharacter ? String.fromCodePoint(code) : '', end: codeEscape.lastIndex };
  }
  // At the very end of the source nothing is behind the backslash. The end then lies past the
  // text, and `#readString` reports the missing quote.
  const escaped = text[offset + 1] ?? '';
  return { value: escapedCharacters[escaped] ?? escaped, end: offset + 2 };
}
