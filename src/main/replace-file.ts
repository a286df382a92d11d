import { renameSync, writeFileSync } from 'node:fs';
import { retryWhileHeldOpenSync } from '@zorlen/core';

/**
 * Replaces a small file of the application before the next line runs, for records that have to be on
 * disk when the process ends. Everything else is written with `writeFileAtomic`.
 */
export function replaceFileSync(path: string, text: string, mode = 0o666): void {
  const sibling = `${path}.tmp`;
  writeFileSync(sibling, text, { flush: true, mode });
  renameOverSync(sibling, path);
}

export function renameOverSync(from: string, to: string): void {
  retryWhileHeldOpenSync(process.platform, () => renameSync(from, to));
}
