/** What people call something, as a part of a file's name: "Lid, left" gives "lid-left". */
export function nameForFile(title: string): string | undefined {
  return title
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu)
    ?.join('-')
    .slice(0, 60);
}

/** The same for values: "-0.2" gives "minus-0,2", since a point would begin the file's ending. */
export function nameOfValue(value: string): string {
  return value
    .replace(/(^|\s)-(?=\d)/, '$1minus ')
    .split('.')
    .map((part) => nameForFile(part))
    .join(',');
}
