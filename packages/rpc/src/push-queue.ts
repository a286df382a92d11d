export interface PushQueue<Value> {
  /** Never waits; ignored once the queue is closed. `whenRead` runs when the reader takes it. */
  push(value: Value, whenRead?: () => void): void;
  /** Ends the sequence behind the values already pushed, or fails it there. Acts once. */
  close(failure?: { readonly error: unknown }): void;
  readonly iterable: AsyncIterableIterator<Value, undefined>;
}

/**
 * Turns pushed values into a sequence. The buffer has no bound: whoever pushes does the pacing. A
 * reader that stops early closes the queue, which `onStop` hears.
 */
export function createPushQueue<Value>(onStop?: () => void): PushQueue<Value> {
  type Result = IteratorResult<Value, undefined>;
  const end: Result = { done: true, value: undefined };
  let buffer: { readonly value: Value; readonly whenRead: (() => void) | undefined }[] = [];
  let taken = 0; // entries at the buffer's start; taking them out one by one would move the rest
  const readers: PromiseWithResolvers<Result>[] = [];
  let closed = false;
  let failed: { readonly error: unknown } | undefined;

  const close: PushQueue<Value>['close'] = (failure) => {
    if (closed) return;
    closed = true;
    if (failure && readers.length > 0) readers.shift()?.reject(failure.error);
    else failed = failure;
    for (const reader of readers.splice(0)) reader.resolve(end);
  };

  const take = (): (typeof buffer)[number] | undefined => {
    const entry = buffer[taken];
    if (!entry) return undefined;
    taken += 1;
    if (taken * 2 >= buffer.length) {
      buffer = buffer.slice(taken);
      taken = 0;
    }
    return entry;
  };

  return {
    push(value, whenRead) {
      if (closed) return;
      const reader = readers.shift();
      if (!reader) {
        buffer.push({ value, whenRead });
        return;
      }
      reader.resolve({ done: false, value });
      whenRead?.();
    },
    close,
    iterable: {
      [Symbol.asyncIterator]() {
        return this;
      },
      async next() {
        const entry = take();
        if (entry) {
          entry.whenRead?.();
          return { done: false, value: entry.value };
        }
        if (failed) {
          const { error } = failed;
          failed = undefined;
          throw error;
        }
        if (closed) return end;
        const reader = Promise.withResolvers<Result>();
        readers.push(reader);
        return reader.promise;
      },
      async return() {
        buffer = [];
        failed = undefined;
        if (!closed) {
          close();
          onStop?.();
        }
        return end;
      },
    },
  };
}
