/** A font that can't be read, or a glyph in it. */
export class FontError extends Error {
  override name = 'FontError';
}
