import { invalidInput } from './failures.ts';

/** Files that live in memory, to hand bodies over as bytes. */
export interface MemoryFiles {
  writeFile(name: string, bytes: Uint8Array | string): void;
  readFile(name: string): Uint8Array;
  /** Does nothing where there is no such file. */
  unlink(name: string): void;
}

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
