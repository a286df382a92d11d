// What some browsers lack of what our code is written for. The page loads this first.

if (!(Symbol.asyncIterator in ReadableStream.prototype)) {
  Object.defineProperty(ReadableStream.prototype, Symbol.asyncIterator, {
    async *value<Chunk>(this: ReadableStream<Chunk>) {
      const reader = this.getReader();
      let isDone = false;
      try {
        for (;;) {
          const next = await reader.read();
          isDone = next.done;
          if (next.done) return;
          yield next.value;
        }
      } finally {
        if (!isDone) await reader.cancel();
        reader.releaseLock();
      }
    },
    configurable: true,
    writable: true,
  });
}
