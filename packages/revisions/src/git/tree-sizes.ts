// Revisions with more files than any disk holds. A folder is stored once however often it stands in a tree, so ten small
// objects can make a billion files, and whoever listed them would never end.

import { unreadableObject } from './object-answers.ts';
import { lookUpObjects } from './object-lookup.ts';
import type { GitStore } from './store.ts';

/** With the folders among them. */
const mostFiles = 5_000_000;
const mostFilesInWords = '5 million';
/** Deeper files have longer paths than systems take. */
const mostLevels = 2048;
/** Folders with a million files have such an object. */
const largestFolder = 64 * 1024 * 1024; // bytes
const readAtOnce = { folders: 2000, bytes: largestFolder };

export const tooManyFiles = `more than ${mostFilesInWords} files`;

interface Folder {
  readonly files: number;
  readonly folders: readonly string[];
}

/** How many files there are in folders that were counted before: most of the next revision is the same. */
const counted = new WeakMap<GitStore, Map<string, number>>();
const mostRemembered = 300_000; // some 30 MB

/** Returns the first of these trees that has too many files to be listed. Each folder is read once. */
export async function findEndlessTree(
  store: GitStore,
  treeIds: readonly string[],
): Promise<string | undefined> {
  const known = counted.getOrInsertComputed(store, () => new Map<string, number>());
  const read = await readFoldersBelow(store, treeIds, known);
  const countIn = (id: string, level: number): number => {
    const before = known.get(id);
    if (before !== undefined) return before;
    const folder = read.get(id);
    if (!folder || level > mostLevels) return Infinity;
    let count = folder.files;
    for (const child of folder.folders) {
      count += 1 + countIn(child, level + 1);
      if (count > mostFiles) return Infinity;
    }
    known.set(id, count);
    return count;
  };
  const endless = treeIds.find((id) => countIn(id, 0) > mostFiles);
  if (known.size > mostRemembered) known.clear();
  return endless;
}

/** Whether a commit or tree has too many files to be listed. */
export async function isEndless(store: GitStore, id: string): Promise<boolean> {
  const [tree] = await lookUpObjects(store, 'info', [`${id}^{tree}`]);
  return tree !== undefined && (await findEndlessTree(store, [tree.id])) !== undefined;
}

/** Lacks folders that are too large or too deep. */
async function readFoldersBelow(
  store: GitStore,
  treeIds: readonly string[],
  known: ReadonlyMap<string, number>,
): Promise<ReadonlyMap<string, Folder>> {
  const read = new Map<string, Folder>();
  let level = new Set(treeIds);
  for (let depth = 0; level.size > 0 && depth <= mostLevels; depth += 1) {
    const below = new Set<string>();
    const wanted = [...level].filter((id) => !known.has(id) && !read.has(id));
    for await (const [id, folder] of foldersIn(store, wanted)) {
      read.set(id, folder);
      for (const child of folder.folders) below.add(child);
    }
    level = below;
  }
  return read;
}

async function* foldersIn(
  store: GitStore,
  ids: readonly string[],
): AsyncGenerator<readonly [id: string, folder: Folder]> {
  for (let start = 0; start < ids.length; start += readAtOnce.folders) {
    const some = ids.slice(start, start + readAtOnce.folders);
    const sizes = await lookUpObjects(store, 'info', some);
    let piece: string[] = [];
    let bytes = 0;
    for (const [index, id] of some.entries()) {
      const { type, size = 0 } = sizes[index] ?? {};
      if (type !== 'tree') {
        yield [id, { files: 0, folders: [] }]; // a clone may lack it, and nothing can list it
        continue;
      }
      if (size > largestFolder) continue;
      if (bytes + size > readAtOnce.bytes) {
        yield* contentsOf(store, piece);
        piece = [];
        bytes = 0;
      }
      piece.push(id);
      bytes += size;
    }
    yield* contentsOf(store, piece);
  }
}

async function* contentsOf(
  store: GitStore,
  ids: readonly string[],
): AsyncGenerator<readonly [id: string, folder: Folder]> {
  const answers = await lookUpObjects(store, 'contents', ids);
  for (const [index, id] of ids.entries()) {
    const content = answers[index]?.content;
    if (!content) throw unreadableObject();
    yield [id, folderIn(content, id.length / 2)];
  }
}

/** Counts names that stand there twice as well: so do those who list them. */
function folderIn(content: Uint8Array, idLength: number): Folder {
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
  const folders: string[] = [];
  let files = 0;
  for (let start = 0; start < bytes.length;) {
    const end = bytes.indexOf(0, start);
    if (end < 0) throw unreadableObject();
    const next = end + 1 + idLength;
    const mode = Number.parseInt(bytes.toString('latin1', start, start + modeLength), 8);
    if ((mode & 0o170000) === 0o040000) folders.push(bytes.toString('hex', end + 1, next));
    else files += 1;
    start = next;
  }
  return { files, folders };
}

const modeLength = '100644'.length;
