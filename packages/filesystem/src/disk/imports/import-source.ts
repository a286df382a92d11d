import { constants, fstatSync, readlinkSync, type BigIntStats } from 'node:fs';
import { lstat, open, opendir, type FileHandle } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { assertRootedPath, codeOf } from '@zorlen/core';
import { refusal } from '../../errors.ts';
import { descriptorsAreReachable, reachOf, O_NOFOLLOW_ANY } from '../descriptors.ts';
import { isSameEntry } from '../identity.ts';
import { readChunk } from '../reads/read.ts';
import { onBehalfOf } from '../system-errors.ts';
import type { ImportPage, ImportRange, ImportRow } from './import-page.ts';

/** A file or a folder that a person chose to import from. */
export interface ImportGrant {
  /** The source's real path. */
  readonly path: string;
  readonly kind: 'file' | 'directory';
  /** The source's device and inode when it was chosen, as decimal strings. */
  readonly identity: { readonly dev: string; readonly ino: string };
}

const PAGE_ENTRIES = 1024;

/** Lists a folder of a chosen source, beginning with the entry at the offset. */
export function listImportSource(
  grant: ImportGrant,
  path: string,
  offset = 0,
): Promise<ImportPage> {
  return onBehalfOf(path, async () => {
    if (grant.kind === 'file') {
      if (path !== '') throw refusal('ENOTDIR', 'a chosen file has no directories', path);
      const name = basename(grant.path);
      const { stats } = await walk(grant, name);
      return { rows: offset === 0 ? [rowOf(name, stats)] : [], more: false };
    }
    // Windows would keep others from renaming a folder that is held.
    await using folder =
      process.platform === 'win32' ? undefined : await openProved(grant, path, 'directory');
    if (folder && descriptorsAreReachable) return await readPage(reachOf(folder.fd), offset);

    const { absolute, stats } = await walk(grant, path);
    if (!stats.isDirectory()) throw refusal('ENOTDIR', 'not a folder', path);
    const page = await readPage(absolute, offset);
    if (!isSameEntry((await walk(grant, path)).stats, stats)) {
      throw refusal('ESTALE', 'the import source moved while it was listed', path);
    }
    return page;
  });
}

/** The bytes of a chosen file at a position; fewer than asked for at its end. */
export function readImportSource(
  grant: ImportGrant,
  path: string,
  { position, maximumBytes }: ImportRange,
): Promise<Uint8Array<ArrayBuffer>> {
  return onBehalfOf(path, async () => {
    await using file = await openProved(grant, path, 'file');
    const remaining = Math.max(0, fstatSync(file.fd).size - position);
    return await readChunk(file, position, Math.min(maximumBytes, remaining));
  });
}

/**
 * Opens an entry of a chosen source without following a link. Walking the way before and after isn't enough: a
 * folder can be swapped for a link each time. So the held entry itself has to tell where it lies, or the system
 * has to refuse all links on the way.
 */
export function openProved(
  grant: ImportGrant,
  path: string,
  kind: ImportGrant['kind'],
): Promise<FileHandle> {
  return onBehalfOf(path, async () => {
    const { absolute, stats } = await walk(grant, path);
    assertKind(stats, kind, path);
    const handle = await open(absolute, openFlags[kind]).catch((error: unknown) => {
      throw codeOf(error) === 'ELOOP' ? followsLink(path) : error;
    });
    try {
      const held = fstatSync(handle.fd, { bigint: true });
      const isInPlace = !descriptorsAreReachable || readlinkSync(reachOf(handle.fd)) === absolute;
      if (!isInPlace || !isSameEntry((await walk(grant, path)).stats, held)) {
        throw refusal('ESTALE', 'the import source moved while it was opened', path);
      }
      assertKind(held, kind, path);
      return handle;
    } catch (error) {
      await handle.close();
      throw error;
    }
  });
}

const { O_RDONLY, O_DIRECTORY, O_NOFOLLOW, O_NONBLOCK } = constants;

const O_READ_NO_LINK = O_RDONLY | (O_NOFOLLOW_ANY || O_NOFOLLOW);

const openFlags = {
  directory: O_READ_NO_LINK | O_DIRECTORY,
  file: O_READ_NO_LINK | O_NONBLOCK, // a pipe that took the file's place has no writer to wait for
};

interface WalkedEntry {
  readonly absolute: string;
  readonly stats: BigIntStats;
}

/** Finds an entry of the source that was chosen. No link is followed, nor is another source taken for it. */
async function walk(grant: ImportGrant, path: string): Promise<WalkedEntry> {
  let entry = { absolute: grant.path, stats: await lstat(grant.path, { bigint: true }) };
  const { dev, ino } = entry.stats;
  const isChosen = String(dev) === grant.identity.dev && String(ino) === grant.identity.ino;
  if (entry.stats.isSymbolicLink() || !isChosen) {
    throw refusal('EACCES', 'the chosen source was replaced since it was chosen', path);
  }
  const rooted = assertRootedPath(path);
  if (grant.kind === 'file') {
    if (rooted === '' || rooted === basename(grant.path)) return entry;
    throw refusal('EACCES', 'not a path inside the chosen source', path);
  }
  for (const segment of rooted === '' ? [] : rooted.split('/')) {
    const absolute = join(entry.absolute, segment);
    entry = { absolute, stats: await lstat(absolute, { bigint: true }) };
    if (entry.stats.isSymbolicLink()) throw followsLink(path);
  }
  return entry;
}

function followsLink(path: string): Error {
  return refusal('ELOOP', 'refusing to follow a symbolic link in an import source', path);
}

function assertKind(stats: BigIntStats, kind: ImportGrant['kind'], path: string): void {
  if (kind === 'directory' && !stats.isDirectory()) {
    throw refusal('EOPNOTSUPP', 'not a folder', path);
  }
  if (kind === 'file' && !stats.isFile()) throw refusal('EOPNOTSUPP', 'not a regular file', path);
}

async function readPage(folder: string, offset: number): Promise<ImportPage> {
  const names: string[] = [];
  let position = 0;
  let more = false;
  for await (const { name } of await opendir(folder)) {
    if (position === offset + PAGE_ENTRIES) {
      more = true;
      break;
    }
    if (position >= offset) names.push(name);
    position += 1;
  }
  const rows = await Promise.all(
    names.map(async (name) => {
      const stats = await lstat(join(folder, name), { bigint: true }).catch(() => undefined);
      return stats && rowOf(name, stats);
    }),
  );
  return { rows: rows.filter((row) => row !== undefined), more };
}

function rowOf(name: string, stats: BigIntStats): ImportRow {
  const size = stats.isFile() ? Number(stats.size) : 0;
  return { name, kind: kindOf(stats), size, mtimeMs: Number(stats.mtimeNs) / 1e6 };
}

function kindOf(stats: BigIntStats): ImportRow['kind'] {
  if (stats.isSymbolicLink()) return 'symlink';
  if (stats.isDirectory()) return 'dir';
  return stats.isFile() ? 'file' : 'other';
}
