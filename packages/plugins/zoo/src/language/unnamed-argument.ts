import type { ErrorLocation } from '@zorlen/types';

/** How the library tells of a number where a sketch or solid belongs. */
const wrongInput = /^(?:The input argument of `|Expected sketches, faces)/;

/**
 * In a pipe, `xLine(20)` gives 20 in place of the sketch that comes through it. The library then tells what a sketch is, and
 * how numbers get units.
 */
export function hintAtMissingName(
  message: string,
  source: string,
  { startLineNumber, startColumn }: ErrorLocation,
): string {
  if (!wrongInput.test(message)) return message;
  const lines = source.split('\n').slice(startLineNumber - 1);
  const behind = lines.join('\n').slice(startColumn - 1); // calls go on in further lines
  const before = source.slice(0, source.length - behind.length);
  const isUnnamed =
    (/\|>\s*\w+\(\s*$/.test(before) && !behind.startsWith('%')) || // or else the whole call is marked
    (/\|>\s*$/.test(before) && /^\w+\(\s*(?!\w+\s*=[^=]|[\s%)/])/.test(behind));
  if (!isUnnamed) return message;
  return `Is the name of this argument missing, as in "extrude(length = 4)"? ${message.split('\n')[0]}`;
}
