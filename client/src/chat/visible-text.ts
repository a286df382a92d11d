/** White space, and what fonts draw in the same way. */
const blank = String.raw`[[\s\u115F\u1160\u2800\u3164\uFFA0]--\n]`;
const emptyLines = new RegExp(String.raw`(?<=^|\n)(?:${blank}*\n){4,}`, 'gv');
const wideGap = new RegExp(`${blank}{80,}`, 'gv'); // more than most lines of the chat can hold

/**
 * Shows characters that would be drawn as nothing, or would have others drawn in another order, and tells of empty lines
 * that would push the rest out of sight. Otherwise a command could look like another one.
 */
export function visibleText(text: string): string {
  return text
    .replace(emptyLines, (lines) => `⟨${lines.split('\n').length - 1} empty lines⟩\n`)
    .replace(wideGap, ({ length }) => `⟨${length} spaces⟩`)
    .replace(
      /[^\P{C}\n\t]|[\u2028\u2029]/gu,
      (character) => `⟨U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}⟩`,
    );
}
