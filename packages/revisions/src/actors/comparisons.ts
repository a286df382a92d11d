/*
 * Keeps on disk which tree a checkout's files made, with the size and times of each file, so that
 * an unchanged checkout is recognised after a restart without reading contents. `keepSoon` waits
 * for a pause and then writes the record from the last capture, and `close` writes whatever is
 * still waiting, so it has to run before the process ends. `recorded` gives the tree id back only
 * if the head, the ignore rules, the settings and a fresh listing of the files all agree with the
 * record.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { after, codeOf, sha256Hex } from '@zorlen/core';
import { qivPathPolicy } from '@zorlen/filesystem';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { FileSystemProvider } from '@zorlen/types';
import { readingOf } from '../capture/capture.ts';
import { createListing } from '../capture/listing.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import { largeObjectThresholdBytes } from '../large-objects/policy.ts';
import {
  formatCompareRecord,
  isAsCompared,
  parseCompareRecord,
  type ComparedFile,
  type FileNow,
} from '../records/compare.ts';
import { coversPath, type Captures } from './captures.ts';
import { placeOf } from './places.ts';
import type { Recording } from './recording.ts';

/** The record takes some 80 bytes for each file, and is written after every pause. */
const MAX_FILES = 100_000;

/** Further edits mostly follow within this time. */
const keepMilliseconds = 5000;

export interface ComparisonsOptions {
  readonly port: Pick<RevisionPort, 'listWorktrees' | 'describe' | 'ignoreContext'>;
  readonly captures: Captures;
  readonly recording: Recording;
  readonly filesOf: (place: CheckoutPlace) => FileSystemProvider;
  readonly pathOf: (checkoutId: string) => string;
}

export type Comparisons = ReturnType<typeof createComparisons>;

/** Remembers over a restart which tree the files of a checkout made, so that nobody reads them all to see no change. */
export function createComparisons(options: ComparisonsOptions) {
  const { port, captures, recording, filesOf, pathOf } = options;
  // For each checkout that waits to be noted, the function that cancels its timer.
  const pending = new Map<string, () => void>();

  // A hash of the settings under which the record was made. If any of them changes, the same files
  // could make another tree, so an older record no longer matches.
  const rulesOf = async () => {
    const { version, objectFormat, ignoreCase = false } = await port.describe();
    const rules = [version, objectFormat, ignoreCase, largeObjectThresholdBytes];
    return sha256Hex(Buffer.from(JSON.stringify(rules)));
  };
  const ignoresOf = ({ kind, root }: CheckoutPlace) =>
    port.ignoreContext(kind === 'live' ? undefined : root);

  const keep = async (checkoutId: string): Promise<void> => {
    const last = captures.last(checkoutId);
    // A checkout of exactly 100,000 files is still noted, at a record of some 8 MB. A larger one
    // is skipped.
    if (!last || last.tree.size > MAX_FILES) return;
    const { tree, head, context: ignores, ignored } = last;
    const files = Array.from(tree.entries(), ({ path }): ComparedFile | undefined => {
      const reading = readingOf(tree.file(path)!);
      const { size, mtimeMs, ctimeMs = mtimeMs, readAt } = reading ?? {};
      if (size === undefined || readAt === undefined) return undefined;
      // The later of both times counts, since a tool can set the modification time back but the
      // change time still moves. With 1000 and 1500 the record has 1500. `filesNow` has to work it
      // out in the same way.
      return [path, size, Math.max(mtimeMs!, ctimeMs!), readAt];
    });
    // One file without a complete reading drops the whole record, because a list with gaps could
    // not show that nothing has changed.
    if (ignores === undefined || !files.every((file) => file !== undefined)) return;
    // Comes before the write, so that no record names a tree for which this step failed.
    const { treeId } = await recording.recordable(tree, head);
    const rules = await rulesOf();
    const record = { rules, head, ignores, ignored: [...ignored], files, treeId };
    const path = pathOf(checkoutId);
    await mkdir(dirname(path), { recursive: true });
    await writeFileAtomic(path, formatCompareRecord(record));
  };
  const keepNow = async (checkoutId: string) => {
    // Cancels the timer first, so that a call from `close` does not leave a second write behind.
    pending.get(checkoutId)?.();
    pending.delete(checkoutId);
    await keep(checkoutId).catch(() => undefined); // the next start looks at the files themselves
  };

  return {
    /** The tree that the files make, if none has changed since it was noted. */
    async recorded(checkoutId: string): Promise<string | undefined> {
      if (captures.last(checkoutId)) return undefined; // which knows more
      const text = await readFile(pathOf(checkoutId), 'utf8').catch((error: unknown) => {
        if (codeOf(error) !== 'ENOENT') throw error;
      });
      const record = text === undefined ? undefined : parseCompareRecord(text);
      if (!record) return undefined;
      const place = await placeOf(port, checkoutId);
      // Compares the head first and stops at the first mismatch. Listing the files is the largest
      // step and comes only after all of these agree.
      const isSameCheckout =
        record.head === place.baseRevisionId &&
        record.ignores === (await ignoresOf(place)) &&
        record.rules === (await rulesOf());
      if (!isSameCheckout) return undefined;
      // Uses the ignored paths as the capture noted them, so that the listing leaves out the same
      // ones.
      const ignored = new Set(record.ignored);
      const now = await filesNow(filesOf(place), (path) => coversPath(ignored, path));
      return isAsCompared(record, now) ? record.treeId : undefined;
    },

    /** Notes what the last capture found, once nothing more is saved for a while. */
    keepSoon(checkoutId: string): void {
      // Every call starts the wait again. Calls at 0 and 3 seconds lead to one write, at 8
      // seconds.
      pending.get(checkoutId)?.();
      pending.set(
        checkoutId,
        after(keepMilliseconds, () => void keepNow(checkoutId)),
      );
    },

    /** Notes what is still to be noted. */
    async close(): Promise<void> {
      await Promise.all([...pending.keys()].map(keepNow));
    },
  };
}

async function filesNow(
  files: FileSystemProvider,
  isIgnored: (path: string) => boolean,
): Promise<Map<string, FileNow>> {
  // Paths that are not versioned or are ignored stay out, so that a change to them does not count
  // as a change of the tree.
  const exclude = (path: string) => !qivPathPolicy.classify(path).versioned || isIgnored(path);
  const listed = await createListing(files, exclude).filesAt('');
  return new Map(
    listed.map(({ path, size, mtimeMs, ctimeMs = mtimeMs }) => [
      path,
      { size, changedAt: Math.max(mtimeMs, ctimeMs) },
    ]),
  );
}
