/*
 * Streams a file to a ".part" beside its target, checks length and SHA-512 on the way, and renames
 * it once both match. The caller thus finds the whole file under the final name or an error, and
 * the partial file is removed either way.
 */
import { createHash } from 'node:crypto';
import { open, rename, rm } from 'node:fs/promises';
import { retryWhileHeldOpen } from '@zorlen/core';
import { ArchiveError } from './archive-error.ts';
import { stallWatch } from './stall-watch.ts';

export interface DownloadVerifiedInput {
  /** Redirects are refused. */
  readonly url: string;
  /** Where the file goes. It stands there only when it is whole. */
  readonly path: string;
  /** The file's SHA-512 digest in base64. */
  readonly sha512: string;
  readonly byteLength: number;
  /**
   * Called with the total received so far, after that much has been written.
   */
  onProgress?(bytes: number): void;
}

const stallTimeoutMilliseconds = 60_000;

/** Downloads a large file to the disk. Its length and digest are checked while it arrives. */
export async function downloadVerified(input: DownloadVerifiedInput): Promise<void> {
  const { url, path } = input;
  const unfinished = `${path}.part`;
  const stall = stallWatch(stallTimeoutMilliseconds);
  try {
    const response = await fetch(url, {
      redirect: 'manual',
      credentials: 'omit',
      signal: stall.signal,
    });
    if (!response.ok || !response.body) {
      // Lets go of the connection, as the body of a failed answer isn't read.
      await response.body?.cancel();
      const message = `${url} could not be downloaded: HTTP ${response.status}.`;
      throw new ArchiveError('DOWNLOAD_FAILED', message, { reason: 'http-status', path: url });
    }
    await write(response.body, unfinished, { ...input, onChunk: stall.progress });
    // `write` has closed the file by now, so the rename acts on a finished one.
    await retryWhileHeldOpen(process.platform, () => rename(unfinished, path));
  } finally {
    stall.stop();
    await rm(unfinished, { force: true });
  }
}

async function write(
  body: ReadableStream<Uint8Array>,
  path: string,
  {
    url,
    sha512,
    byteLength,
    onProgress,
    onChunk,
  }: DownloadVerifiedInput & { readonly onChunk: () => void },
): Promise<void> {
  // Clears what an interrupted run left, because "wx" refuses an existing file.
  await rm(path, { force: true });
  await using file = await open(path, 'wx', 0o600);
  const hash = createHash('sha512');
  const refuse = (reason: 'byte-length' | 'digest', what: string): never => {
    const message = `${url} does not match its pinned ${what}.`;
    throw new ArchiveError('INTEGRITY_MISMATCH', message, { reason, path: url });
  };
  let received = 0;
  for await (const chunk of body) {
    onChunk();
    received += chunk.length;
    // Checked before writing, so the file never grows beyond the pinned length.
    if (received > byteLength) refuse('byte-length', 'length');
    hash.update(chunk);
    await file.writeFile(chunk); // goes on where the last one ended
    onProgress?.(received);
  }
  if (received !== byteLength) refuse('byte-length', 'length');
  if (hash.digest('base64') !== sha512) refuse('digest', 'integrity');
  // Brings the content to the disk before the rename gives it its final name.
  await file.sync();
}
