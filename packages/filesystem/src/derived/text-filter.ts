import type { SoughtText } from '@zorlen/types';

/** Tells which files have a text in them. It runs no expression, so no text makes it slow. */
export function textFilter({ text, ignoresCase }: SoughtText): (bytes: Uint8Array) => boolean {
  if (!ignoresCase) return (bytes) => viewOf(bytes).includes(text, 0, 'latin1');
  const folded = text.toLowerCase();
  return (bytes) => viewOf(bytes).toString('latin1').toLowerCase().includes(folded);
}

/** One character for each byte is all that finding ASCII takes. */
function viewOf({ buffer, byteOffset, length }: Uint8Array): Buffer {
  return Buffer.from(buffer, byteOffset, length);
}
