/** Characters of one answer, which are some 10,000 tokens. */
const maximumCharacters = 40_000;

/** A part of a file, as `read_file` answers it. */
export interface FilePage {
  readonly content: string;
  readonly startLine: number;
  readonly endLine: number;
  readonly totalLines: number;
  /** Says where to go on. */
  readonly message?: string;
}

/** As many whole lines as there is room for, or the beginning of one that alone is too long. */
export function pageOf(
  lines: readonly string[],
  { startLine, totalLines }: Pick<FilePage, 'startLine' | 'totalLines'>,
  room = maximumCharacters,
): FilePage {
  let characters = 0;
  const tooLong = lines.findIndex((line) => (characters += line.length + 1) > room);
  const count = tooLong < 0 ? lines.length : tooLong;
  const isCut = count === 0;
  const endLine = startLine - 1 + Math.max(count, 1);
  const notes = [
    isCut && `Line ${endLine} is cut: it has ${lines[0]!.length} characters.`,
    endLine < totalLines && `Go on with offset ${endLine + 1}.`,
  ].filter((note) => note !== false);
  return {
    content: isCut ? lines[0]!.slice(0, room) : lines.slice(0, count).join('\n'),
    startLine,
    endLine,
    totalLines,
    ...(notes.length > 0 && { message: notes.join(' ') }),
  };
}

/** The page as far as there is room for it. */
export function shortenPage<Page extends FilePage>(page: Page, room: number): Page {
  if (page.content.length <= room) return page;
  const shorter = pageOf(page.content.split('\n'), page, room);
  // A line that was cut before is longer than what is left of it, as its message says.
  const wasCut = page.message?.startsWith('Line ') && shorter.endLine === page.endLine;
  return { ...page, ...shorter, ...(wasCut && { message: page.message }) };
}
