import { pulledStream, readRangeOf, streamChunkSize } from '../byte-stream.ts';

export interface RangeStreamOptions {
  readonly chunkBytes?: number;
  readonly signal?: AbortSignal | undefined;
  readonly offset?: number | undefined;
  /** Without a length, the stream goes to the end of the file. */
  readonly length?: number | undefined;
}

/** Reads a file elsewhere by one ranged read for each pull, so that a slow reader holds little of it. */
export function rangeStream(
  readRange: (position: number, length: number) => Promise<Uint8Array>,
  { chunkBytes = streamChunkSize, signal, offset = 0, length }: RangeStreamOptions = {},
): ReadableStream<Uint8Array> {
  if (!Number.isSafeInteger(chunkBytes) || chunkBytes <= 0) {
    throw new RangeError(`chunkBytes must be a positive whole number, not ${chunkBytes}.`);
  }
  const { start, end } = readRangeOf({ position: offset, ...(length !== undefined && { length }) });
  let isAtEnd = false;
  return pulledStream(signal, start, async (position) => {
    const wanted = Math.min(chunkBytes, end - position);
    if (isAtEnd || wanted <= 0) return new Uint8Array();
    const chunk = await readRange(position, wanted);
    isAtEnd = chunk.length < wanted;
    return chunk;
  });
}
