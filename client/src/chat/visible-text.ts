/**
 * Shows characters that would be drawn as nothing, or would have others drawn in another order. Otherwise a command
 * could look like another one.
 */
export function visibleText(text: string): string {
  return text.replace(
    /[^\P{C}\n\t]|[\u2028\u2029]/gu,
    (character) => `⟨U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}⟩`,
  );
}
