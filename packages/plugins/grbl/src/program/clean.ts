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
  /** From 1, as in the file. */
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

const bitChange = /M0?6(?![\d.])/;
const tool = /T(\d+)/;

export const changesBit = (line: string) => bitChange.test(line);
export const withoutBitChange = (line: string) => line.replace(bitChange, '');
/** Which bit a line selects. */
export function toolOf(line: string): number | undefined {
  const number = tool.exec(line)?.[1];
  return number === undefined ? undefined : Number(number);
}
export const withoutTool = (line: string) => line.replace(tool, '');
export const movesAxes = (line: string) => /[XYZ][+-]?[\d.]/.test(line);
/** Router or coolant. "M30" ends the program. */
export const switchesOn = (line: string) => /M0?[3478](?!\d)/.test(line);
