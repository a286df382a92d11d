import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { codeOf, createSerialQueue } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { makeRepositoryFolder } from './repository-folder.ts';

/** A small record beside the commits, which no revision holds. */
export interface ControlRecord<Value> {
  /** What can't be read counts as nothing, and is replaced by the next write. */
  read(): Promise<Value>;
  write(value: Value): Promise<void>;
}

export function openControlRecord<Value>(
  path: string,
  /** Takes any JSON value, or undefined when there is none. */
  valueOf: (json: unknown) => Value,
): ControlRecord<Value> {
  const inOrder = createSerialQueue();
  return {
    async read() {
      try {
        return valueOf(JSON.parse(await readFile(path, 'utf8')));
      } catch (error) {
        if (error instanceof SyntaxError || codeOf(error) === 'ENOENT') return valueOf(undefined);
        throw error;
      }
    },
    write: (value) =>
      inOrder(async () => {
        await makeRepositoryFolder(dirname(path));
        await writeFileAtomic(path, `${JSON.stringify(value, null, 2)}\n`);
      }),
  };
}
