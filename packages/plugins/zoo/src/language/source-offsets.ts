/** A file of the project, by which people find a fault. */
export interface SourceText {
  /** The project path. */
  readonly fileName: string;
  readonly source: string;
}

/** The module that a program begins with. */
export const ENTRY_MODULE = 0;

export interface SourcePosition {
  /** Counted from 1. */
  readonly line: number;
  /** Counted from 0, in characters as editors count them. */
  readonly column: number;
}

/** Where a place of a text is. Places outside of it count as its start. */
export function charOffsetToLineColumn(source: string, offset: number): SourcePosition {
  if (!(offset >= 0 && offset <= source.length)) return { line: 1, column: 0 };
  const before = source.slice(0, offset);
  const lineStart = before.lastIndexOf('\n') + 1;
  return { line: before.split('\n').length, column: offset - lineStart };
}

/** Where a byte of a text's UTF-8 form is: the language library counts bytes. */
export function locateByte(source: string, byteOffset: number): SourcePosition {
  const bytes = new TextEncoder().encode(source);
  const before = bytes.subarray(0, Math.max(0, byteOffset));
  const isWithin = byteOffset >= 0 && byteOffset <= bytes.length;
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  return charOffsetToLineColumn(source, isWithin ? decoder.decode(before).length : -1);
}
