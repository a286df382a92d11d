import { getDefaults, Lexer, type Token } from 'marked';

const MAX_CHARACTERS = 500_000; // reading and drawing more takes seconds
const MAX_LEVELS = 40; // elements within each other, as of quotes and lists
const MAX_CELLS = 50_000; // a table of many columns fills up each short row
const MAX_EFFORT = 20_000_000; // about a second

/** A line that opens more levels than anybody writes takes the lexer minutes, even where it then gives up. */
const manyMarkers = /^(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])[ \t])){100}/m;

/** The tokens of a text. Nothing where reading it would keep the page from everything else. */
export function readMarkdown(text: string): readonly Token[] | undefined {
  if (text.length > MAX_CHARACTERS || manyMarkers.test(text)) return undefined;
  try {
    return new BoundedLexer(getDefaults()).lex(text);
  } catch {
    return undefined;
  }
}

class BoundedLexer extends Lexer {
  #levels = 0;
  #cells = 0;
  #effort = 0;

  override blockTokens(...input: Parameters<Lexer['blockTokens']>): any {
    return this.#within(() => super.blockTokens(...input));
  }

  override inlineTokens(text: string, tokens?: Token[]): Token[] {
    // For each sign that may begin something, the lexer looks through the others for its end.
    const signs = text.match(/[^\p{L}\p{N}\s]/gu)?.length ?? 0;
    this.#effort += signs ** 2;
    if (this.#effort > MAX_EFFORT) throw new RangeError('The text has too many signs.');
    return this.#within(() => super.inlineTokens(text, tokens));
  }

  override inline(text: string, tokens?: Token[]): Token[] {
    this.#cells += 1;
    if (this.#cells > MAX_CELLS) throw new RangeError('The text has too many parts.');
    return super.inline(text, tokens);
  }

  #within<Result>(read: () => Result): Result {
    if (this.#levels >= MAX_LEVELS) throw new RangeError('The text has too many levels.');
    this.#levels += 1;
    try {
      return read();
    } finally {
      this.#levels -= 1;
    }
  }
}
