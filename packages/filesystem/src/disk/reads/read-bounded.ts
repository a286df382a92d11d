/*
 * Reads an open file in positioned pieces into a buffer that a first stat sizes, and gives the
 * bytes only if a read past that size finds nothing and a second stat satisfies the caller's
 * `unchanged`. The caller's `check` runs between the awaited steps, so what it throws ends the
 * reading there. The handle stays open in either case.
 */
import type { BigIntStats } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { FileSystemError } from '../../errors.ts';

const PIECE_BYTES = 64 * 1024;

export interface ObservationRules {
  /** Called between the steps; throws when a budget is spent or the caller gave up. */
  readonly check: () => void;
  readonly unchanged: (before: BigIntStats, after: BigIntStats) => boolean;
}

/** Reads a held regular file exactly as large as it was when the reading began, or fails. */
export async function readBounded(
  file: Pick<FileHandle, 'read' | 'stat'>,
  maximumBytes: number,
  { check, unchanged }: ObservationRules,
): Promise<Uint8Array> {
  check();
  const before = await file.stat({ bigint: true });
  check();
  if (!before.isFile()) {
    throw observationError('EOPNOTSUPP', 'Only regular files have bounded byte observations.');
  }
  if (before.size > maximumBytes) {
    throw observationError('EFBIG', 'File exceeds the remaining observation byte allowance.');
  }

  const bytes = new Uint8Array(Number(before.size));
  // A read may bring less than was wanted, so only `bytesRead` moves the position. 100 KiB take
  // two full reads: 64 KiB, then 36 KiB.
  for (let filled = 0; filled < bytes.length;) {
    check();
    const wanted = Math.min(PIECE_BYTES, bytes.length - filled);
    const { bytesRead } = await file.read(bytes, filled, wanted, filled);
    if (bytesRead === 0) throw staleObservation();
    filled += bytesRead;
  }

  check();
  // One byte is asked for just past the end, because the loop stops at the admitted size and would
  // not notice appended bytes.
  const { bytesRead } = await file.read(new Uint8Array(1), 0, 1, bytes.length);
  check();
  if (bytesRead > 0) {
    throw observationError('EFBIG', 'File grew beyond its admitted observation size.');
  }
  if (!unchanged(before, await file.stat({ bigint: true }))) throw staleObservation();
  check();
  return bytes;
}

export function observationError(code: string, message: string): FileSystemError {
  return new FileSystemError(code, `${code}: ${message}`);
}

export function staleObservation(): FileSystemError {
  return observationError('ESTALE', 'The entry changed while it was observed.');
}
