const decoders = { little: new TextDecoder('utf-16le'), big: new TextDecoder('utf-16be') };

const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

/** A text as UTF-8 with line feeds. */
export function toPlainText(bytes: Uint8Array): Uint8Array {
  return withLineFeeds(toUtf8(bytes));
}

/** Old programs end lines with carriage returns alone. */
export function withLineFeeds(bytes: Uint8Array): Uint8Array {
  const isOld = !bytes.includes(LINE_FEED) && bytes.includes(CARRIAGE_RETURN);
  return isOld ? bytes.map((byte) => (byte === CARRIAGE_RETURN ? LINE_FEED : byte)) : bytes;
}

/** A text without a mark of its encoding; Windows' own tools write UTF-16, for one. All other bytes stay as they are. */
export function toUtf8(bytes: Uint8Array): Uint8Array {
  const [first, second, third] = bytes;
  if (first === 0xef && second === 0xbb && third === 0xbf) return bytes.subarray(3);
  if (first === 0xff && second === 0xfe) return encode(decoders.little, bytes);
  return first === 0xfe && second === 0xff ? encode(decoders.big, bytes) : bytes;
}

function encode(decoder: TextDecoder, bytes: Uint8Array): Uint8Array {
  return new TextEncoder().encode(decoder.decode(bytes));
}
