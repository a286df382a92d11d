import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { after, codeOf, mapInLanes, sha256Hex } from '@zorlen/core';
import { qivPathPolicy } from '@zorlen/filesystem';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { FileSystemProvider } from '@zorlen/types';
import { coversPath, isIgnoreRules } from '../capture/ignored-paths.ts';
import { readingOf } from '../capture/readings.ts';
import { createListing, emptyIfMissing } from '../capture/listing.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import { isLink, type ImmutableRevisionTree } from '../contract/tree.ts';
import { largeObjectThresholdBytes, largestInHistoryBytes } from '../large-objects/policy.ts';
import { createPace } from '../objects/pace.ts';
import {
  formatCompareRecord,
  isAsCompared,
  parseCompareRecord,
  type ComparedFile,
  type FileNow,
} from '../records/compare.ts';
import type { Captures } from './captures.ts';
import type { FilteredFiles } from './filtered-files.ts';
import { placeOf, rootOf } from './places.ts';
import type { Recording } from './recording.ts';
import type { StayingFiles } from './staying-files.ts';
import { unchangedFiles } from './unchanged-files.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';

/** The record takes some 80 bytes for each file, and is written after every pause. */
const MAX_FILES = 100_000;

/** Ignore files that are read side by side. */
const readingLanes = 8;

/** Further edits mostly follow within this time. */
const keepMilliseconds = 5000;

export interface ComparisonsOptions {
  readonly port: Pick<
    RevisionPort,
    | 'describe'
    | 'ignoreContext'
    | 'largeFileKeepers'
    | 'listTree'
    | 'listWorktrees'
    | 'readRevision'
    | 'readTree'
  >;
  readonly captures: Captures;
  readonly stayingFiles: Pick<StayingFiles, 'keep'>;
  readonly filteredFiles: Pick<FilteredFiles, 'keep'>;
  readonly recording: Recording;
  readonly filesOf: (place: CheckoutPlace) => FileSystemProvider;
  readonly pathOf: (checkoutId: string) => string;
}

export type Comparisons = ReturnType<typeof createComparisons>;

/** Remembers over a restart which tree the files of a checkout made, so that nobody reads them all to see no change. */
export function createComparisons(options: ComparisonsOptions) {
  const { port, captures, recording, filesOf, pathOf } = options;
  const pending = new Map<string, () => void>();
  const unread = new Map<string, ReadonlyMap<string, FileNow>>();

  const rulesOf = async (files: readonly ComparedFile[]) => {
    const { version, objectFormat, ignoreCase = false } = await port.describe();
    const hasLarge = files.some(([, size]) => size > largeObjectThresholdBytes);
    const keepers = hasLarge && (await port.largeFileKeepers());
    const limits = [largeObjectThresholdBytes, largestInHistoryBytes];
    const rules = [version, objectFormat, ignoreCase, limits, keepers];
    return sha256Hex(Buffer.from(JSON.stringify(rules)));
  };

  /** All that decides what is left out. Rules that leave out themselves aren't among the files that are compared. */
  const ignoresOf = async (
    place: CheckoutPlace,
    context: string | undefined,
    ignored: Iterable<string>,
  ): Promise<string> => {
    const paths = [...ignored].filter(isIgnoreRules).toSorted();
    const texts = await mapInLanes(paths, readingLanes, (path) =>
      filesOf(place).readFile(path, 'utf8').catch(emptyIfMissing),
    );
    return sha256Hex(Buffer.from(JSON.stringify([context, paths, texts])));
  };

  const keep = async (checkoutId: string): Promise<void> => {
    const last = captures.last(checkoutId);
    // Of files that can't be saved, the person is to hear again after the next start.
    if (!last || last.tree.size > MAX_FILES || last.unsaved.size > 0) return;
    const { tree, head, context, ignored } = last;
    if (context === undefined) return;
    const files: ComparedFile[] = [];
    const pace = createPace();
    for (const path of filesAndLinksIn(tree)) {
      const reading = readingOf(tree.item(path)!);
      if (!reading) return;
      const { size, mtimeMs, ctimeMs = mtimeMs, readAt } = reading;
      files.push([path, size, Math.max(mtimeMs, ctimeMs), readAt]);
      await pace();
    }
    const place = await placeOf(port, checkoutId);
    const ignores = await ignoresOf(place, context, ignored);
    const { treeId } = await recording.recordable(tree, head);
    const rules = await rulesOf(files);
    const record = { rules, head, ignores, ignored: [...ignored], files, treeId };
    const path = pathOf(checkoutId);
    await makeRepositoryFolder(dirname(path));
    await writeFileAtomic(path, await formatCompareRecord(record));
  };
  const keepNow = async (checkoutId: string) => {
    pending.get(checkoutId)?.();
    pending.delete(checkoutId);
    for (const files of [options.stayingFiles, options.filteredFiles]) {
      await files.keep(checkoutId).catch(() => undefined); // what is known from before holds as well
    }
    await keep(checkoutId).catch(() => undefined); // the next start looks at the files themselves
  };

  return {
    /** The tree that the files make, if none has changed since it was noted. Otherwise the next capture reads what has. */
    async recorded(checkoutId: string): Promise<string | undefined> {
      if (captures.last(checkoutId)) return undefined; // which knows more
      const text = await readFile(pathOf(checkoutId), 'utf8').catch((error: unknown) => {
        if (codeOf(error) !== 'ENOENT') throw error;
      });
      const record = text === undefined ? undefined : await parseCompareRecord(text);
      if (!record) return undefined;
      const place = await placeOf(port, checkoutId);
      const context = await port.ignoreContext(rootOf(place));
      const isSameCheckout =
        record.head === place.baseRevisionId &&
        record.ignores === (await ignoresOf(place, context, record.ignored)) &&
        record.rules === (await rulesOf(record.files));
      if (!isSameCheckout) return undefined;
      const ignored = new Set(record.ignored);
      const now = await filesNow(filesOf(place), (path) => coversPath(ignored, path));
      if (!isAsCompared(record, now)) {
        const unchanged = await unchangedFiles(port, record, now);
        if (unchanged) captures.beginWith(checkoutId, unchanged);
        return undefined;
      }
      captures.noteIgnored(checkoutId, ignored);
      unread.set(checkoutId, now);
      return record.treeId;
    },

    /** The files that were just found unchanged, for whoever looks at them first. */
    takeUnread(checkoutId: string): ReadonlyMap<string, FileNow> | undefined {
      const files = unread.get(checkoutId);
      unread.delete(checkoutId);
      return files;
    },

    /** Notes what the last capture found, once nothing more is saved for a while. */
    keepSoon(checkoutId: string): void {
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

function* filesAndLinksIn(tree: ImmutableRevisionTree): Generator<string> {
  for (const { path } of tree.entries()) yield path;
  for (const [path, other] of tree.others()) if (isLink(other)) yield path;
}

async function filesNow(
  files: FileSystemProvider,
  isIgnored: (path: string) => boolean,
): Promise<Map<string, FileNow>> {
  const exclude = (path: string) => !qivPathPolicy.classify(path).versioned || isIgnored(path);
  const listed = await createListing(files, { exclude }).entriesAt('');
  const now = new Map<string, FileNow>();
  const pace = createPace();
  for (const { path, size, mtimeMs, ctimeMs = mtimeMs } of listed) {
    now.set(path, { size, mtimeMs, ctimeMs, changedAt: Math.max(mtimeMs, ctimeMs) });
    await pace();
  }
  return now;
}
