const decoders = { little: new TextDecoder('utf-16le'), big: new TextDecoder('utf-16be') };

/** A text as UTF-8, without a mark of its encoding. Windows' own tools write UTF-16, for one. */
export function toUtf8(bytes: Uint8Array): Uint8Array {
  const [first, second, third] = bytes;
  if (first === 0xef && second === 0xbb && third === 0xbf) return bytes.subarray(3);
  if (first === 0xff && second === 0xfe) return encode(decoders.little, bytes);
  return first === 0xfe && second === 0xff ? encode(decoders.big, bytes) : bytes;
}

function encode(decoder: TextDecoder, bytes: Uint8Array): Uint8Array {
  return new TextEncoder().encode(decoder.decode(bytes));
}
