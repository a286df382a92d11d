/** The rows of a CSV text. Blank lines are left out. */
export function parseCsv(text: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  // A field: perhaps a quoted part, then what follows it; and what ends it.
  for (const match of text.matchAll(/(?:"((?:[^"]|"")*)(?:"|$))?([^,\r\n]*)(,|\r\n|\r|\n|$)/g)) {
    const [whole, quoted = '', plain = '', end] = match;
    const isAfterEnd = whole === '' && row.length === 0;
    if (isAfterEnd) break;
    row.push(quoted.replaceAll('""', '"') + plain);
    if (end === ',') continue;
    if (row.length > 1 || row[0] !== '') rows.push(row);
    row = [];
  }
  return rows;
}
