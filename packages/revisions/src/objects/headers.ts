import { GitObjectError } from './object-format.ts';

const NEWLINE = '\n';

/** A header of a commit or tag. Further lines of its value begin with a space. */
export function encodeHeader(name: string, value: string): string {
  if (value.includes('\0')) throw new GitObjectError('A Git header cannot contain NUL.');
  const lines = value.endsWith(NEWLINE) ? value.slice(0, -1) : value;
  return `${name} ${lines.replaceAll(NEWLINE, '\n ')}\n`;
}

/** Splits a commit or tag where its first empty line ends the headers. */
export function splitMessage(body: Uint8Array, type: 'Commit' | 'Tag'): [string[], string] {
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(body);
  const end = text.indexOf('\n\n');
  if (end < 0) throw new GitObjectError(`${type} object has no message separator.`);
  return [text.slice(0, end).split(NEWLINE), text.slice(end + 2)];
}

export function splitHeader(line: string, type: 'Commit' | 'Tag'): [string, string] {
  const space = line.indexOf(' ');
  if (space < 0) throw new GitObjectError(`${type} header line is malformed.`);
  return [line.slice(0, space), line.slice(space + 1)];
}
