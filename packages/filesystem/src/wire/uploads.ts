// Streams that are written elsewhere. Ports carry none, so the writer sends one part after the other, each once the
// part before has been taken.

import { randomUuid } from '@zorlen/core';
import { z } from 'zod';
import { streamChunkSize } from '../byte-stream.ts';
import { FileSystemError } from '../errors.ts';
import { bytes } from './schemas.ts';

/** Names a stream among those of one connection. */
export const uploadId = z.string().max(64);
export const uploadPart = z.union([bytes, z.literal(['end', 'failure'])]);

export type UploadPart = z.infer<typeof uploadPart>;

export interface UploadCalls {
  /** Has the stream of this name written. It settles once the file is whole, or left as it was. */
  write(upload: string): Promise<void>;
  send(upload: string, part: UploadPart): Promise<void>;
}

/** Fails with the source's own failure, if that is why nothing was written. */
export async function sendStream(
  source: ReadableStream<Uint8Array>,
  { write, send }: UploadCalls,
): Promise<void> {
  const upload = randomUuid();
  const reader = source.getReader();
  let sourceFailure: { readonly error: unknown } | undefined;
  const sendAll = async (): Promise<void> => {
    try {
      for (;;) {
        const { done, value } = await reader.read().catch((error: unknown) => {
          sourceFailure = { error };
          throw error;
        });
        if (done) return await send(upload, 'end');
        for (let start = 0; start < value.length; start += streamChunkSize) {
          await send(upload, value.slice(start, start + streamChunkSize));
        }
      }
    } catch {
      await send(upload, 'failure');
    }
  };
  const written = write(upload);
  sendAll().catch(() => undefined); // the answer to the write tells
  try {
    await written;
  } catch (error) {
    const reason = sourceFailure ? sourceFailure.error : error;
    await reader.cancel(reason).catch(() => undefined);
    throw reason;
  }
}

/** The streams that come over one connection. */
export class Uploads {
  readonly #writers = new Map<string, WritableStreamDefaultWriter<Uint8Array>>();

  /** Hands the stream to the work that writes it, and lets go of it afterwards. */
  async receive<Result>(
    upload: string,
    signal: AbortSignal,
    work: (source: ReadableStream<Uint8Array>) => Promise<Result>,
  ): Promise<Result> {
    const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
    const writer = writable.getWriter();
    writer.closed.catch(() => undefined); // whoever sends hears of it
    const abort = () => void writer.abort(signal.reason);
    signal.addEventListener('abort', abort);
    this.#writers.set(upload, writer);
    try {
      return await work(readable);
    } finally {
      this.#writers.delete(upload);
      signal.removeEventListener('abort', abort);
      await writer.abort().catch(() => undefined); // nobody takes what still waits
    }
  }

  /** Settles once the part has been taken. */
  async take(upload: string, part: UploadPart): Promise<void> {
    const writer = this.#writers.get(upload);
    if (!writer) throw new FileSystemError('EBADF', 'EBADF: nobody writes this stream any more.');
    if (part === 'end') await writer.close();
    else if (part === 'failure') await writer.abort(new Error('The stream has failed.'));
    else await writer.write(part);
  }
}
