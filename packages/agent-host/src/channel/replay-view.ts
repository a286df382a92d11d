/*
 * Turns the bytes of a chat's log into rows and a ledger, and carries both forward as the bytes
 * grow. The constructor parses and folds everything once. After that `extend` parses what follows
 * the last valid byte, adds it to the same log and folds the new rows onto the ledger it already
 * has. When `extend` returns false the view is unchanged, and the caller has to build another from
 * the whole bytes.
 */
import { foldPhysicalChatLedger } from '../contract/fold.ts';
import { emptyChatLedger, type ChatLedger } from '../contract/ledger.ts';
import { loadLog, type ReadableLog } from '../log/appender.ts';
import { parseEventLogBytes, type ParsedLog } from '../log/parse.ts';

const LINE_FEED = 10;

/** A chat as the bytes of its log tell it. When they grow, only what is new is read. */
export class ReplayView {
  readonly log: ReadableLog;
  readonly #add: (parsed: ParsedLog) => void;
  #bytes: Uint8Array;
  #end: Pick<ParsedLog, 'validByteLength' | 'needsSeparator'>;
  #ledger: ChatLedger;

  constructor(bytes: Uint8Array) {
    const parsed = parseEventLogBytes(bytes);
    const { readable, add } = loadLog(parsed);
    this.log = readable;
    this.#add = add;
    this.#bytes = bytes;
    this.#end = parsed;
    this.#ledger = foldPhysicalChatLedger(emptyChatLedger, readable.read());
  }

  get size(): number {
    return this.#bytes.length;
  }

  get ledger(): ChatLedger {
    const isIntact = this.#ledger.historyIntact && this.log.health().historyIntact;
    return isIntact === this.#ledger.historyIntact
      ? this.#ledger
      : { ...this.#ledger, historyIntact: isIntact };
  }

  /** Goes on to longer bytes. False when they don't begin with those that are known. */
  extend(bytes: Uint8Array): boolean {
    if (!isBytePrefix(this.#bytes, bytes)) return false;
    const { validByteLength, needsSeparator } = this.#end;
    if (bytes.length === this.#bytes.length) return true;
    if (needsSeparator && bytes[validByteLength] !== LINE_FEED) return false; // its last line goes on
    // With 100 valid bytes and a last row that still lacks its line feed, parsing goes on at 101,
    // behind the separator. Otherwise it goes on at 100, so whatever followed the valid bytes
    // before is parsed again.
    const start = validByteLength + (needsSeparator ? 1 : 0);
    const known = this.#ledger.position.cursor;
    const parsed = parseEventLogBytes(bytes.subarray(start));
    // The parser counts from the start of the slice, so its offsets are shifted to places in the
    // whole log.
    this.#add({ ...parsed, quarantined: parsed.quarantined.map((offset) => offset + start) });
    this.#ledger = foldPhysicalChatLedger(this.#ledger, this.log.read().slice(known));
    this.#bytes = bytes;
    this.#end = { ...parsed, validByteLength: start + parsed.validByteLength };
    return true;
  }
}

export function isBytePrefix(prefix: Uint8Array, bytes: Uint8Array): boolean {
  if (prefix === bytes) return true;
  if (prefix.length > bytes.length) return false;
  return Buffer.compare(prefix, bytes.subarray(0, prefix.length)) === 0;
}
