import type { ReadRange } from '@zorlen/types';

/** The chunk of every streamed read, copy and digest. */
export const streamChunkSize = 256 * 1024;

/** Streams bytes that are already in hand, one copied chunk for each pull. */
export function bufferToStream(
  bytes: Uint8Array,
  options: ReadRange = {},
): ReadableStream<Uint8Array> {
  const range = readRangeOf(options);
  const end = Math.min(range.end, bytes.length);
  return pulledStream(options.signal, range.start, async (position) => {
    const chunk = bytes.subarray(position, Math.min(position + streamChunkSize, end));
    return new Uint8Array(chunk); // `slice` of a Node.js buffer is no copy
  });
}

/**
 * A stream that asks for the chunk at a position only when it is pulled. An empty chunk ends it; `close` lets go of
 * what reading has opened, whichever way it ends. A stream that is cancelled during a read calls it once more after
 * that, since the read may have opened something only then.
 */
export function pulledStream(
  signal: AbortSignal | undefined,
  start: number,
  read: (position: number) => Promise<Uint8Array>,
  close: (reason?: unknown) => Promise<void> = async () => undefined,
): ReadableStream<Uint8Array> {
  let position = start;
  let isCancelled = false;
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const chunk = await nextChunk();
        if (isCancelled) {
          await close();
        } else if (chunk.length > 0) {
          position += chunk.length;
          controller.enqueue(chunk);
        } else {
          await close();
          controller.close();
        }
      },
      async cancel(reason) {
        isCancelled = true;
        await close(reason);
      },
    },
    { highWaterMark: 0 }, // nothing is read ahead of a pull
  );

  async function nextChunk(): Promise<Uint8Array> {
    try {
      assertNotAborted(signal);
      const chunk = await read(position);
      assertNotAborted(signal);
      return chunk;
    } catch (error) {
      await close().catch(() => undefined); // must not hide the first failure
      throw error;
    }
  }
}

/** Checks the options of a streamed read and answers where it starts and where it has to end. */
export function readRangeOf({ position = 0, length }: ReadRange): { start: number; end: number } {
  assertByteCount('position', position);
  if (length === undefined) return { start: position, end: Number.MAX_SAFE_INTEGER };
  assertByteCount('length', length);
  if (position > Number.MAX_SAFE_INTEGER - length) {
    throw new RangeError('position plus length must not exceed the safe integer range.');
  }
  return { start: position, end: position + length };
}

function assertByteCount(name: string, value: number): void {
  if (!Number.isSafeInteger(value) || value < 0) {
    throw new RangeError(`${name} must be a whole number of bytes, not ${value}.`);
  }
}

function assertNotAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new DOMException('The operation was aborted.', 'AbortError');
}
