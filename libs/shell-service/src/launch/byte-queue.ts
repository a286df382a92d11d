import { randomUUID } from 'node:crypto';
import { channel } from 'node:diagnostics_channel';
import type { Readable } from 'node:stream';
import { codeOf, every } from '@zorlen/core';
import type { LaunchAnnouncement } from './announcement.ts';

export interface QueueIdentity {
  readonly commandId: string;
  readonly stream: 'stdout' | 'stderr' | 'pty';
}

/** Output on its way from a program to whoever reads it, who sets the pace. */
export interface ByteQueue {
  push(chunk: Uint8Array): void;
  end(): void;
  /** Ends the queue once nothing has come for a while, and then calls back. */
  finish(closed: () => void): void;
  readonly iterable: AsyncIterable<Uint8Array>;
}

const highWater = 64; // chunks
const lowWater = 32;
/** A program that has ended may have left output in its pipe. */
const quietMilliseconds = 200;

const diagnostics = channel('qiv:shell-queue');

export function byteQueue(
  pause: () => void,
  resume: () => void,
  identity: QueueIdentity,
): ByteQueue {
  const chunks: Uint8Array[] = [];
  const counters = { queuedBytes: 0, queuedChunks: 0, peakBytes: 0, peakChunks: 0 };
  const turns = { pauses: 0, resumes: 0 };
  const queueId = randomUUID();
  let isPaused = false;
  let isEnded = false;
  let lastPush = performance.now();
  let wake = Promise.withResolvers<void>();

  const publish = (bytes = 0) => {
    counters.queuedBytes += bytes;
    counters.queuedChunks = chunks.length;
    counters.peakBytes = Math.max(counters.peakBytes, counters.queuedBytes);
    counters.peakChunks = Math.max(counters.peakChunks, chunks.length);
    if (diagnostics.hasSubscribers) {
      diagnostics.publish(Object.freeze({ ...identity, queueId, ...counters, ...turns }));
    }
  };
  const tellReader = () => {
    wake.resolve();
    wake = Promise.withResolvers();
  };
  const end = () => {
    isEnded = true;
    tellReader();
    publish();
  };
  return {
    end,
    push(chunk) {
      chunks.push(chunk);
      lastPush = performance.now();
      if (chunks.length >= highWater && !isPaused) {
        isPaused = true;
        turns.pauses += 1;
        pause();
      }
      publish(chunk.length);
      tellReader();
    },
    finish(closed) {
      const stop = every(quietMilliseconds / 4, () => {
        const isQuiet =
          chunks.length === 0 && !isPaused && performance.now() - lastPush >= quietMilliseconds;
        if (!isEnded && !isQuiet) return;
        stop();
        end();
        closed();
      });
    },
    iterable: {
      async *[Symbol.asyncIterator]() {
        try {
          for (;;) {
            const chunk = chunks.shift();
            if (chunk === undefined) {
              if (isEnded) return;
              await wake.promise;
              continue;
            }
            if (isPaused && chunks.length < lowWater) {
              isPaused = false;
              turns.resumes += 1;
              resume();
            }
            publish(-chunk.length);
            yield chunk;
          }
        } finally {
          end(); // nobody reads the rest, and `finish` would wait for that
        }
      },
    },
  };
}

/** A queue of what a stream brings, after the announcement if there is one. */
export function queueStream(
  stream: Readable,
  identity: QueueIdentity,
  announcement?: LaunchAnnouncement,
): ByteQueue {
  const queue = byteQueue(
    () => stream.pause(),
    () => stream.resume(),
    identity,
  );
  const end = (isEndOfFile: boolean) => {
    announcement?.end(isEndOfFile);
    queue.end();
  };
  stream.on('data', (chunk: Buffer) => {
    const rest = announcement ? announcement.pass(chunk) : chunk;
    if (rest) queue.push(rest);
  });
  stream.once('end', () => end(true));
  stream.once('close', () => end(false));
  stream.once('error', (error) => end(codeOf(error) === 'EIO')); // so a terminal tells that its program has ended
  return queue;
}
