import { decodeValue, encodeValue } from './values.ts';
import type { EncodedValue, PlainValue } from './values.ts';

/** A message on its way out: a text first, then raw bytes. */
export interface Frame {
  head: string;
  parts: readonly Uint8Array[];
}

/** A message that came. */
export interface Message {
  data: unknown;
  parts: readonly Uint8Array<ArrayBuffer>[]; // all bytes in the data, which nobody else uses
  ports: readonly string[]; // the tickets of the ports that it brings
}

type Head = [partLengths: readonly number[], ports: readonly string[], value: PlainValue];

// Whatever a peer announces is believed up to these bounds, so that a broken one can't take all memory.
const MAX_HEAD_LENGTH = 2 ** 28; // half of the longest text that V8 can hold
export const MAX_HEAD_BYTES = 4 * MAX_HEAD_LENGTH;
const MAX_PART_BYTES = 2 ** 31; // a page can't allocate more at once

export function encodeFrame(data: unknown): Frame {
  return frameOf(encodeData(data), []);
}

/** The first half of `encodeFrame`: throws when the data can't be posted. */
export function encodeData(data: unknown): EncodedValue {
  const encoded = encodeValue(data);
  const bytes = sumOf(encoded.parts.map((part) => part.byteLength));
  if (encoded.json.length > MAX_HEAD_LENGTH || bytes > MAX_PART_BYTES) {
    throw new DOMException('The message is too large to post.', 'DataCloneError');
  }
  return encoded;
}

/** Copies the bytes, for senders whose caller may change them before they have left. Nobody changes those of `steady`. */
export function withOwnBytes(
  { json, parts }: EncodedValue,
  steady: readonly object[] = [],
): EncodedValue {
  const own = (part: Uint8Array) => (steady.includes(part.buffer) ? part : new Uint8Array(part));
  return { json, parts: parts.map(own) };
}

export function frameOf({ json, parts }: EncodedValue, ports: readonly string[]): Frame {
  const lengths = parts.map((part) => part.byteLength);
  return { head: `[${JSON.stringify(lengths)},${JSON.stringify(ports)},${json}]`, parts };
}

/**
 * Puts frames together again from their heads and from bytes in any pieces. Throws on what no peer of ours sends, and
 * what `deliver` throws. Nothing after that can be read.
 */
export class FrameReader {
  readonly #deliver: (message: Message) => void;
  #head: Head | undefined;
  #parts: Uint8Array<ArrayBuffer>[] = [];
  #filled = 0; // bytes of the last part

  constructor(deliver: (message: Message) => void) {
    this.#deliver = deliver;
  }

  readHead(text: string): void {
    if (this.#head) throw new Error('A frame began inside another one.');
    const head: unknown = JSON.parse(text);
    if (!isHead(head)) throw new Error('A message is no frame.');
    if (sumOf(head[0]) > MAX_PART_BYTES) throw new Error('A frame announces too many bytes.');
    this.#head = head;
    this.#openPart();
  }

  get wantsBytes(): boolean {
    return this.#head !== undefined;
  }

  /** Answers how many of the bytes belonged to the frame that `readHead` began. */
  readBytes(bytes: Uint8Array): number {
    let used = 0;
    while (this.#head && used < bytes.length) {
      const part = this.#parts.at(-1)!;
      const piece = bytes.subarray(used, used + part.length - this.#filled);
      part.set(piece, this.#filled);
      this.#filled += piece.length;
      used += piece.length;
      if (this.#filled === part.length) this.#openPart();
    }
    return used;
  }

  /** Has the next part filled at once, by somebody who may move its bytes to other memory. */
  async readPart(
    fill: (part: Uint8Array<ArrayBuffer>) => Promise<Uint8Array<ArrayBuffer>>,
  ): Promise<void> {
    const part = this.#parts.at(-1)!;
    const { length } = part;
    const filled = await fill(part);
    if (this.#filled > 0 || filled.length !== length) throw new Error('A part has another length.');
    this.#parts[this.#parts.length - 1] = filled;
    this.#openPart();
  }

  #openPart(): void {
    const [lengths, ports, value] = this.#head!;
    this.#filled = 0;
    while (this.#parts.length < lengths.length) {
      const length = lengths[this.#parts.length]!;
      this.#parts.push(new Uint8Array(length));
      if (length > 0) return;
    }
    const parts = this.#parts;
    this.#head = undefined;
    this.#parts = [];
    this.#deliver({ data: decodeValue(value, parts), parts, ports });
  }
}

function isHead(value: unknown): value is Head {
  if (!Array.isArray(value)) return false;
  const [lengths, ports, plain] = value as unknown[];
  return (
    isListOf(lengths, (length) => Number.isSafeInteger(length) && Number(length) >= 0) &&
    isListOf(ports, (ticket) => typeof ticket === 'string') &&
    Array.isArray(plain) &&
    Array.isArray(plain[0])
  );
}

function isListOf(value: unknown, isItem: (item: unknown) => boolean): boolean {
  return Array.isArray(value) && value.every(isItem);
}

function sumOf(lengths: readonly number[]): number {
  return lengths.reduce((sum, length) => sum + length, 0);
}
