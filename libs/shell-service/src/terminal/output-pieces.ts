/** UTF-16 units in one frame. Larger frames hold up what else the page is told. */
const outputCharacters = 32_768;

/** Cuts a text where no character is split. */
export function outputPieces(text: string, limit: number = outputCharacters): string[] {
  const pieces: string[] = [];
  let start = 0;
  while (text.length - start > limit) {
    const next = text.charCodeAt(start + limit);
    const isSecondHalf = next >= 0xdc00 && next <= 0xdfff;
    const end = start + limit - (isSecondHalf ? 1 : 0);
    pieces.push(text.slice(start, end));
    start = end;
  }
  if (start < text.length) pieces.push(text.slice(start));
  return pieces;
}
