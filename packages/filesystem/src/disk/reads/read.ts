import { constants, fstatSync } from 'node:fs';
import { open, readFile, type FileHandle } from 'node:fs/promises';
import type { ReadRange } from '@zorlen/types';
import { pulledStream, readRangeOf, streamChunkSize } from '../../byte-stream.ts';
import { refusal } from '../../errors.ts';
import { O_NOFOLLOW_ANY } from '../descriptors.ts';
import { identityOf, isSameEntry } from '../identity.ts';
import { stale, type HeldEntry, type RootFolder } from '../root-folder.ts';
import { onBehalfOf } from '../system-errors.ts';

/** Neither the system nor a port takes 2 GiB at once. Larger files are streamed. */
export const maximumReadBytes = 1024 * 1024 * 1024;

export function assertReadAtOnce(bytes: number, path: string): void {
  if (bytes <= maximumReadBytes) return;
  throw refusal('EFBIG', `more than ${maximumReadBytes} bytes cannot be read at once`, path);
}

export function readFileInside(root: RootFolder, path: string): Promise<Uint8Array<ArrayBuffer>> {
  return root.read(path, async (entry) => {
    const small = await readSmall(entry);
    if (small) return small;
    await using handle = await openHeld(entry, path);
    return await readWhole(handle, path);
  });
}

export interface FilePart {
  /** As many bytes as were asked for, fewer only at the end of the file. */
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** Differs when another file has taken the place of the one that was read before. */
  readonly identity: string;
}

export function readPartInside(
  root: RootFolder,
  path: string,
  { position, length }: { readonly position: number; readonly length: number },
): Promise<FilePart> {
  return root.read(path, async (entry) => {
    await using handle = await openHeld(entry, path);
    return {
      bytes: await readChunk(handle, position, length),
      identity: identityOf(entry.stats),
    };
  });
}

/**
 * The bytes of a small file, or nothing for any other entry. Node.js opens, reads and closes such a file in a
 * single turn of its threads. Most of the time of a read goes into those turns.
 */
export async function readSmall(entry: HeldEntry): Promise<Uint8Array<ArrayBuffer> | undefined> {
  const { isPinned, stats, reach } = entry;
  if (!isPinned || !stats.isFile() || stats.size > streamChunkSize) return undefined;
  const bytes = await readFile(reach);
  // Whoever gets them may give their buffer away, so they can't share it.
  return new Uint8Array(bytes.length === bytes.buffer.byteLength ? bytes.buffer : bytes);
}

/** Opens the file that is held, and no other that has taken its place. */
export async function openHeld(entry: HeldEntry, path: string): Promise<FileHandle> {
  const { isPinned, stats, reach } = entry;
  if (stats.isDirectory()) throw refusal('EISDIR', 'illegal operation on a directory', path);
  if (!stats.isFile()) throw refusal('EOPNOTSUPP', 'not a regular file', path);
  const handle = await open(reach, constants.O_RDONLY | constants.O_NONBLOCK | O_NOFOLLOW_ANY);
  try {
    if (!isPinned && !isSameEntry(fstatSync(handle.fd), stats)) throw stale(path);
    await entry.confirm();
    return handle;
  } catch (error) {
    await handle.close();
    throw error;
  }
}

/** Reads to the end of the file, wherever that is by then. */
async function readWhole(handle: FileHandle, path: string): Promise<Uint8Array<ArrayBuffer>> {
  const { size } = fstatSync(handle.fd);
  assertReadAtOnce(size, path);
  // Exactly as long as the file: to cut a large buffer takes as long as to read the file. Some files tell no size.
  let buffer = new ArrayBuffer(size || 1);
  let filled = 0;
  while (true) {
    const { bytesRead } = await handle.read(new Uint8Array(buffer, filled));
    filled += bytesRead;
    assertReadAtOnce(filled, path);
    const isWhole = filled === size && fstatSync(handle.fd).size === size;
    if (bytesRead === 0 || isWhole) return new Uint8Array(buffer.transfer(filled));
    if (filled === buffer.byteLength)
      buffer = buffer.transfer(filled + Math.max(filled, streamChunkSize));
  }
}

/** The file is opened by the first pull and stays the same one until the stream ends. */
export function streamFileInside(
  root: RootFolder,
  path: string,
  options: ReadRange = {},
): ReadableStream<Uint8Array> {
  const { start, end } = readRangeOf(options);
  let handle: FileHandle | undefined;
  return pulledStream(
    options.signal,
    start,
    (position) =>
      onBehalfOf(path, async () => {
        handle ??= await root.read(path, (entry) => openHeld(entry, path));
        return readChunk(handle, position, Math.min(streamChunkSize, end - position));
      }),
    async () => handle?.close(),
  );
}

/** The bytes at a position: as many as asked for, fewer only at the end of the file. */
export async function readChunk(
  handle: Pick<FileHandle, 'read'>,
  position: number,
  length: number,
): Promise<Uint8Array<ArrayBuffer>> {
  const chunk = new Uint8Array(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await handle.read(chunk, filled, length - filled, position + filled);
    if (bytesRead === 0) return chunk.slice(0, filled);
    filled += bytesRead;
  }
  return chunk;
}

/** The file's bytes in one buffer that is filled anew for each chunk. Small files take a single read. */
export async function* chunksOf(handle: FileHandle): AsyncGenerator<Buffer> {
  const { size } = fstatSync(handle.fd);
  const buffer = Buffer.allocUnsafe(Math.min(size + 1, streamChunkSize));
  let position = 0;
  do {
    const { bytesRead } = await handle.read(buffer, 0, buffer.length, position);
    if (bytesRead === 0) return;
    position += bytesRead;
    yield buffer.subarray(0, bytesRead);
  } while (position !== size);
}
