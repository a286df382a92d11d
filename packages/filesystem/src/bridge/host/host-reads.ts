// Reads that a provider may not offer by itself, made of those that it does.

import { sha256Hex } from '@zorlen/core';
import type { ReadRange } from '@zorlen/types';
import { bufferToStream } from '../../byte-stream.ts';
import { mayBePlaceholderSize } from '../../derived/placeholders.ts';
import { assertReadAtOnce, maximumReadBytes } from '../../disk/reads/read.ts';
import { FileSystemError, ifAny } from '../../errors.ts';
import type { DigestedFile, FileSystemBridgeHandlers, LongCall } from '../calls.ts';
import { forEachReported } from './reported-lanes.ts';

export type ReadFile = (path: string) => Promise<Uint8Array>;

/** Refuses files that only stand for bytes still to come. The disk itself refuses those that are too large. */
export function boundedReadFileOf(
  handlers: FileSystemBridgeHandlers,
): FileSystemBridgeHandlers['readFile'] {
  // Without a read to bound, the operation stays absent, so that callers can still see that it
  // isn't offered.
  if (!handlers.readFile) return undefined;
  const read = async (path: string, encoding?: 'utf8') => {
    const content = await handlers.readFile!(path, encoding!);
    // Only a length that a placeholder could have is worth the question whether the file's bytes
    // are still pending.
    if (mayBePlaceholderSize(content.length)) await assertArrived(handlers, path);
    return content;
  };
  return read as FileSystemBridgeHandlers['readFile'];
}

/**
 * Answers in the order of the paths, with null where `ifAny` gives nothing. One batch is tried
 * first; whatever it lacks is read singly, and so is content that could be a placeholder, because
 * `read` may refuse it where the batch didn't.
 */
export async function hostReadMany(
  handlers: Pick<FileSystemBridgeHandlers, 'readSmallFiles'>,
  read: ReadFile,
  paths: readonly string[],
  options: LongCall = {},
): Promise<(Uint8Array | null)[]> {
  // Where this fails, reading them one by one tells what is wrong.
  const small = await handlers.readSmallFiles?.(paths).catch(() => undefined);
  const files: (Uint8Array | null)[] = [];
  let total = 0;
  await forEachReported(paths, options, async (path, index) => {
    const found = small?.get(path);
    const bytes = found && !mayBePlaceholderSize(found.length) ? found : await ifAny(read(path));
    // Lanes finish in any order, so the index decides the place.
    files[index] = bytes ?? null;
    total += bytes?.length ?? 0;
    // The sum of all files is checked, not each size alone, and after every file, so that too
    // large a request fails before all of it is held.
    assertReadAtOnce(total, path);
    return bytes?.length ?? 0;
  });
  return files;
}

export async function hostReadRange(
  handlers: FileSystemBridgeHandlers,
  read: ReadFile,
  path: string,
  { length = Infinity, ...range }: ReadRange = {},
): Promise<Uint8Array> {
  // A range has the length that was asked for, which says nothing about a placeholder, so this is
  // asked before any read.
  await assertArrived(handlers, path);
  // One byte above the maximum is let through, so that a range that is too long fails at the check
  // below and isn't silently cut. Without a length, Infinity becomes that same bound.
  const bounded = { ...range, length: Math.min(length, maximumReadBytes + 1) };
  const stream = handlers.readFileStream
    ? await handlers.readFileStream(path, bounded)
    : bufferToStream(await read(path), bounded);
  const bytes = await new Response(stream).bytes();
  assertReadAtOnce(bytes.length, path);
  return bytes;
}

export async function hostReadFileWithDigest(read: ReadFile, path: string): Promise<DigestedFile> {
  const content = await read(path);
  return { content, sha256: sha256Hex(content) };
}

export async function hostHashFiles(
  read: ReadFile,
  paths: readonly string[],
): Promise<Record<string, string>> {
  const digests: string[] = [];
  await forEachReported(paths, {}, async (path, index) => {
    const bytes = await ifAny(read(path));
    // An empty file still gives an array, which is truthy, and so gets a digest; "missing" stands
    // only for a read that gave nothing.
    digests[index] = bytes ? sha256Hex(bytes) : 'missing';
    return bytes?.length ?? 0;
  });
  return Object.fromEntries(paths.map((path, index) => [path, digests[index]!]));
}

/**
 * Where handlers can't tell pending paths, every file passes as arrived.
 */
async function assertArrived(handlers: FileSystemBridgeHandlers, path: string): Promise<void> {
  const pending = await handlers.pendingPaths?.([path]);
  if (pending && pending.length > 0) {
    const message = `${path} is a large file whose bytes are still to come from the remote.`;
    throw new FileSystemError('EAGAIN', message);
  }
}
