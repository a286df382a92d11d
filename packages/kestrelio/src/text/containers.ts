/*
 * Tells from the first four bytes how a font is packed and returns its tables by tag. Plain fonts
 * and the first font of a collection go through `sfntTables`, WOFF through `_woffTables`, which
 * inflates table by table, and WOFF2 as a whole through `readWoff2`. Failures to unpack come out
 * as a `FontError` that carries the label and the cause.
 */
import { messageOf } from '@zorlen/core';
import { _repr } from '../values/text.ts';
import { ZlibError } from './bits.ts';
import { FontError } from './font-error.ts';
import { inflate } from './inflate.ts';
import { TableView } from './table-view.ts';
import { readWoff2 } from './woff2.ts';

/** A font's tables by their tags. */
export type FontTables = Map<string, Uint8Array>;

/**
 * Opens a font file of any kind. Tables that it holds as they are stay views of its bytes. `label` names the
 * source in messages.
 */
export function _readTables(data: Uint8Array, label: string): FontTables {
  if (data.length < 12) throw new FontError(`${label}: not a font file`);
  const file = new TableView(data);
  const kind = file.tag(0);
  if (kind === 'wOFF') return _woffTables(file, label);
  if (kind === 'wOF2') return woff2Tables(data, label);
  if (kind !== 'ttcf') return sfntTables(file, 0, label);
  // A collection has its number of fonts at byte 8 and the place of the first font's directory at
  // byte 12.
  if (file.u32(8) < 1) throw new FontError(`${label}: an empty font collection`);
  return sfntTables(file, file.u32(12), label);
}

const versions = new Set(['\0\u0001\0\0', 'true', 'OTTO']);

function sfntTables(file: TableView, directory: number, label: string): FontTables {
  if (!versions.has(file.tag(directory))) {
    throw new FontError(`${label}: not a TrueType or OpenType font`);
  }
  const tables: FontTables = new Map();
  const count = file.u16(directory + 4);
  for (let record = directory + 12; record < directory + 12 + 16 * count; record += 16) {
    // Offsets count from the start of the file, not of the directory, which matters in a
    // collection.
    const offset = file.u32(record + 8);
    // Tables that nobody needs may be cut short, so the others find out when they are read.
    tables.set(file.tag(record), file.bytes.subarray(offset, offset + file.u32(record + 12)));
  }
  return tables;
}

function _woffTables(file: TableView, label: string): FontTables {
  const tables: FontTables = new Map();
  const count = file.u16(12);
  for (let entry = 44; entry < 44 + 20 * count; entry += 20) {
    const tag = file.tag(entry);
    const [offset, packed, length] = [4, 8, 12].map((at) => file.u32(entry + at)) as [
      number,
      number,
      number,
    ];
    const stored = file.bytes.subarray(offset, offset + packed);
    // A table is compressed only if that made it smaller; equal lengths mean that it is stored as
    // it is. The length check below also catches a table that the end of the file cuts short.
    const table = packed < length ? inflated(stored, tag, label) : stored;
    if (table.length !== length) {
      throw new FontError(`${label}: damaged WOFF table ${_repr(tag)}`);
    }
    tables.set(tag, table);
  }
  return tables;
}

function inflated(stored: Uint8Array, tag: string, label: string): Uint8Array {
  try {
    return inflate(stored);
  } catch (error) {
    if (!(error instanceof ZlibError)) throw error;
    throw new FontError(`${label}: damaged WOFF table ${_repr(tag)} (${error.message})`, {
      cause: error,
    });
  }
}

function woff2Tables(data: Uint8Array, label: string): FontTables {
  try {
    return readWoff2(data);
  } catch (error) {
    // Only these errors mean bad data; others pass unchanged, so that a mistake in the program
    // doesn't look like a damaged font.
    const isDamage =
      error instanceof RangeError || error instanceof FontError || error instanceof ZlibError;
    if (!isDamage) throw error;
    throw new FontError(`${label}: a damaged WOFF2 file (${messageOf(error)})`, { cause: error });
  }
}
