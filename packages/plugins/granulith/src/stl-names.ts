import { formatShapeName } from '@zorlen/gltf';

/** Longest name in bytes, which leaves room for a number and a folder on every system. */
const LONGEST_BYTES = 120;

// oxlint-disable-next-line no-control-regex
const forbidden = /[\u0000-\u001F\u007F-\u009F<>:"/\\|?*]/g;
// Windows opens a device for these, whatever follows the first dot.
const devices = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[1-9¹²³]) *(?:\.|$)/i;

/** File names for shapes, in their order, that every system takes and that differ also where case is ignored. */
export function stlFilenames(shapeNames: readonly string[]): string[] {
  const used = new Set<string>();
  return shapeNames.map((name, index) => {
    const stem = toStem(name) || formatShapeName(index);
    let candidate = stem;
    for (let number = 2; used.has(keyOf(candidate)); number++) candidate = `${stem} ${number}`;
    used.add(keyOf(candidate));
    return `${candidate}.stl`;
  });
}

function keyOf(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

function toStem(name: string): string {
  const plain = trimEnd(name.replace(forbidden, '_'));
  const safe = devices.test(plain) ? `_${plain}` : plain;
  let bytes = 0;
  let kept = '';
  for (const character of safe) {
    bytes += Buffer.byteLength(character);
    if (bytes > LONGEST_BYTES) break;
    kept += character;
  }
  return trimEnd(kept);
}

function trimEnd(name: string): string {
  let end = name.length;
  while (end > 0 && '. '.includes(name[end - 1]!)) end--;
  return name.slice(0, end);
}
