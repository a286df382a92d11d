import { ReadableStream, type ReadableStreamDefaultController } from 'node:stream/web';

export interface ByteQueue {
  /** Ignored once the queue has ended. */
  push(bytes: Uint8Array): void;
  end(): void;
  /** The bytes for the one reader. When it leaves, the rest is dropped. */
  readonly iterable: AsyncIterable<Uint8Array>;
}

export interface QueueFlow {
  /** The reader has fallen behind. */
  pause(): void;
  /** The reader has caught up, or left. */
  resume(): void;
}

const fullBytes = 1024 * 1024;

export function createByteQueue(flow?: QueueFlow): ByteQueue {
  let isOver = false;
  let controller!: ReadableStreamDefaultController<Uint8Array>;
  const iterable = new ReadableStream<Uint8Array>(
    {
      start(given) {
        controller = given;
      },
      pull: () => flow?.resume(),
      cancel() {
        isOver = true;
        flow?.resume();
      },
    },
    { highWaterMark: fullBytes, size: (chunk) => chunk?.length ?? 0 },
  );
  return {
    iterable,
    push(bytes) {
      if (isOver || bytes.length === 0) return;
      controller.enqueue(bytes);
      if ((controller.desiredSize ?? 0) <= 0) flow?.pause();
    },
    end() {
      if (isOver) return;
      isOver = true;
      controller.close();
    },
  };
}
