import {
  assertBoundedJson,
  assertRootedPath,
  canonicalJson,
  formatPointer,
  joinRootedPath,
  messageOf,
  type BoundedJsonLimits,
} from '@zorlen/core';
import type { ParameterRecord } from '@zorlen/types';
import { parameterLimits } from '../dialect.ts';
import { ParameterEditError } from '../edit-error.ts';
import { fileParameterEntrySchema } from './record-schema.ts';

/** Holds one record for each model entry. It is versioned with the project. */
export const parameterRecordsFolder = '.qiv/parameters';

/** A record is read and written whole for each edit. */
const maximumRecordBytes = 4 * 1024 * 1024;

const recordLimits: BoundedJsonLimits = {
  ...parameterLimits,
  code: 'PARAMETER_RECORD',
  maximumDepth: parameterLimits.maximumDepth + 3, // the values of a group lie three levels down
};

/** What a record's bytes hold. Bytes that are no record are handed on, so that nobody loses them. */
export type ParameterRecordRead =
  | { readonly status: 'current'; readonly bytes: Uint8Array; readonly record: ParameterRecord }
  | { readonly status: 'invalid-preserved'; readonly bytes: Uint8Array; readonly error: string };

/** The path of a model entry's record: "src/arm.ts" has ".qiv/parameters/src/arm.ts.json". */
export function parameterEntryPath(entry: string): string {
  return joinRootedPath(parameterRecordsFolder, `${assertRootedPath(entry)}.json`);
}

export function readParameterRecord(source: Uint8Array): ParameterRecordRead {
  const bytes = new Uint8Array(source); // `slice` of a Buffer would share its memory
  if (bytes.length > maximumRecordBytes) {
    return { status: 'invalid-preserved', bytes, error: 'PARAMETER_RECORD_BYTE_LIMIT' };
  }
  try {
    return { status: 'current', bytes, record: parseRecord(bytes) };
  } catch (error) {
    const message = (error as Error).message || 'Invalid UTF-8 or JSON';
    return { status: 'invalid-preserved', bytes, error: message };
  }
}

export function requireParameterRecord(bytes: Uint8Array): ParameterRecord {
  const read = readParameterRecord(bytes);
  if (read.status === 'current') return read.record;
  const message = `Saved parameter values are not a valid record; their bytes are preserved. ${read.error}`;
  throw new ParameterEditError('INVALID_RECORD', message);
}

/** Equal records give equal bytes, whatever the order of their members. */
export function serializeParameterRecord(record: ParameterRecord): Uint8Array {
  const ordered: unknown = JSON.parse(canonicalJson(record));
  return new TextEncoder().encode(`${JSON.stringify(ordered, undefined, 2)}\n`);
}

function parseRecord(bytes: Uint8Array): ParameterRecord {
  const value = parseText(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  assertBoundedJson(value, recordLimits);
  const { data, error } = fileParameterEntrySchema.safeParse(value);
  if (data) return data;
  const findings = error.issues.map(({ path, message }) =>
    [formatPointer(path.map(String)), message].filter((part) => part !== '').join(': '),
  );
  throw new Error(findings.join('; '));
}

function parseText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    const isConflicted = /^<{7} /m.test(text); // no line of JSON begins so
    throw isConflicted ? new Error(`Git has left a conflict in them. ${messageOf(error)}`) : error;
  }
}
