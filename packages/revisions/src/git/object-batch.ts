// Many objects in one Git command.

import { RevisionPortError } from '../contract/errors.ts';
import type { GitStore, RunOptions } from './store.ts';

/** The bodies of objects by their ids. All of them have to be there, and of this type. */
export async function readObjects(
  store: GitStore,
  ids: Iterable<string>,
  type: 'blob' | 'commit' | 'tag' | 'tree',
  options?: Pick<RunOptions, 'signal'>,
): Promise<Map<string, Uint8Array>> {
  const wanted = [...new Set(ids)];
  const objects = new Map<string, Uint8Array>();
  if (wanted.length === 0) return objects;
  const reader = createBatchReader((header, content) => {
    const id = wanted[objects.size];
    if (header !== `${id} ${type} ${content.length}`) throw unreadableObject();
    objects.set(id!, content);
  });
  await store.output(['cat-file', '--batch'], {
    ...options,
    input: wanted.map((id) => `${id}\n`),
    onOutput: reader.add,
  });
  reader.end();
  if (objects.size < wanted.length) throw unreadableObject();
  return objects;
}

function unreadableObject(): RevisionPortError {
  return new RevisionPortError(
    'ENGINE_FAILED',
    'This store cannot read an object a revision names.',
  );
}

/** Which of the ids the store holds. */
export async function presentObjects(store: GitStore, ids: Iterable<string>): Promise<Set<string>> {
  const input = Array.from(ids, (id) => `${id}\n`);
  if (input.length === 0) return new Set();
  const listed = await store.text(['cat-file', '--batch-check=%(objectname)'], { input });
  return new Set(listed.split('\n').filter((line) => line !== '' && !line.endsWith(' missing')));
}

/**
 * Cuts the output of "cat-file --batch" into objects while it comes. Each content gets memory of its own: a tree may keep
 * a single one of them for long.
 */
function createBatchReader(onObject: (header: string, content: Uint8Array) => void) {
  let header = '';
  let content: Uint8Array<ArrayBuffer> | undefined;
  let filled = 0;
  let failure: unknown;

  const take = (piece: Buffer) => {
    let rest = piece;
    while (rest.length > 0) {
      if (!content) {
        const end = rest.indexOf('\n');
        header += rest.toString('latin1', 0, end < 0 ? rest.length : end);
        if (end < 0) return;
        rest = rest.subarray(end + 1);
        const size = / (\d+)$/.exec(header)?.[1];
        if (size === undefined) throw unreadableObject();
        content = new Uint8Array(Number(size));
        filled = 0;
      }
      const part = rest.subarray(0, content.length - filled);
      content.set(part, filled);
      filled += part.length;
      rest = rest.subarray(part.length);
      if (filled < content.length || rest.length === 0) return;
      rest = rest.subarray(1); // the newline behind each content
      onObject(header, content);
      header = '';
      content = undefined;
    }
  };
  return {
    add(piece: Buffer) {
      try {
        if (failure === undefined) take(piece);
      } catch (error) {
        failure = error;
      }
    },
    end() {
      if (failure !== undefined) throw failure;
    },
  };
}
