/*
 * Chooses a font's name from its `name` table: the full name if there is one, else the family with
 * its style.
 */
import { TableView } from './table-view.ts';

const FAMILY = 1;
const STYLE = 2;
const FULL_NAME = 4;

/** The name that a font tells of itself, such as "Open Sans Bold". */
export function _fontName(table: Uint8Array | undefined): string | null {
  if (!table || table.length < 6) return null;
  const names = new TableView(table);
  const [count, strings] = [names.u16(2), names.u16(4)];
  const found = new Map<number, string>();
  for (let record = 6; record < 6 + 12 * count; record += 12) {
    const id = names.u16(record + 6);
    // The first record that can be decoded wins for each id. One in an unknown encoding isn't
    // stored, so a later record can still supply the name.
    if (found.has(id) || ![FAMILY, STYLE, FULL_NAME].includes(id)) continue;
    const decoder = decoderOf(names.u16(record), names.u16(record + 2));
    const start = strings + names.u16(record + 10);
    if (decoder) found.set(id, decoder.decode(names.slice(start, start + names.u16(record + 8))));
  }
  const [family, style] = [found.get(FAMILY), found.get(STYLE)];
  // "Sans" with "Bold" gives "Sans Bold", but with "Regular" just "Sans".
  const own = style && style !== 'Regular' ? `${family} ${style}` : family;
  return found.get(FULL_NAME) || (family ? own! : null);
}

function decoderOf(platform: number, encoding: number): TextDecoder | null {
  if (platform === 0 || platform === 3) return new TextDecoder('utf-16be', { ignoreBOM: true });
  return platform === 1 && encoding === 0 ? new TextDecoder('macintosh') : null;
}
