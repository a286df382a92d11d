import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '@zorlen/core';
import { FileLock } from '@zorlen/filesystem';

/** The right to write to a store, which one process has at a time. */
export interface StoreClaim {
  /** Throws once the claim is lost. Asked before every step that changes what lies on disk. */
  assertCurrent(): void;
  release(): Promise<void>;
}

/** Fails with "AUTHORITY_ALREADY_OWNED" while another process has the store. */
export async function claimStore(root: string): Promise<StoreClaim> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  const lock = await FileLock.take(join(root, '.owner'));
  let isReleased = false;
  return {
    assertCurrent() {
      if (!isReleased && lock.isHeld()) return;
      throw new CodedError('MACHINE_STORE_CLAIM_LOST', 'This process has lost the machine store.');
    },
    async release() {
      if (isReleased) return;
      isReleased = true;
      await lock.release();
    },
  };
}
