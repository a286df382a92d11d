/** What a file's bytes say beyond its text. */
export interface TextForm {
  readonly hasByteOrderMark: boolean;
  readonly lineBreak: '\n' | '\r\n';
}

export const plainForm: TextForm = { hasByteOrderMark: false, lineBreak: '\n' };

const byteOrderMark = '\u{feff}';

/** Gives nothing for what isn't UTF-8, since it couldn't be written back as it was. */
export function decodeText(bytes: Uint8Array): { text: string; form: TextForm } | undefined {
  let written: string;
  try {
    written = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return undefined;
  }
  const hasByteOrderMark = written.startsWith(byteOrderMark);
  if (hasByteOrderMark) written = written.slice(1);
  // A text that mixes them keeps each as it is.
  const isAllPairs = written.includes('\r\n') && !/(?<!\r)\n|\r(?!\n)/.test(written);
  const text = isAllPairs ? written.replaceAll('\r\n', '\n') : written;
  return { text, form: { hasByteOrderMark, lineBreak: isAllPairs ? '\r\n' : '\n' } };
}

export function encodeText(
  text: string,
  { hasByteOrderMark, lineBreak }: TextForm,
): Uint8Array<ArrayBuffer> {
  const written = lineBreak === '\n' ? text : text.replaceAll('\n', lineBreak);
  return new TextEncoder().encode(hasByteOrderMark ? byteOrderMark + written : written);
}
