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
  /** Up to the end of the last line that was taken, readable or not. */
  readonly validByteLength: number;
  /** The last line lacks its line feed. */
  readonly needsSeparator: boolean;
  /** The file ends in a piece of a row, which a write left that was cut short. */
  readonly discardedTail: boolean;
}

interface Line {
  readonly start: number;
  readonly end: number;
  readonly terminated: boolean;
}

const lineFeed = 10;
const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** The rows of a log: one JSON object a line. */
export function parseEventLogBytes(bytes: Uint8Array): ParsedLog {
  const rows: LoggedRow[] = [];
  const quarantined: number[] = [];
  let validByteLength = 0;
  let needsSeparator = false;
  for (const { start, end, terminated } of splitByteLines(bytes)) {
    const classified = classifyLine(bytes.subarray(start, end));
    if (classified.kind === 'quarantined') {
      if (!terminated) {
        return { rows, quarantined, validByteLength, needsSeparator: false, discardedTail: true };
      }
      quarantined.push(start);
    } else {
      rows.push({ classified, byteLength: end - start + 1 });
    }
    validByteLength = end + (terminated ? 1 : 0);
    needsSeparator = !terminated;
  }
  return { rows, quarantined, validByteLength, needsSeparator, discardedTail: false };
}

export function* splitByteLines(bytes: Uint8Array): Generator<Line> {
  let start = 0;
  for (let end = bytes.indexOf(lineFeed); end >= 0; end = bytes.indexOf(lineFeed, start)) {
    yield { start, end, terminated: true };
    start = end + 1;
  }
  if (start < bytes.length) yield { start, end: bytes.length, terminated: false };
}

function classifyLine(line: Uint8Array) {
  try {
    return classifyLogJson(utf8.decode(line));
  } catch {
    return { kind: 'quarantined' } as const; // not UTF-8
  }
}
