import { concatBytes } from '@zorlen/core';
import { ArchiveError } from './archive-error.ts';

/** Reads a stream to its end, and no further than the maximum. */
export async function readBoundedStream(
  stream: ReadableStream<Uint8Array>,
  maximumBytes: number,
  onChunk?: () => void,
): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of stream) {
    onChunk?.();
    length += chunk.length;
    if (length > maximumBytes) {
      const message = `Stream exceeds ${maximumBytes} bytes.`;
      throw new ArchiveError('EXTRACTION_REFUSED', message, { reason: 'limit' }); // leaving the loop cancels the stream
    }
    chunks.push(chunk);
  }
  return concatBytes(chunks);
}
