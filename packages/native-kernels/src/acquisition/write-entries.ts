/*
 * Writes the entries of an archive below a root and answers a row for each, in the order of the
 * entries. It first works out all rows in memory, following links to their files and refusing bad
 * paths. Then it makes the folders, and only then the files and links. Duplicates show up last,
 * when the file system refuses to create a name again.
 */
import { hash } from 'node:crypto';
import { closeSync, fchmodSync, openSync, symlinkSync, writeFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join, toNamespacedPath } from 'node:path';
import { codeOf } from '@zorlen/core';
import { ArchiveError, resolveLinkTarget, type TarEntry } from '@zorlen/verified-download';
import type { InstalledFile } from '../contract.ts';
import { createBreaks } from '../store/breaks.ts';
import { permissionBits } from '../store/tree.ts';

const MOST_LINK_HOPS = 16;
const defaultFileMode = 0o644;

interface EntryGroup {
  readonly root: string;
  /** The path within the root; "." is the root itself. */
  readonly destination?: string;
  readonly entries: readonly TarEntry[];
  readonly signal?: AbortSignal;
  /** "copy" puts the linked file in a link's place, for systems where making links needs a right. */
  readonly links?: 'symlink' | 'copy';
}

interface Write {
  readonly row: InstalledFile;
  readonly bytes: Uint8Array;
}

/** Writes what an archive holds. No path and no link leads out of the root, and no file is written twice. */
export async function writeArchiveEntries({
  root,
  destination = '.',
  entries,
  signal,
  links = process.platform === 'win32' ? 'copy' : 'symlink',
}: EntryGroup): Promise<InstalledFile[]> {
  // "." needs its own case, as `safeSegments` would refuse it.
  const base = destination === '.' ? [] : safeSegments(destination);
  // Keyed by the path inside the archive, without the destination. Of two entries with one path,
  // links see the later; both stay in `writes`, so the second fails as a duplicate.
  const byPath = new Map(entries.map((entry) => [entry.path, entry]));
  // All entries are looked at before any is written, so that a refused archive leaves nothing behind.
  const writes = entries.map((entry): Write => {
    // For a link, these are the bytes and mode of the file at its end. The row's size and hash
    // therefore describe what is read through the link, and "copy" has the content at hand.
    const { bytes, mode = defaultFileMode } = resolveFile(entry, byPath);
    const { symlinkTarget } = entry;
    const row = {
      path: [...base, ...safeSegments(entry.path)].join('/'),
      byteLength: bytes.length,
      sha256: hash('sha256', bytes),
      mode: mode & permissionBits,
      ...(symlinkTarget !== undefined && { symlinkTarget }),
    };
    return { row, bytes };
  });

  const placeOf = (path: string) => toNamespacedPath(join(root, ...path.split('/')));
  const folders = new Set(writes.map(({ row }) => row.path.split('/').slice(0, -1).join('/')));
  // The destination is made even without entries; "" is the root. Since all folders exist before
  // the first link, a link named like one of them fails with `EEXIST` and can't redirect later
  // writes.
  for (const folder of [base.join('/'), ...folders].toSorted()) {
    signal?.throwIfAborted();
    await mkdir(placeOf(folder), { recursive: true });
  }
  const giveWay = createBreaks(signal);
  for (const { row, bytes } of writes) {
    await giveWay();
    const place = placeOf(row.path);
    try {
      // With "copy" a plain file is written, yet its row still has the `symlinkTarget`.
      if (row.symlinkTarget !== undefined && links === 'symlink') {
        symlinkSync(row.symlinkTarget, place);
      } else writeNew(place, bytes, row.mode);
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error;
      const message = `'${row.path}' was already written; two entries name it or the volume merges their case.`;
      throw refused('duplicate-path', message, row.path);
    }
  }
  return writes.map(({ row }) => row);
}

function writeNew(path: string, bytes: Uint8Array, mode: number): void {
  // "wx" fails if the name exists, even as a link, so nothing is overwritten or written through a
  // link of that name.
  const file = openSync(path, 'wx', mode);
  try {
    writeFileSync(file, bytes);
    // With a mask of 0o077, 0o755 would end up as 0o700 and differ from the row.
    if (process.platform !== 'win32') fchmodSync(file, mode); // the creation mask may have narrowed it
  } finally {
    closeSync(file);
  }
}

function safeSegments(path: string): string[] {
  // An empty segment stands for a leading, doubled or trailing slash, so "/etc/x" and "a//b" are
  // refused. On Windows a colon could name a drive or a stream.
  const segments = path.split('/');
  const unsafe = process.platform === 'win32' ? /[\\\0:]/ : /[\\\0]/;
  if (segments.some((segment) => ['', '.', '..'].includes(segment) || unsafe.test(segment))) {
    throw refused('unsafe-path', `'${path}' is not a path inside the extraction root.`, path);
  }
  return segments;
}

/** The file that an entry is, or leads to over links. */
function resolveFile(entry: TarEntry, entries: ReadonlyMap<string, TarEntry>): TarEntry {
  let found = entry;
  for (let hop = 0; found.symlinkTarget !== undefined; hop += 1) {
    // A chain of 16 links that ends in a file passes; a seventeenth link is refused. Longer chains
    // get the same message as real loops.
    if (hop === MOST_LINK_HOPS) {
      throw refused('escaping-link', `Symlink '${entry.path}' forms a loop.`, entry.path);
    }
    const target = resolveLinkTarget(found.path, found.symlinkTarget);
    // A link must lead to an entry of the same group. A file that is already on disk doesn't
    // count.
    const next = target === undefined ? undefined : entries.get(target);
    if (!next) {
      const message = `Symlink '${found.path}' -> '${found.symlinkTarget}' does not resolve to a file inside the extraction root.`;
      throw refused('escaping-link', message, found.path);
    }
    found = next;
  }
  return found;
}

function refused(
  reason: 'duplicate-path' | 'unsafe-path' | 'escaping-link',
  message: string,
  path: string,
) {
  return new ArchiveError('EXTRACTION_REFUSED', message, { reason, path });
}
