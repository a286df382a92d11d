/** What people call something, as a part of a file's name: "Lid, left" gives "lid-left". */
export function nameForFile(title: string): string | undefined {
  return title
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu)
    ?.join('-')
    .slice(0, 60);
}
