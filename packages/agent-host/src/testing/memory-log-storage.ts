import { concatBytes } from '@zorlen/core';
import type { LogStorage } from '../log/appender.ts';

export interface MemoryLogStorage extends LogStorage {
  text: string;
  /** The next operations of a name fail, after an append has written half of its bytes. */
  failNext(operation: 'append' | 'truncate', error: Error): void;
  readonly isClosed: boolean;
}

/** A log's file in memory, whose disk can fail. */
export function createMemoryLogStorage(
  text = '',
  options: Pick<LogStorage, 'fencesAppends'> = {},
): MemoryLogStorage {
  let bytes: Uint8Array = Buffer.from(text);
  let isClosed = false;
  const failures = new Map<string, Error>();
  const takeFailure = (operation: string) => {
    const failure = failures.get(operation);
    failures.delete(operation);
    return failure;
  };
  return {
    ...options,
    get text() {
      return Buffer.from(bytes).toString();
    },
    set text(replacement) {
      bytes = Buffer.from(replacement);
    },
    get isClosed() {
      return isClosed;
    },
    failNext: (operation, error) => void failures.set(operation, error),
    async *read(from) {
      // Lines must come whole, wherever the pieces end.
      for (let at = from; at < bytes.length; at += 1000) yield bytes.subarray(at, at + 1000);
    },
    size: async () => bytes.length,
    exclusive: (section) => section(),
    async append(added) {
      const failure = takeFailure('append');
      bytes = concatBytes([bytes, failure ? added.subarray(0, added.length / 2) : added]);
      if (failure) throw failure;
    },
    async truncate(length) {
      const failure = takeFailure('truncate');
      if (failure) throw failure;
      bytes = bytes.slice(0, length);
    },
    async close() {
      isClosed = true;
    },
  };
}
