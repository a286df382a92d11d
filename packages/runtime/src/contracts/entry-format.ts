/** The longest extension that the file name ends with, of several equally long ones the first. */
export function entryFormatOf(filename: string, extensions: readonly string[]): string | undefined {
  const name = filename.toLowerCase();
  return extensions
    .map((extension) => extension.toLowerCase())
    .filter((extension) => extension !== '*' && extension !== '' && name.endsWith(`.${extension}`))
    .toSorted((first, second) => second.length - first.length)[0];
}
