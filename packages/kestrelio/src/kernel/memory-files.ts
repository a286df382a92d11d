import { k } from './module.ts';

let lastFile = 0;

/** Lends a name in the kernel's files, and removes what was written there. */
export function _withMemoryFile<Result>(use: (name: string) => Result): Result {
  lastFile += 1;
  const name = `memory-${lastFile}`;
  try {
    return use(name);
  } finally {
    k.FS.unlink(name);
  }
}
