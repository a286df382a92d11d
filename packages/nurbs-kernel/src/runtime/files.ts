import type { MemoryFiles } from '../contract.ts';
import { invalidInput } from './failures.ts';

/** Files that nothing but the kernel and its callers see. */
export function createMemoryFiles(): MemoryFiles {
  const files = new Map<string, Uint8Array>();
  return {
    writeFile(name, bytes) {
      files.set(name, typeof bytes === 'string' ? new TextEncoder().encode(bytes) : bytes.slice());
    },
    readFile(name) {
      const bytes = files.get(name);
      if (!bytes) throw invalidInput(`there is no file "${name}" in memory`);
      return bytes.slice();
    },
    unlink(name) {
      files.delete(name);
    },
  };
}
