/** A range of UTF-16 code units; the end lies behind it. */
export interface Span {
  readonly start: number;
  readonly end: number;
}

/** Every place where the needle stands, also where one overlaps the next: any of them may be the one that is meant. */
export function occurrencesOf(content: string, needle: string): Span[] {
  const spans: Span[] = [];
  if (needle === '') return spans;
  for (
    let start = content.indexOf(needle);
    start >= 0;
    start = content.indexOf(needle, start + 1)
  ) {
    spans.push({ start, end: start + needle.length });
  }
  return spans;
}

export function withoutOverlaps(spans: readonly Span[]): Span[] {
  const kept: Span[] = [];
  for (const span of spans) {
    if (span.start >= (kept.at(-1)?.end ?? 0)) kept.push(span);
  }
  return kept;
}

/** Puts the text in place of each span as it stands: it is no pattern. */
export function splice(content: string, spans: readonly Span[], text: string): string {
  const pieces: string[] = [];
  let at = 0;
  for (const { start, end } of spans) {
    pieces.push(content.slice(at, start), text);
    at = end;
  }
  return [...pieces, content.slice(at)].join('');
}

/** Puts the text in place of each span, with line breaks as the content has them. */
export function replaceSpans(content: string, spans: readonly Span[], text: string): string {
  const lineBreak = commonLineBreakOf(content);
  const adapted = lineBreak === undefined ? text : text.replace(/\r\n|\r|\n/g, () => lineBreak);
  return splice(
    content,
    spans.map((span) => wholeLineBreaks(content, span)),
    adapted,
  );
}

function commonLineBreakOf(content: string): string | undefined {
  const counts = new Map<string, number>();
  for (const [lineBreak] of content.matchAll(/\r\n|\r|\n/g)) {
    counts.set(lineBreak, (counts.get(lineBreak) ?? 0) + 1);
  }
  return Array.from(counts).toSorted(([, first], [, second]) => second - first)[0]?.[0];
}

/** A quote that begins or ends with "\n" means the whole "\r\n" that it was found in. */
function wholeLineBreaks(content: string, { start, end }: Span): Span {
  const isSplit = (at: number) => content[at - 1] === '\r' && content[at] === '\n';
  return { start: isSplit(start) ? start - 1 : start, end: isSplit(end) ? end + 1 : end };
}
