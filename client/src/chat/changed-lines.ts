import { Chunk } from '@codemirror/merge';
import { Text } from '@codemirror/state';

const SCAN_LIMIT = 500; // a long chat counts many changes at once

export interface ChangedLines {
  readonly added: number;
  readonly removed: number;
}

/** Counts the lines that a diff of the texts marks. */
export function changedLines(before: string, after: string): ChangedLines {
  const [a, b] = [before, after].map((text) => Text.of(text.split(/\r\n?|\n/)));
  let [added, removed] = [0, 0];
  for (const chunk of Chunk.build(a!, b!, { scanLimit: SCAN_LIMIT })) {
    removed += linesWithin(a!, chunk.fromA, chunk.toA);
    added += linesWithin(b!, chunk.fromB, chunk.toB);
  }
  return { added, removed };
}

function linesWithin(text: Text, from: number, to: number): number {
  if (from === to) return 0;
  const last = text.lineAt(Math.min(to - 1, text.length));
  const isAfterEnd = last.number === text.lines && last.length === 0; // nothing follows the last line break
  return last.number - text.lineAt(from).number + (isAfterEnd ? 0 : 1);
}
