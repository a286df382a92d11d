import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { codeOf } from '@zorlen/core';
import { FileLock } from '@zorlen/filesystem/file-lock';
import type { StoreLayout } from './layout.ts';

const RETRY_MILLISECONDS = 50; // whoever has it only reads and writes small files

/** Does what no other process that uses the store may do at the same time. */
export async function withStoreLock<Result>(
  layout: StoreLayout,
  task: () => Promise<Result>,
): Promise<Result> {
  const lock = await takeLock(join(layout.root, 'store.lock'));
  try {
    return await task();
  } finally {
    await lock.release();
  }
}

async function takeLock(path: string): Promise<FileLock> {
  while (true) {
    try {
      return await FileLock.take(path);
    } catch (error) {
      if (codeOf(error) !== 'AUTHORITY_ALREADY_OWNED') throw error;
      await wait(RETRY_MILLISECONDS);
    }
  }
}
