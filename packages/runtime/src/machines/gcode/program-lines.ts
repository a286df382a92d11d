/** People and tool libraries write brackets within brackets, as in "(End mill (1/4 inch))". */
const bracketed = String.raw`\([^()]*(?:\([^()]*\)[^()]*)*\)`;
const comments = new RegExp(String.raw`${bracketed}|\([^)]*\)?|;.*`, 'g');

/** The words of a line without blanks, comments and line number, as few bytes as they can be. */
export function cleanGcodeLine(line: string): string {
  return line
    .replaceAll(comments, '')
    .replaceAll(/\s+/g, '')
    .toUpperCase()
    .replace(/^(?:%.*|[O:]\d+)$/, '') // how programs for other controllers begin, with their number
    .replace(/^\/?(?:N\d+)?/, '');
}

export interface NumberedLine {
  /** The line's number in the file, from 1. */
  readonly number: number;
  readonly text: string;
  /** What the program says to people where it waits for them. */
  readonly message?: string;
}

const wait = /M0+(?!\d)/;

/** The lines of a program that have something to say. */
export function programLines(program: string): NumberedLine[] {
  const lines = program.split(/\r?\n/);
  const found: NumberedLine[] = [];
  for (const [index, line] of lines.entries()) {
    const text = cleanGcodeLine(line);
    if (text === '') continue;
    const message = wait.test(text)
      ? commentOf(line) || messageAbove(lines[index - 1] ?? '')
      : undefined;
    found.push({ number: index + 1, text, ...(message && { message }) });
  }
  return found;
}

function commentOf(line: string): string {
  const [comment = ''] = line.match(comments) ?? [];
  const text = comment.startsWith('(') ? comment.replace(/\)$/, '') : comment;
  return text.slice(1).trim();
}

/** Many programs tell in a line of its own what is to be done at the pause below it. */
const messageAbove = (line: string) => (cleanGcodeLine(line) === '' ? commentOf(line) : '');
