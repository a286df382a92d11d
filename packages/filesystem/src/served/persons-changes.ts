// Tells what the person has changed. What lies there before and after each change is compared, so a new operation is told
// without an entry here.

import { codeOf, isPlainRecord, sameBytes } from '@zorlen/core';
import type { FileSystemProvider } from '@zorlen/types';
import { changedPaths, type NodeFsChange } from './operations.ts';

export type PersonsChange = Move | ContentChange;

/** A file or a folder has another name, with all that is in it. */
interface Move {
  readonly from: string;
  readonly to: string;
}

/** A file or a folder was made, replaced or deleted. */
interface ContentChange {
  readonly path: string;
  /** The file's bytes, or null where there was nothing. Undefined: it is a folder, or too large to be looked at. */
  readonly before: Uint8Array | null | undefined;
  readonly after: Uint8Array | null | undefined;
}

export interface PersonsChangeObserver {
  /** Asked before each change, which takes some reads more then. */
  isNeeded(): boolean;
  changed(changes: readonly PersonsChange[]): void;
}

export interface ChangedPlaces {
  readonly paths: readonly string[];
  readonly moves?: readonly Move[];
  /** What is written there. Others may write the same file right after. */
  readonly written?: ReadonlyMap<string, unknown>;
}

type Files = Pick<FileSystemProvider, 'exists' | 'lstat' | 'readFile'>;

const MAX_READ_BYTES = 1_000_000; // what people type is shorter
const MAX_READ_FILES = 16; // an import has hundreds

/** Performs a change, and tells what it has made of these files. */
export async function observeChange<Result>(
  { isNeeded, changed }: PersonsChangeObserver,
  files: Files,
  places: ChangedPlaces,
  perform: () => Promise<Result>,
): Promise<Result> {
  if (!isNeeded()) return perform();
  const { paths, moves = [], written } = places;
  const isRead = paths.length <= MAX_READ_FILES;
  const find = (path: string) => contentAt(files, path, isRead);
  const before = await Promise.all(paths.map(find));
  const result = await perform();
  // Whoever wrote there meanwhile is why nothing was changed.
  if (isPlainRecord(result) && result['status'] === 'conflict') return result;
  const tell = async () => {
    const changes: PersonsChange[] = [];
    for (const move of moves) {
      const [isLeft, isThere] = await Promise.all([files.exists(move.from), files.exists(move.to)]);
      if (isThere && !isLeft) changes.push(move);
    }
    const now = await Promise.all(
      paths.map((path) => {
        const data = written?.get(path);
        const isShort = isRead && data instanceof Uint8Array && data.length <= MAX_READ_BYTES;
        return isShort ? data : find(path);
      }),
    );
    for (const [index, after] of now.entries()) {
      const was = before[index]!;
      if (isSame(was, after)) continue;
      changes.push({ path: paths[index]!, before: bytesOf(was), after: bytesOf(after) });
    }
    if (changes.length > 0) changed(changes);
  };
  await tell().catch(() => undefined); // the files are changed all the same
  return result;
}

/** Where a request changes something that a revision has. */
export function placesOf(request: NodeFsChange): ChangedPlaces {
  switch (request.op) {
    case 'mkdir':
    case 'rmdir':
      return { paths: [] }; // no revision has empty folders
    case 'rename':
      return { paths: [], moves: [moveOf(request)] };
    case 'writeFile':
    case 'writeFileChecked':
      return { paths: [request.path], written: new Map([[request.path, request.data]]) };
    case 'applyBatch':
      return {
        paths: request.entries.flatMap((entry) =>
          entry.op === 'move' || entry.op === 'mkdir' ? [] : entry.path,
        ),
        moves: request.entries.flatMap((entry) => (entry.op === 'move' ? moveOf(entry) : [])),
      };
    default:
      return { paths: changedPaths(request) };
  }
}

const moveOf = ({ from, to }: Move): Move => ({ from, to });

/** The bytes of a file, null where there is nothing, and for all else what it looks like. */
type Content = Uint8Array | string | null;

async function contentAt(files: Files, path: string, isRead: boolean): Promise<Content> {
  try {
    const { type, size, mtimeMs } = await files.lstat(path);
    const isText = isRead && type === 'file' && size <= MAX_READ_BYTES;
    return isText ? await files.readFile(path) : `${type} ${size} ${mtimeMs}`;
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? null : 'unreadable';
  }
}

function isSame(one: Content, other: Content): boolean {
  return one instanceof Uint8Array && other instanceof Uint8Array
    ? sameBytes(one, other)
    : one === other;
}

const bytesOf = (content: Content) => (typeof content === 'string' ? undefined : content);
