import { realpath, stat } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import type { ImportChoice } from '@zorlen/page-channels';

/** Files that a person opened with the application, until a page imports them. */
export interface OpenFileQueue {
  /** Takes what can be opened, and gives the length of the queue. */
  enqueue(candidates: readonly string[]): number;
  hasPending(): boolean;
  /** Grants all of them to a page. When one can't be had, none is told. */
  consume(owner: string): Promise<ImportChoice[]>;
}

export interface OpenFileOptions {
  readonly maxFiles: number;
  /** The endings with their dots, in lower case. */
  readonly extensions: readonly string[];
  readonly maxBytes: number;
  grant(path: string, owner: string): Promise<ImportChoice>;
}

export function createOpenFileQueue(options: OpenFileOptions): OpenFileQueue {
  const { maxFiles, extensions, maxBytes, grant } = options;
  const queue = new Set<string>();

  const canOpen = (path: string) =>
    isAbsolute(path) && extensions.some((extension) => path.toLowerCase().endsWith(extension));

  const grantFile = async (path: string, owner: string): Promise<ImportChoice> => {
    const name = basename(path);
    const canonical = await realpath(path);
    const file = await stat(canonical);
    if (!file.isFile() || file.size === 0 || file.size > maxBytes) {
      throw new Error(`Qiv refused opened file outside the 1–${maxBytes} byte limit: ${name}`);
    }
    return { name, grant: (await grant(canonical, owner)).grant };
  };

  return {
    enqueue(candidates) {
      for (const path of candidates) if (queue.size < maxFiles && canOpen(path)) queue.add(path);
      return queue.size;
    },
    hasPending: () => queue.size > 0,
    consume(owner) {
      const paths = Array.from(queue);
      queue.clear();
      return Promise.all(paths.map((path) => grantFile(path, owner)));
    },
  };
}
