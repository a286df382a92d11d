import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { assertRootedPath } from '@zorlen/core';
import { descriptorsAreReachable } from '../descriptors.ts';
import type { RootFolder } from '../root-folder.ts';

export interface SmallFilesRequest {
  readonly id: number;
  /** Absolute paths. */
  readonly paths: readonly string[];
}

export interface SmallFilesAnswer {
  readonly id: number;
  /** The files in the order of the paths. */
  readonly files: readonly (FoundFile | undefined)[];
}

export interface FoundFile {
  /** Where the bytes really come from. */
  readonly realPath: string;
  readonly bytes: Uint8Array;
}

/** Leaves out whatever is no small file, or none that the paths may lead to. */
export async function readSmallFilesInside(
  root: RootFolder,
  paths: readonly string[],
): Promise<Map<string, Uint8Array>> {
  const contents = new Map<string, Uint8Array>();
  if (!descriptorsAreReachable) return contents; // only a held file tells where it lies
  const files = await askThread(paths.map((path) => join(root.base, assertRootedPath(path))));
  for (const [index, path] of paths.entries()) {
    const file = files[index];
    if (file && mayLeadTo(root, path, file)) contents.set(path, file.bytes);
  }
  return contents;
}

function mayLeadTo(root: RootFolder, path: string, { realPath }: FoundFile): boolean {
  try {
    root.admit(path, realPath, 'read');
    return true;
  } catch {
    return false;
  }
}

/** One thread serves all roots. It keeps the process alive only while somebody waits for it. */
let thread: Worker | undefined;
let lastId = 0;
const waiting = new Map<number, (files: SmallFilesAnswer['files']) => void>();

function askThread(paths: readonly string[]): Promise<SmallFilesAnswer['files']> {
  thread ??= startThread();
  const { promise, resolve } = Promise.withResolvers<SmallFilesAnswer['files']>();
  lastId += 1;
  waiting.set(lastId, resolve);
  thread.ref();
  thread.postMessage({ id: lastId, paths } satisfies SmallFilesRequest, []);
  return promise;
}

function startThread(): Worker {
  const started = new Worker(new URL('small-files-thread.ts', import.meta.url));
  started.on('message', ({ id, files }: SmallFilesAnswer) => {
    waiting.get(id)?.(files);
    waiting.delete(id);
    if (waiting.size === 0) started.unref();
  });
  started.on('error', () => {
    thread = undefined;
    for (const answer of waiting.values()) answer([]); // all files are read one by one then
    waiting.clear();
  });
  return started;
}
