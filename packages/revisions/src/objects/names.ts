// Names of files as Git has them. They are bytes in any encoding, and texts of ours must lead back to the same ones.

const strictText = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** In a text, what stands for a byte that is no UTF-8: half of a pair, which no text from UTF-8 has alone. */
const firstOddByte = 0xdc00;
const oddBytes = /[\udc80-\udcff]/u;

const longestCharacter = 4; // bytes

export function nameFrom(bytes: Uint8Array): string {
  const whole = decode(bytes);
  if (whole !== undefined) return whole;
  let name = '';
  for (let start = 0; start < bytes.length;) {
    let character: string | undefined;
    let end = start;
    while (character === undefined && end < Math.min(start + longestCharacter, bytes.length)) {
      end += 1;
      character = decode(bytes.subarray(start, end));
    }
    name += character ?? String.fromCharCode(firstOddByte + bytes[start]!);
    start = character === undefined ? start + 1 : end;
  }
  return name;
}

export function nameBytes(name: string): Buffer {
  if (!oddBytes.test(name)) return Buffer.from(name);
  return Buffer.concat(
    Array.from(name, (character) =>
      oddBytes.test(character)
        ? Buffer.of(character.charCodeAt(0) - firstOddByte)
        : Buffer.from(character),
    ),
  );
}

function decode(bytes: Uint8Array): string | undefined {
  try {
    return strictText.decode(bytes);
  } catch {
    return undefined;
  }
}
