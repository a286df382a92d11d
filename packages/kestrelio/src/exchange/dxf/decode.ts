/** The text of a drawing. Old programs write it in the code page of their country, which the drawing names. */
export function _decode(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    const plain = new TextDecoder('latin1').decode(bytes);
    // From 2007 on they are UTF-8, in which programs that break up long texts have cut single letters.
    if (!/\$ACADVER\s+1\s+AC10[01]/.test(plain)) {
      const text = new TextDecoder().decode(bytes);
      const [lost, kept] = [/\uFFFD/g, /[^\0-\x7F\uFFFD]/g].map(
        (some) => text.match(some)?.length ?? 0,
      );
      if (kept! > lost!) return text;
    }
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
