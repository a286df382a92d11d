import { unescapeXml } from '@zorlen/core';
import { TextScanner } from './text-scanner.ts';

const SPACE = 32;
const EXCLAMATION_MARK = 33;
const SLASH = 47;
const COLON = 58;
const LESS_THAN = 60;
const EQUALS = 61;
const GREATER_THAN = 62;
const QUESTION_MARK = 63;

const decoder = new TextDecoder();

/** Hears of a text's tags in their order. Names come without their namespace. */
export interface XmlHandler {
  /** The tag is only valid during the call. */
  open(tag: XmlTag): void;
  /** Follows for each tag, also for one that is empty. The text is what the element holds behind its last child. */
  close(name: string, text: () => string): void;
}

/**
 * Reads XML as it stands, without a tree of it: a model of a million triangles has two million elements. Entities that
 * the text itself declares are left as they are, so that none can grow without end.
 */
export function scanXml(bytes: Uint8Array, handler: XmlHandler): void {
  const tag = new XmlTag(bytes);
  let textStart = 0;
  for (let at = bytes.indexOf(LESS_THAN); at >= 0; at = bytes.indexOf(LESS_THAN, tag.end)) {
    const first = bytes[at + 1];
    if (first === EXCLAMATION_MARK || first === QUESTION_MARK) {
      tag.end = endOfMarkup(bytes, at);
      continue;
    }
    const isClosing = first === SLASH;
    tag.read(isClosing ? at + 2 : at + 1);
    const text = () => unescapeXml(decoder.decode(bytes.subarray(textStart, at)));
    if (!isClosing) {
      handler.open(tag);
      textStart = tag.end;
    }
    if (isClosing || tag.isEmpty) handler.close(tag.name, text);
    textStart = tag.end;
  }
}

/** Comments and the like. */
function endOfMarkup(bytes: Uint8Array, start: number): number {
  const isComment = decoder.decode(bytes.subarray(start, start + 4)) === '<!--';
  for (
    let end = bytes.indexOf(GREATER_THAN, start + 2);
    end >= 0;
    end = bytes.indexOf(GREATER_THAN, end + 1)
  ) {
    if (!isComment || (end >= start + 6 && bytes[end - 1] === 45 && bytes[end - 2] === 45))
      return end + 1;
  }
  return bytes.length;
}

export class XmlTag {
  name = '';
  isEmpty = false;
  /** Behind its ">". */
  end = 0;
  readonly #bytes: Uint8Array;
  readonly #numbers: TextScanner;
  #names: string[] = [];
  #starts: number[] = [];
  #ends: number[] = [];
  #count = 0;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
    this.#numbers = new TextScanner(bytes);
  }

  has(name: string): boolean {
    return this.#indexOf(name) >= 0;
  }

  /** The attribute's value, or nothing when the tag lacks it. */
  text(name: string): string | undefined {
    const index = this.#indexOf(name);
    if (index < 0) return undefined;
    return unescapeXml(
      decoder.decode(this.#bytes.subarray(this.#starts[index], this.#ends[index])),
    );
  }

  /** NaN when the tag lacks the attribute. */
  number(name: string): number {
    const index = this.#indexOf(name);
    if (index < 0) return NaN;
    this.#numbers.at = this.#starts[index]!;
    this.#numbers.end = this.#ends[index]!;
    return this.#numbers.number();
  }

  #indexOf(name: string): number {
    for (let index = 0; index < this.#count; index += 1) {
      if (this.#names[index] === name) return index;
    }
    return -1;
  }

  /** Takes the tag whose name begins here. */
  read(start: number): void {
    const bytes = this.#bytes;
    this.#count = 0;
    this.isEmpty = false;
    let at = this.#readName(start);
    this.name = this.#lastName;
    while (at < bytes.length && bytes[at] !== GREATER_THAN) {
      if (bytes[at]! <= SPACE) {
        at += 1;
      } else if (bytes[at] === SLASH) {
        this.isEmpty = true;
        at += 1;
      } else {
        at = this.#readAttribute(at);
      }
    }
    this.end = at + 1;
  }

  #readAttribute(start: number): number {
    const bytes = this.#bytes;
    let at = this.#readName(start);
    while (bytes[at] === EQUALS || bytes[at]! <= SPACE) at += 1;
    const valueEnd = bytes.indexOf(bytes[at]!, at + 1); // the same kind of quotation mark
    if (valueEnd < 0) return bytes.length;
    this.#names[this.#count] = this.#lastName;
    this.#starts[this.#count] = at + 1;
    this.#ends[this.#count] = valueEnd;
    this.#count += 1;
    return valueEnd + 1;
  }

  #lastName = '';

  #readName(start: number): number {
    const bytes = this.#bytes;
    let name = '';
    let at = start;
    for (; at < bytes.length; at += 1) {
      const character = bytes[at]!;
      if (character === COLON) name = '';
      else if (
        character <= SPACE ||
        character === SLASH ||
        character === EQUALS ||
        character === GREATER_THAN
      )
        break;
      else name += String.fromCharCode(character);
    }
    this.#lastName = name;
    return at;
  }
}
