/** The words of a line without blanks, comments and line number, as few bytes as they can be. */
export function cleanGcodeLine(line: string): string {
  return line
    .replaceAll(/\([^)]*\)?|;.*/g, '')
    .replaceAll(/\s+/g, '')
    .toUpperCase()
    .replace(/^%.*$/, '') // programs for other controllers begin and end so
    .replace(/^\/?(?:N\d+)?/, '');
}

export interface NumberedLine {
  /** The line's number in the file, from 1. */
  readonly number: number;
  readonly text: string;
}

/** The lines of a program that have something to say. */
export function programLines(program: string): NumberedLine[] {
  return program
    .split(/\r?\n/)
    .map((line, index) => ({ number: index + 1, text: cleanGcodeLine(line) }))
    .filter(({ text }) => text !== '');
}
