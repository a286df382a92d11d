import { setTimeout as wait } from 'node:timers/promises';
import { CodedError, codeOf, mapInLanes } from '@zorlen/core';
import type { FileMode, FileSystemProvider } from '@zorlen/types';
import type { RevisionFile } from '../contract/tree.ts';
import { pointerFileOf } from '../large-objects/pointer.ts';
import { largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { createPace } from '../objects/pace.ts';
import type { UnsavedReason } from '../channel/status.ts';
import type { CaptureOptions } from './capture.ts';
import { emptyIfMissing, isUnreadable, type ListedEntry } from './listing.ts';

export type LargeFileRule = (path: string, size: number) => boolean;

export type Content = Omit<RevisionFile, 'mode'>;

/** Files and batches that are read side by side. */
const readingLanes = 8;

export function createReader(
  files: FileSystemProvider,
  { largeFiles, inheritedMode, signal }: CaptureOptions,
) {
  const pace = createPace();
  const readOne = async (file: ListedEntry, isLarge: LargeFileRule): Promise<Content> => {
    const { path, size } = file;
    const { readFileStream } = files;
    const isByReference = size > largeObjectThresholdBytes && isLarge(path, size);
    if (isByReference && largeFiles && readFileStream) {
      const open = () => readFileStream.call(files, path, signal && { signal });
      const deferred = await largeFiles.recorded?.(file, open);
      if (deferred) return { content: new Uint8Array(), deferred };
      const largeObject = await largeFiles.store(open);
      return { content: pointerFileOf(largeObject), largeObject };
    }
    if (size > MAX_WHOLE_BYTES) {
      const message = `${path} is too large to be saved. Let Git LFS keep it, or ignore it.`;
      throw new CodedError('FILE_TOO_LARGE', message);
    }
    return { content: await files.readFile(path) };
  };

  /** Its size decides how it is read, and it may have grown since it was listed. */
  const readNow = async (file: ListedEntry, isLarge: LargeFileRule) => {
    const now = { ...file, ...(await files.stat(file.path)) };
    return [now, await readOne(now, isLarge)] as const;
  };

  /** Other programs empty a file before they write it anew. */
  const readOnceWritten = async (file: ListedEntry, isLarge: LargeFileRule, read?: Content) => {
    let [now, found] = read ? [file, read] : await readNow(file, isLarge);
    for (let again = 1; again <= READS_AGAIN && isBeingWritten(now, found); again += 1) {
      await wait(WRITING_MILLISECONDS);
      [now, found] = await readNow(file, isLarge);
    }
    return [now, found] as const;
  };

  return {
    /**
     * Reads files side by side, and goes on once each was taken. Those that vanish meanwhile are left out, and so are those
     * that can't be read, which are refused; any other failure ends the reading.
     */
    async readAll(
      wanted: readonly ListedEntry[],
      take: (file: ListedEntry, content: Content) => Promise<void>,
      refuse: (path: string, reason: UnsavedReason) => void,
      isLarge: LargeFileRule = () => false,
    ): Promise<void> {
      const readBatch = async (batch: readonly ListedEntry[]) => {
        signal?.throwIfAborted();
        const small =
          batch.length > 1 && (await files.readSmallFiles?.(batch.map(({ path }) => path)));
        for (const file of batch) {
          await pace();
          const bytes = small && small.get(file.path);
          const read = bytes && { content: bytes };
          const [now, content] = await readOnceWritten(file, isLarge, read || undefined).catch(
            (error: unknown) => {
              const reason = reasonOf(error);
              if (!reason) return emptyIfMissing(error);
              refuse(file.path, reason);
              return [];
            },
          );
          if (now && content) await take(now, content);
        }
      };
      // Each of these is in memory as a whole until it was taken.
      const isHeavy = ({ path, size }: ListedEntry) =>
        size > largeObjectThresholdBytes && !isLarge(path, size);
      const light = wanted.filter((file) => !isHeavy(file));
      await mapInLanes(batchesOf(light), readingLanes, readBatch);
      for (const file of wanted.filter(isHeavy)) await readBatch([file]);
    },

    async modeOf({ path, mode }: ListedEntry): Promise<FileMode> {
      if (inheritedMode) return inheritedMode(path) ?? '100644';
      const found = mode ?? (await files.getFileMode?.(path).catch(emptyIfMissing));
      return typeof found === 'string' ? found : '100644';
    },
  };
}

/** A program that writes for longer is waited for by whoever saves. */
const READS_AGAIN = 5;
const WRITING_MILLISECONDS = 20;

function isBeingWritten(
  { size, mtimeMs }: ListedEntry,
  { content, largeObject, deferred }: Content,
): boolean {
  const length = largeObject?.size ?? deferred?.size ?? content.length;
  const age = Date.now() - mtimeMs;
  return length !== size || (size === 0 && age >= 0 && age < WRITING_MILLISECONDS);
}

function reasonOf(error: unknown): UnsavedReason | undefined {
  if (codeOf(error) === 'FILE_TOO_LARGE') return 'size';
  return isUnreadable(error) ? 'unreadable' : undefined;
}

/** Node.js reads no larger file at once. */
export const MAX_WHOLE_BYTES = 2 ** 31 - 1;

// The contents of a batch arrive all at once, which holds up the thread for a moment.
const maximumBatchFiles = 200;
const maximumBatchBytes = 2 * 1024 * 1024;

/** Small files in groups, and each larger one by itself. */
function batchesOf(files: readonly ListedEntry[]): ListedEntry[][] {
  const batches: ListedEntry[][] = [];
  let batch: ListedEntry[] = [];
  let bytes = 0;
  for (const file of files) {
    const isFull = batch.length === maximumBatchFiles || bytes + file.size > maximumBatchBytes;
    if (batch.length === 0 || isFull) {
      batch = [];
      bytes = 0;
      batches.push(batch);
    }
    batch.push(file);
    bytes += file.size;
  }
  return batches;
}
