import { concatBytes } from '@zorlen/core';
import { classifyLogJson, type ReadableRow } from '../contract/classify.ts';

/** A row with the length of its line, which a reader's byte budget counts. */
export interface LoggedRow {
  readonly classified: ReadableRow;
  readonly byteLength: number;
}

export interface ParsedLog {
  readonly rows: readonly LoggedRow[];
  /** Where the whole lines begin that are no rows. */
  readonly quarantined: readonly number[];
  /** The length of the log up to the end of the last line that was taken, readable or not. */
  readonly validByteLength: number;
  /** The last line lacks its line feed. */
  readonly needsSeparator: boolean;
  /** The piece of a row in which the file ends, when a write was cut short. */
  readonly tornTail: Uint8Array | undefined;
}

const lineFeed = 10;
const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** The rows of a log: one JSON object a line. */
export function parseEventLogBytes(bytes: Uint8Array): ParsedLog {
  const parser = new EventLogParser();
  parser.push(bytes);
  return parser.finish();
}

/** Reads a log piece by piece, since a long one is slow to hold in memory as a whole. */
export class EventLogParser {
  readonly #rows: LoggedRow[] = [];
  readonly #quarantined: number[] = [];
  /** Where the next line begins. */
  #lineStart = 0;
  /** What has come of that line. */
  #begun: Uint8Array[] = [];

  /** The piece may change once this returns. */
  push(piece: Uint8Array): void {
    let start = 0;
    for (let end = piece.indexOf(lineFeed); end >= 0; end = piece.indexOf(lineFeed, start)) {
      this.#takeLine(this.#lineWith(piece.subarray(start, end)));
      start = end + 1;
    }
    if (start < piece.length) this.#begun.push(piece.slice(start));
  }

  finish(): ParsedLog {
    const last = this.#lineWith(new Uint8Array());
    const classified = last.length > 0 ? classifyLine(last) : undefined;
    const isWhole = classified !== undefined && classified.kind !== 'quarantined';
    if (isWhole) this.#rows.push({ classified, byteLength: last.length + 1 });
    return {
      rows: this.#rows,
      quarantined: this.#quarantined,
      validByteLength: this.#lineStart + (isWhole ? last.length : 0),
      needsSeparator: isWhole,
      tornTail: classified && !isWhole ? last : undefined,
    };
  }

  #takeLine(line: Uint8Array): void {
    const classified = classifyLine(line);
    const byteLength = line.length + 1;
    if (classified.kind === 'quarantined') this.#quarantined.push(this.#lineStart);
    else this.#rows.push({ classified, byteLength });
    this.#lineStart += byteLength;
  }

  /** The end of the line that has begun, with its beginning. */
  #lineWith(end: Uint8Array): Uint8Array {
    if (this.#begun.length === 0) return end;
    const line = concatBytes([...this.#begun, end]);
    this.#begun = [];
    return line;
  }
}

function classifyLine(line: Uint8Array) {
  try {
    return classifyLogJson(utf8.decode(line));
  } catch {
    return { kind: 'quarantined' } as const; // not UTF-8
  }
}
