import type { SoughtText } from '@zorlen/types';

/** Tells which files have one of the texts in them. It runs no expression, so no text makes it slow. */
export function textFilter({ anyOf, ignoresCase }: SoughtText): (bytes: Uint8Array) => boolean {
  if (!ignoresCase) {
    return (bytes) => anyOf.some((text) => viewOf(bytes).includes(text, 0, 'latin1'));
  }
  const folded = anyOf.map((text) => text.toLowerCase());
  return (bytes) => {
    const content = viewOf(bytes).toString('latin1').toLowerCase();
    return folded.some((text) => content.includes(text));
  };
}

/** One character for each byte is all that finding ASCII takes. */
function viewOf({ buffer, byteOffset, length }: Uint8Array): Buffer {
  return Buffer.from(buffer, byteOffset, length);
}
