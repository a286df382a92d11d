/*
 * Turns USD text into a tree of plain values in one pass, without a separate list of tokens. Data
 * that begins like a binary file is turned away first; then a reader descends by recursion through
 * the layer, its prims and their values. Its methods share one position in the text and move it
 * past what they have read, so their calls must follow the order of the text. Syntax errors raised
 * on the way become invalid-input failures that name the line reached.
 */
import { invalidInput } from '../runtime/failures.ts';

/** A value as USD texts write it. Tuples, lists and dictionaries hold others. */
export type UsdValue =
  | string
  | number
  | boolean
  | null
  | readonly UsdValue[]
  | UsdLink
  | UsdDictionary;

export interface UsdDictionary {
  readonly [key: string]: UsdValue;
}

/** A reference to a layer, to a prim, or to a prim in a layer. */
export class UsdLink {
  /**
   * Null in a link such as </Model/Body>, which names no layer.
   */
  readonly asset: string | null;
  /**
   * Null where no "<" follows the path of the layer directly.
   */
  readonly prim: string | null;

  constructor(asset: string | null, prim: string | null) {
    this.asset = asset;
    this.prim = prim;
  }
}

export interface UsdPrim {
  readonly name: string;
  /** "def" makes a prim; "over" only adds to one; a "class" is made for others to inherit. */
  readonly specifier: 'def' | 'over' | 'class';
  /**
   * Empty for a prim written without a type, as in: over "Body".
   */
  readonly type: string;
  readonly metadata: UsdDictionary;
  /**
   * Holds only properties that are given a value. Names keep their suffixes, so "size" and
   * "size.timeSamples" are two keys.
   */
  readonly attributes: UsdDictionary;
  readonly children: readonly UsdPrim[];
  /**
   * Tells only that there are variant sets; what stands in them is passed over.
   */
  readonly hasVariants: boolean;
}

export interface UsdLayer {
  readonly metadata: UsdDictionary;
  readonly prims: readonly UsdPrim[];
}

/** Reads a text of USD. Of properties it keeps the values, not their types. */
export function parseUsd(text: string): UsdLayer {
  if (/^(?:PXR-USDC|PK)/.test(text)) {
    throw invalidInput('this is binary USD, which is not read; save it as .usda text');
  }
  const reader = new Reader(text);
  try {
    return reader.layer();
  } catch (error) {
    // SyntaxError is how the reader reports bad text. Anything else passes on unchanged.
    if (!(error instanceof SyntaxError)) throw error;
    throw invalidInput(`the USD text can't be read: line ${reader.line}: ${error.message}`);
  }
}

/**
 * These patterns are sticky: they match exactly at lastIndex or not at all, so it has to be set
 * before each use.
 */
const BLANKS = /(?:\s|#[^\n]*|\/\*[^]*?\*\/)*/y;
const NUMBER = /[-+]?(?:\d+\.?\d*|\.\d+)(?:[eE][-+]?\d+)?/y;
/**
 * Colons, dots and a closing [] belong to the word, so "primvars:displayColor" and "float3[]" are
 * each read as one.
 */
const WORD = /[A-Za-z_][\w:.]*(?:\[\])?/y;
/** Numbers between two brackets. Meshes have millions of them, which nobody needs here. */
const PLAIN_LIST = /\[[^"'@<[\]#]*\]/y;
/**
 * In characters, brackets included. A longer plain list is passed over and comes out empty, so an
 * empty list doesn't prove that the text had none.
 */
const LONGEST_READ = 1000;
const LIST_EDITS = new Set(['prepend', 'append', 'add', 'delete', 'reorder']);
const QUALIFIERS = new Set(['custom', 'uniform', 'varying', 'config']);
const DEEPEST = 200;

class Reader {
  readonly #text: string;
  #at = 0;
  #depth = 0;

  constructor(text: string) {
    this.#text = text;
  }

  get line(): number {
    return this.#text.slice(0, this.#at).split('\n').length;
  }

  layer(): UsdLayer {
    // The "#usda 1.0" at the head needs no step of its own, as it is skipped like a comment.
    const metadata = this.#peek() === '(' ? this.#metadata() : {};
    const prims: UsdPrim[] = [];
    while (this.#peek() !== '') {
      const word = this.#word();
      if (isSpecifier(word)) prims.push(this.#prim(word));
      else if (word === 'reorder') this.#skipRest();
      else throw new SyntaxError(`"${word}" stands where a prim belongs`);
    }
    return { metadata, prims };
  }

  #prim(specifier: UsdPrim['specifier']): UsdPrim {
    // Prims are read by recursion, so depth is limited: the 200th level still passes, the 201st
    // fails.
    if ((this.#depth += 1) > DEEPEST) throw new SyntaxError('prims are nested too deep');
    const type = this.#peek() === '"' ? '' : this.#word();
    const name = this.#string();
    const metadata = this.#peek() === '(' ? this.#metadata() : {};
    const attributes: Record<string, UsdValue> = {};
    const children: UsdPrim[] = [];
    let hasVariants = false;
    this.#expect('{');
    while (!this.#takes('}')) {
      if (this.#takes(';')) continue;
      const word = this.#word();
      if (isSpecifier(word)) {
        children.push(this.#prim(word));
      } else if (word === 'variantSet') {
        hasVariants = true;
        this.#string();
        this.#expect('=');
        // Prims and properties inside variants reach neither children nor attributes.
        this.#skipBlock();
      } else if (word === 'reorder') {
        this.#skipRest();
      } else {
        this.#property(word, attributes);
      }
    }
    // Given back so that only nesting counts, not the number of siblings.
    this.#depth -= 1;
    return { name, specifier, type, metadata, attributes, children, hasVariants };
  }

  #property(first: string, attributes: Record<string, UsdValue>): void {
    // Passes words before the type: in "custom uniform token kind", type goes from "custom" over
    // "uniform" to "token", and the name is "kind".
    let type = first;
    while (LIST_EDITS.has(type) || QUALIFIERS.has(type)) type = this.#word();
    const name = this.#word();
    if (this.#takes('=')) attributes[name] = this.#value();
    // Read only to get past it; the metadata of properties is dropped.
    if (this.#peek() === '(') this.#metadata();
  }

  #metadata(): UsdDictionary {
    const entries: Record<string, UsdValue> = {};
    this.#expect('(');
    while (!this.#takes(')')) {
      if (this.#takes(';') || this.#takes(',')) continue;
      const next = this.#peek();
      if (next === '"' || next === "'") {
        // A bare text in the parentheses, without a key, is the documentation.
        entries['doc'] = this.#string();
        continue;
      }
      let key = this.#word();
      // Must be noted before the loop below replaces the key with the word behind "delete".
      const isDeleted = key === 'delete';
      while (LIST_EDITS.has(key)) key = this.#word();
      this.#expect('=');
      const value = this.#value();
      // One key can come several times with different edits. Prepending [a] and appending [b, c]
      // gives [a, b, c], in the order of the text; deletions are read but not kept.
      if (!isDeleted) entries[key] = key in entries ? [entries[key]!, value].flat() : value;
    }
    return entries;
  }

  #value(): UsdValue {
    switch (this.#peek()) {
      case '"':
      case "'":
        return this.#string();
      case '@':
        return this.#asset();
      case '<':
        return new UsdLink(null, this.#path());
      case '[':
        return this.#list('[', ']');
      case '(':
        return this.#list('(', ')');
      case '{':
        return this.#dictionary();
      default: {
        const number = this.#match(NUMBER);
        if (number !== null) return Number(number);
        const word = this.#word();
        if (word === 'None') return null;
        // Gives true and false as booleans, and any other word, such as a token, as itself.
        return word === 'true' || (word !== 'false' && word);
      }
    }
  }

  #list(open: string, close: string): UsdValue[] {
    if (open === '[') {
      const plain = this.#match(PLAIN_LIST);
      // Tuples in a plain list lose their grouping: [(0, 1), (2, 3)] gives 0, 1, 2, 3. Lists with
      // texts, links, comments or inner square brackets are read item by item below and keep it.
      if (plain !== null) return plain.length > LONGEST_READ ? [] : numbersIn(plain);
    }
    this.#expect(open);
    const items: UsdValue[] = [];
    while (!this.#takes(close)) {
      items.push(this.#value());
      // Commas are optional here, so one behind the last item does no harm.
      this.#takes(',');
    }
    return items;
  }

  #dictionary(): UsdDictionary {
    const entries: Record<string, UsdValue> = {};
    this.#expect('{');
    while (!this.#takes('}')) {
      if (this.#takes(';') || this.#takes(',')) continue;
      const isTimed = this.#match(NUMBER); // samples by their time
      if (isTimed !== null) {
        this.#expect(':');
        // The key is the time as written, so 1 and 1.0 would be two entries.
        entries[isTimed] = this.#value();
        continue;
      }
      this.#word(); // the type
      const key = this.#peek() === '"' ? this.#string() : this.#word();
      this.#expect('=');
      entries[key] = this.#value();
    }
    return entries;
  }

  #asset(): UsdLink {
    // Between triple signs, a path may itself contain a single @.
    const quote = this.#text.startsWith('@@@', this.#at) ? '@@@' : '@';
    const start = this.#at + quote.length;
    const end = this.#text.indexOf(quote, start);
    if (end < 0) throw new SyntaxError('a path of a layer does not end');
    this.#at = end + quote.length;
    const prim = this.#text[this.#at] === '<' ? this.#path() : null;
    return new UsdLink(this.#text.slice(start, end), prim);
  }

  #path(): string {
    this.#expect('<');
    const end = this.#text.indexOf('>', this.#at);
    if (end < 0) throw new SyntaxError('a path of a prim does not end');
    const path = this.#text.slice(this.#at, end).trim();
    this.#at = end + 1;
    return path;
  }

  #string(): string {
    const quote = this.#peek();
    if (quote !== '"' && quote !== "'") throw new SyntaxError('a text in quotes is missing');
    const quotes = this.#text.startsWith(quote.repeat(3), this.#at) ? quote.repeat(3) : quote;
    const start = this.#at + quotes.length;
    let end = this.#text.indexOf(quotes, start);
    // Goes on past quotes that a backslash makes part of the text.
    while (end >= 0 && isEscaped(this.#text, end)) end = this.#text.indexOf(quotes, end + 1);
    if (end < 0) throw new SyntaxError('a text in quotes does not end');
    this.#at = end + quotes.length;
    // Turns \n, \r and \t into the characters they mean; before any other character just the
    // backslash goes, so \" becomes a quote.
    return this.#text.slice(start, end).replaceAll(/\\([^])/g, (_, character: string) => {
      return { n: '\n', r: '\r', t: '\t' }[character] ?? character;
    });
  }

  #skipRest(): void {
    // Passes the words up to "="; if that never comes, #word throws at the end of the text, which
    // ends the loop.
    while (!this.#takes('=')) this.#word();
    this.#value();
  }

  /** Passes a block in braces with all blocks inside. */
  #skipBlock(): void {
    let depth = 0;
    do {
      const next = this.#peek();
      if (next === '') throw new SyntaxError('a block does not end');
      // Texts and layer paths are passed whole, since braces in them must not count.
      if (next === '"' || next === "'") this.#string();
      else if (next === '@') this.#asset();
      else {
        if (next === '{') depth += 1;
        if (next === '}') depth -= 1;
        this.#at += 1;
      }
    } while (depth > 0);
  }

  #word(): string {
    // Moves past blanks first, because WORD matches only at the very position.
    this.#peek();
    const word = this.#match(WORD);
    if (word !== null) return word;
    const found = this.#text.slice(this.#at, this.#at + 10);
    throw new SyntaxError(found ? `"${found}" stands where a name belongs` : 'it ends too early');
  }

  /** The next character that counts, which stays. */
  #peek(): string {
    // BLANKS also matches nothing at all, so exec succeeds here and lastIndex is a valid position
    // even where no blank stands.
    BLANKS.lastIndex = this.#at;
    BLANKS.exec(this.#text);
    this.#at = BLANKS.lastIndex;
    return this.#text[this.#at] ?? '';
  }

  #takes(character: string): boolean {
    // At the end of the text #peek gives '', which equals no character asked for.
    const isNext = this.#peek() === character;
    if (isNext) this.#at += 1;
    return isNext;
  }

  #expect(character: string): void {
    if (this.#takes(character)) return;
    const found = this.#peek() || 'the end';
    throw new SyntaxError(`"${found}" stands where "${character}" belongs`);
  }

  #match(pattern: RegExp): string | null {
    pattern.lastIndex = this.#at;
    const found = pattern.exec(this.#text);
    // A failed match leaves the position alone, so callers can try something else there.
    if (!found) return null;
    this.#at = pattern.lastIndex;
    return found[0];
  }
}

const isSpecifier = (word: string): word is UsdPrim['specifier'] =>
  word === 'def' || word === 'over' || word === 'class';

const numbersIn = (list: string): number[] => {
  // An empty list such as [] has no match, hence the fallback.
  const numbers = list.match(/[^\s,()[\]]+/g) ?? [];
  return numbers.map(Number);
};

function isEscaped(text: string, at: number): boolean {
  let slashes = 0;
  // An odd number of backslashes escapes the quote. With two, they are one escaped backslash, and
  // the quote ends the text.
  while (text[at - 1 - slashes] === '\\') slashes += 1;
  return slashes % 2 === 1;
}
