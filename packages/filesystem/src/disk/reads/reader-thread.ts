// Looks at many entries with one call after the other. In a thread of its own this holds up nobody, however slow the
// disk is, and it takes a fraction of the work of the same calls in turns of an event loop.
import { hash } from 'node:crypto';
import {
  closeSync,
  constants,
  lstatSync,
  openSync,
  readdirSync,
  readlinkSync,
  readSync,
} from 'node:fs';
import type { FolderNames, OwnEntries, OwnEntry } from '@zorlen/types';
import { streamChunkSize } from '../../byte-stream.ts';
import { seemsBinary } from '../../derived/content-facts.ts';
import { textFilter } from '../../derived/text-filter.ts';
import { O_PATH, reachOf } from '../descriptors.ts';
import { serveCalls } from '../thread-pool.ts';
import type { FilesInFolder, ReaderCalls } from './reader-threads.ts';
import { isNotUtf8, modeOf, ownEntryOf } from './stat-rows.ts';

const { O_DIRECTORY, O_NOFOLLOW, O_NONBLOCK, O_RDONLY } = constants;

serveCalls<ReaderCalls>({
  list: (folders) =>
    folders.map((folder) => {
      using held = holdFolder(folder);
      return held && attempt(() => namesIn(held.reach));
    }),

  listAsIs: (folders) =>
    folders.map((folder) => {
      using held = holdFolder(folder);
      return held && attempt(() => entriesIn(held.reach));
    }),

  digestFolders: (folders) =>
    folders.map((folder) => {
      using held = holdFolder(folder);
      return held && attempt(() => entriesIn(held.reach))?.digest;
    }),

  read(folders) {
    const copy = copierOfAnswer();
    return Array.from(smallFilesIn(folders), (bytes) => bytes && copy(bytes));
  },

  digest: (folders) =>
    Array.from(smallFilesIn(folders), (bytes) => bytes && hash('sha256', bytes, 'hex')),

  search(folders, text) {
    const hasText = textFilter(text);
    const copy = copierOfAnswer();
    const found: [number, Uint8Array][] = [];
    const left: number[] = [];
    const others = { texts: 0, binaries: 0, bytes: 0 };
    let index = -1;
    for (const bytes of smallFilesIn(folders)) {
      index += 1;
      const isBinary = bytes !== undefined && seemsBinary(bytes);
      if (!bytes) left.push(index);
      else if (!isBinary && hasText(bytes)) {
        const copied = copy(bytes);
        if (copied) found.push([index, copied]);
        else left.push(index);
      } else {
        others[isBinary ? 'binaries' : 'texts'] += 1;
        others.bytes += bytes.length;
      }
    }
    return { found, left, others };
  },
});

/** Whoever asked is held up while an answer arrives, and has several of them in memory at a time. */
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

/** Copies files for an answer, and gives nothing once it is full: the others have to be read by themselves. */
function copierOfAnswer(): (bytes: Uint8Array) => Uint8Array | undefined {
  let size = 0;
  return (bytes) => {
    size += bytes.length;
    return size <= MAX_ANSWER_BYTES ? new Uint8Array(bytes) : undefined;
  };
}

/** Gives each file's bytes until the next one is asked for, and nothing for what has to be read by itself. */
function* smallFilesIn(folders: readonly FilesInFolder[]): Iterable<Uint8Array | undefined> {
  for (const { folder, names } of folders) {
    using held = holdFolder(folder);
    for (const name of names) yield held && readSmallFile(`${held.reach}/${name}`);
  }
}

/** Nothing where the folder's real path leads elsewhere by now. The entries of a held folder stay its own. */
function holdFolder(realPath: string): ({ readonly reach: string } & Disposable) | undefined {
  const descriptor = attempt(() => openSync(realPath, O_PATH | O_DIRECTORY));
  if (descriptor === undefined) return undefined;
  const reach = reachOf(descriptor);
  if (attempt(() => readlinkSync(reach)) === realPath) {
    return { reach, [Symbol.dispose]: () => closeSync(descriptor) };
  }
  closeSync(descriptor);
  return undefined;
}

/** Nothing for a folder in which there is more than files and folders. */
function namesIn(reach: string): FolderNames | undefined {
  const children = readdirSync(reach, { withFileTypes: true });
  const folders = children.filter((child) => child.isDirectory()).map(({ name }) => name);
  const files = children.filter((child) => child.isFile()).map(({ name }) => name);
  return folders.length + files.length === children.length ? { folders, files } : undefined;
}

/** Nothing for the same folders. */
function entriesIn(reach: string): OwnEntries | undefined {
  const names = readdirSync(reach);
  const entries: OwnEntry[] = [];
  for (const name of names) {
    if (isNotUtf8(name)) return undefined; // it is there, but not under this name
    const stats = lstatSync(`${reach}/${name}`, { throwIfNoEntry: false });
    if (!stats) continue; // it vanished meanwhile
    if (stats.isFile()) entries.push(ownEntryOf(name, stats, { mode: modeOf(stats) }));
    else if (stats.isDirectory()) entries.push(ownEntryOf(name, stats));
    else return undefined;
  }
  const digest = digestOf(entries);
  return { entries, unnameable: [], isRepository: names.includes('.git'), digest };
}

/** The times of folders change with their entries, of which they tell themselves. */
function digestOf(entries: readonly OwnEntry[]): string {
  const rows = entries.map(({ type, name, size, mtimeMs, ctimeMs, mode }) =>
    type === 'dir' ? name : [name, size, mtimeMs, ctimeMs, mode],
  );
  return hash('sha256', JSON.stringify(rows), 'base64');
}

const MAX_SMALL_FILE = streamChunkSize;
/** Holds one file at a time, and a byte more shows that a file has grown too large. */
const scratch = Buffer.allocUnsafe(MAX_SMALL_FILE + 1);

function readSmallFile(path: string): Uint8Array | undefined {
  return attempt(() => {
    const stats = lstatSync(path);
    // A pipe or a device would notice that it is opened.
    if (!stats.isFile() || stats.size > MAX_SMALL_FILE) return undefined;
    const descriptor = openSync(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    try {
      return readWhole(descriptor, stats.size);
    } finally {
      closeSync(descriptor);
    }
  });
}

function readWhole(descriptor: number, expectedSize: number): Uint8Array | undefined {
  for (let size = 0; ;) {
    const count = readSync(descriptor, scratch, size, scratch.length - size, null);
    size += count;
    if (size > MAX_SMALL_FILE) return undefined;
    if (count === 0 || size === expectedSize) return scratch.subarray(0, size);
  }
}

/** Whoever looks at what is missing here by itself hears why. */
function attempt<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
