/*
 * Completes a handler set with calls worked out from the ones it has. Everything rests on
 * `readFile`: without it the set is returned untouched. Otherwise the calls that its abilities
 * allow are built first, those it already offers are dropped, and the rest is laid over it.
 * `readFile` and `apply` are replaced even where they exist, to bound the one and to convert the
 * receipts of the other. Searches by name or content also need `statTree`.
 */
import type { Changeset } from '@zorlen/types';
import { wireReceipt } from '../../wire/receipts.ts';
import type { FileSystemBridgeHandlers } from '../calls.ts';
import { hostGrep, type GrepSource } from './grep/grep.ts';
import type { OpenMatcherChannel } from './grep/line-matcher.ts';
import {
  boundedReadFileOf,
  hostHashFiles,
  hostReadFileWithDigest,
  hostReadMany,
  hostReadRange,
  type ReadFile,
} from './host-reads.ts';
import { hostAppendFenced, hostWrites } from './host-writes.ts';
import { filesUnder, type ListTree } from './index-rows.ts';
import { withOperations } from './operations.ts';

export interface HostContentCallOptions {
  /** Starts what runs the patterns of greps; a thread by default. */
  readonly grepMatcherWorker?: OpenMatcherChannel;
}

/** Lets a handler set answer what it doesn't offer by itself, so that the work is done beside the bytes. */
export function withHostContentCalls(
  handlers: FileSystemBridgeHandlers,
  { grepMatcherWorker }: HostContentCallOptions = {},
): FileSystemBridgeHandlers {
  const readFile = boundedReadFileOf(handlers);
  if (!readFile) return handlers;
  const readBounded: ReadFile = (path) => readFile(path);
  // Goes straight to the handlers' own `readFile`; hashing and grep use this one, the other
  // derived reads the bounded one.
  const read: ReadFile = (path) => handlers.readFile!(path);
  // A spread of `undefined` adds no keys, so calls whose basis is lacking stay absent rather than
  // failing when called.
  const derived: FileSystemBridgeHandlers = {
    hashFiles: (paths) => hostHashFiles(read, paths),
    readMany: (paths, options) => hostReadMany(handlers, readBounded, paths, options),
    readRange: (path, range) => hostReadRange(handlers, readBounded, path, range),
    readFileWithDigest: (path) => hostReadFileWithDigest(readBounded, path),
    ...(handlers.apply &&
      hostWrites(
        (changeset) => handlers.apply!(changeset),
        (path) => handlers.exists!(path),
      )),
    ...(handlers.writeFileChecked && {
      appendFileFenced: (path, data, expectedLength) =>
        hostAppendFenced(handlers, readBounded, { path, data, expectedLength }),
    }),
    ...(handlers.statTree &&
      derivedIndexCalls(handlers, {
        read,
        stat: handlers.stat?.bind(handlers),
        readSmallFiles: handlers.readSmallFiles?.bind(handlers),
        searchSmallFiles: handlers.searchSmallFiles?.bind(handlers),
        openChannel: grepMatcherWorker,
      })),
  };
  // Looks each name up on the object instead of listing its keys, so methods that a class instance
  // inherits count as offered. A key that is set to `undefined` counts as missing.
  const missing = Object.entries(derived).filter(([name]) => !Reflect.get(handlers, name));
  return withOperations(handlers, {
    ...Object.fromEntries(missing),
    readFile,
    ...(handlers.apply && {
      // The derived writes call `handlers.apply` directly, so they get receipts before this
      // conversion.
      async apply(changeset: Changeset) {
        const receipt = await handlers.apply!(changeset);
        return { ...receipt, entries: receipt.entries.map(wireReceipt) };
      },
    }),
  });
}

/** What an index of the files makes possible. */
function derivedIndexCalls(
  handlers: FileSystemBridgeHandlers,
  source: Omit<GrepSource, 'listTree'>,
): FileSystemBridgeHandlers {
  // Rows of `listTree` may come without sizes, which is enough for names. The fallback exists
  // because this function is called only for handlers with `statTree`.
  const listTree: ListTree = (folder, options) =>
    handlers.listTree ? handlers.listTree(folder, options) : handlers.statTree!(folder, options);
  return {
    async glob(pattern, scope = {}) {
      const files = await filesUnder(listTree, scope, pattern);
      return files.map(({ path }) => path);
    },
    grep: (pattern, options) => hostGrep({ ...source, listTree }, pattern, options),
    async indexStats() {
      // Uses `statTree` even where `listTree` is offered, because the sum needs every size.
      const rows = await handlers.statTree!('');
      const files = rows.filter(({ type }) => type === 'file');
      const bytes = files.reduce((sum, { size }) => sum + size, 0);
      // Whatever is no file counts as a directory: 3 rows with 2 files make 1.
      return { files: files.length, directories: rows.length - files.length, bytes };
    },
  };
}
