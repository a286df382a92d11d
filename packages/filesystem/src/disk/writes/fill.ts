// The ways a file's new bytes reach its temporary sibling, and how each is recognised once published.
import { createHash } from 'node:crypto';
import { constants, fstatSync } from 'node:fs';
import { chmod, copyFile, open, unlink, type FileHandle } from 'node:fs/promises';
import type { EntryReceipt } from '@zorlen/types';
import { chunksOf } from '../reads/read.ts';
import { createSynced } from './atomic-write.ts';

/** Creates the sibling, fills it and syncs it. */
export type Fill = (sibling: Sibling) => Promise<Filled>;

export interface Sibling {
  readonly path: string;
  /** Absent for a new file that gets what the creation mask leaves. */
  readonly permissions: number | undefined;
}

export interface Filled {
  /** Reads the published file back. Where it is missing, being the same entry is enough. */
  readonly isIntact?: (file: FileHandle) => Promise<boolean>;
  /** What the write's receipt tells besides. */
  readonly receipt?: Pick<EntryReceipt, 'facts' | 'largeObject'>;
}

export function fillWithBytes(bytes: Uint8Array): Fill {
  return async ({ path, permissions }) => {
    await createSynced(path, permissions, (file) => file.writeFile(bytes));
    return { isIntact: (file) => holdsBytes(file, bytes) };
  };
}

export function fillWithStream(source: ReadableStream<Uint8Array>): Fill {
  return async ({ path, permissions }) => {
    const digest = await createSynced(path, permissions, (file) => writeStreamTo(file, source));
    return { isIntact: (file) => publishedDigestEquals(file, digest) };
  };
}

/** Shares the source's storage where the file system can. */
export function fillWithCopy(source: string): Fill {
  return async ({ path, permissions }) => {
    const mode = permissions ?? (await modeOfNewFile(path));
    await copyFile(source, path, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    await chmod(path, mode | OWNER_WRITES); // the copy brought the source's along
    await using file = await open(path, 'r+');
    await file.chmod(mode);
    await file.sync();
    return {};
  };
}

export interface StreamDigest {
  readonly size: number;
  readonly sha256: string;
}

/** Writes a stream chunk by chunk, and cancels it when that fails. */
async function writeStreamTo(
  file: FileHandle,
  source: ReadableStream<Uint8Array>,
): Promise<StreamDigest> {
  const digest = createHash('sha256');
  let size = 0;
  const reader = source.getReader();
  try {
    while (true) {
      const { done, value } = await reader.read();
      if (done) return { size, sha256: digest.digest('hex') };
      await file.writeFile(value); // continues where the last chunk ended
      digest.update(value);
      size += value.length;
    }
  } catch (error) {
    await reader.cancel(error).catch(() => undefined);
    throw error;
  }
}

async function publishedDigestEquals(file: FileHandle, expected: StreamDigest): Promise<boolean> {
  const digest = createHash('sha256');
  let size = 0;
  for await (const chunk of chunksOf(file)) {
    size += chunk.length;
    if (size > expected.size) return false;
    digest.update(chunk);
  }
  return size === expected.size && digest.digest('hex') === expected.sha256;
}

async function holdsBytes(file: FileHandle, expected: Uint8Array): Promise<boolean> {
  let position = 0;
  for await (const chunk of chunksOf(file)) {
    const end = position + chunk.length;
    if (!chunk.equals(expected.subarray(position, end))) return false;
    position = end;
  }
  return position === expected.length;
}

const OWNER_WRITES = 0o200; // a file has to be open for writing to be synced everywhere

/** Only a new file shows what the creation mask leaves of its permissions. */
async function modeOfNewFile(path: string): Promise<number> {
  await using file = await open(path, 'wx');
  await unlink(path);
  return fstatSync(file.fd).mode;
}
