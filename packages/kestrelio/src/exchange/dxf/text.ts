import { _typeName } from '../../values/text.ts';
import { _asBytes } from '../../values/files.ts';
import { _withArticle } from '../items.ts';

const BINARY = 'AutoCAD Binary DXF'; // how such files begin

/** The text of a drawing. Old programs write it in the code page of their country, which the drawing names. */
export function _text(data: unknown, what: string): string {
  const text = typeof data === 'string' ? data : decode(_asBytes(data));
  if (text === null) {
    throw new TypeError(
      `${what} reads a DXF drawing as a string or bytes (a Uint8Array or an ArrayBuffer), not ${_withArticle(_typeName(data))}`,
    );
  }
  if (text.startsWith(BINARY)) {
    throw new RangeError(`${what}: a binary DXF; save the drawing as ASCII DXF`);
  }
  return text;
}

function decode(bytes: Uint8Array | null): string | null {
  if (!bytes) return null;
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    const plain = new TextDecoder('latin1').decode(bytes);
    const [, page = '1252'] = /\$DWGCODEPAGE\s+3\s+ANSI_(\d+)/i.exec(plain) ?? [];
    return page === '1252' ? (_cp1252(bytes) ?? plain) : (decodePage(bytes, page) ?? plain);
  }
}

/** The code pages that drawings name and that platforms don't know as "windows-…". */
const PAGES: Readonly<Record<string, string>> = {
  874: 'windows-874',
  932: 'shift_jis',
  936: 'gbk',
  949: 'euc-kr',
  950: 'big5',
};

function decodePage(bytes: Uint8Array, page: string): string | null {
  try {
    return new TextDecoder(PAGES[page] ?? `windows-${page}`).decode(bytes);
  } catch {
    return null; // an unknown one: the numbers can be read all the same
  }
}

/** The characters from 0x80 on, with a blank where the code page has nothing. */
const HIGH = '€ ‚ƒ„…†‡ˆ‰Š‹Œ Ž  ‘’“”•–—˜™š›œ žŸ';
const PIECE = 8192;

/** Text in the code page of Western Windows, or null where it has a byte that stands for nothing. Node.js itself reads it as Latin 1. */
export function _cp1252(bytes: Uint8Array): string | null {
  const pieces: string[] = [];
  for (let start = 0; start < bytes.length; start += PIECE) {
    const codes = Uint16Array.from(bytes.subarray(start, start + PIECE), (byte) =>
      byte >= 0x80 && byte < 0xa0 ? HIGH.charCodeAt(byte - 0x80) : byte,
    );
    const isUnknown = codes.some((code, at) => code === 0x20 && bytes[start + at] !== 0x20);
    if (isUnknown) return null;
    pieces.push(String.fromCharCode(...codes));
  }
  return pieces.join('');
}
