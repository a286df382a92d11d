/*
 * Turns what a caller hands in into the text of a drawing, and refuses other types and binary
 * drawings.
 */
import { _typeName } from '../../values/text.ts';
import { _asBytes } from '../../values/files.ts';
import { _withArticle } from '../items.ts';
import { _decode } from './decode.ts';

const BINARY = 'AutoCAD Binary DXF'; // how such files begin

/** The text of a drawing. */
export function _text(data: unknown, what: string): string {
  const bytes = _asBytes(data);
  if (typeof data !== 'string' && !bytes) {
    throw new TypeError(
      `${what} reads a DXF drawing as a string or bytes (a Uint8Array or an ArrayBuffer), not ${_withArticle(_typeName(data))}`,
    );
  }
  const text = bytes ? _decode(bytes) : String(data);
  // Tested on the decoded text, so that it covers bytes and strings alike.
  if (text.startsWith(BINARY)) {
    throw new RangeError(`${what}: a binary DXF; save the drawing as ASCII DXF`);
  }
  return text;
}
