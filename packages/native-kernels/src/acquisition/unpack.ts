/*
 * Turns the verified bytes of one dependency file into files in the closure and answers their
 * rows. The format picks a reader, which gives groups of entries, each with its own destination.
 * Each group is checked for the host's reserved paths, gets plain modes and goes to
 * `writeArchiveEntries`. Failures leave as a `PreparationError`, except for an abort, which keeps
 * its own reason.
 */
import { messageOf } from '@zorlen/core';
import {
  ArchiveError,
  readTarGzipEntries,
  readWheel,
  readZipEntries,
  type TarEntry,
} from '@zorlen/verified-download';
import { PreparationError, type DependencyFile, type InstalledFile } from '../contract.ts';
import { launchIndexPath, receiptPath } from '../store/layout.ts';
import { writeArchiveEntries } from './write-entries.ts';

const MOST_ENTRIES = 200_000;
// The guess for archives that don't declare their size. Programs and scripts rarely shrink to less than a fifth.
const UNPACKED_PER_PACKED_BYTE = 8;
const UNPACKED_BYTES_AT_LEAST = 16 * 1024 * 1024;

const fileMode = 0o644;
const programMode = 0o755;

interface Unpacking {
  readonly dependencyFile: DependencyFile;
  /** Verified against the file's pin. */
  readonly bytes: Uint8Array;
  /** The folder of the closure. */
  readonly root: string;
  readonly signal: AbortSignal;
}

/** Writes what a file holds to where it belongs in its closure. */
export async function unpackDependencyFile({
  dependencyFile,
  bytes,
  root,
  signal,
}: Unpacking): Promise<InstalledFile[]> {
  const { name, format } = dependencyFile;
  try {
    const rows: InstalledFile[] = [];
    for (const { destination, entries } of await entriesOf(dependencyFile, bytes)) {
      signal.throwIfAborted();
      // Compared after joining, since the names are reserved at the closure root only. A spelling
      // such as "./x" doesn't match here, but `writeArchiveEntries` refuses "." segments.
      for (const { path } of entries)
        assertNotOfHost(destination === '.' ? path : `${destination}/${path}`);
      const normalised = entries.map((entry) => ({ ...entry, mode: normalisedMode(entry) }));
      rows.push(...(await writeArchiveEntries({ root, destination, entries: normalised, signal })));
    }
    return rows.map((row) => ({ ...row, dependencyFile: name }));
  } catch (error) {
    // An abort must not be reported as a bad archive, so it is thrown before the error is wrapped.
    signal.throwIfAborted();
    // Only a mismatch keeps its code. Any other error, also one from the file system, becomes
    // `EXTRACTION_REFUSED` with the original as its cause.
    const isMismatch = error instanceof ArchiveError && error.code === 'INTEGRITY_MISMATCH';
    const message = `Dependency file ${name} (${format}) was refused while unpacking: ${messageOf(error)} Nothing was sealed; the pinned archive is malformed or hostile, report it to the plugin's publisher.`;
    const code = isMismatch ? 'INTEGRITY_MISMATCH' : 'EXTRACTION_REFUSED';
    throw new PreparationError(code, message, { cause: error });
  }
}

/** How much a file may hold once it is unpacked. */
export function unpackedBytesBound({
  format,
  byteLength,
  unpackedByteLength,
}: DependencyFile): number {
  // Raw bytes are written as they are, so their size is exact. For the rest a declared size wins,
  // even one below the guess. Without it, 10 MB packed may hold 80 MB, while 1 MB gets the floor
  // of 16 MiB instead of 8 MB.
  if (format === 'raw') return byteLength;
  return (
    unpackedByteLength ?? Math.max(byteLength * UNPACKED_PER_PACKED_BYTE, UNPACKED_BYTES_AT_LEAST)
  );
}

interface EntryGroup {
  readonly destination: string;
  readonly entries: readonly TarEntry[];
}

async function entriesOf(file: DependencyFile, bytes: Uint8Array): Promise<EntryGroup[]> {
  const { name, format, destination, stripComponents = 0 } = file;
  const limits = { maximumUnpackedBytes: unpackedBytesBound(file), maximumEntries: MOST_ENTRIES };
  switch (format) {
    case 'raw':
      // The file's name becomes its path, so it passes the same path checks as an archive's
      // entries. It never becomes a program.
      return [{ destination, entries: [{ path: name, bytes, mode: fileMode }] }];
    case 'tar.gz': {
      const options = { ...limits, stripComponents, links: 'contained' } as const;
      return [{ destination, ...(await readTarGzipEntries(bytes, options)) }];
    }
    case 'zip':
      return [{ destination, ...(await readZipEntries(bytes, { ...limits, stripComponents })) }];
    case 'wheel': {
      // `stripComponents` has no effect on a wheel. Its data goes to a second group, above
      // site-packages.
      const { entries, data } = await readWheel(bytes, limits);
      return [
        { destination, entries },
        { destination: interpreterFolderOf(destination), entries: data },
      ];
    }
  }
}

/** The folder that has ".../site-packages" below it. */
function interpreterFolderOf(sitePackages: string): string {
  // "python/lib/python3.12/site-packages" gives "python". "lib/python3.12/site-packages" leaves
  // nothing, which becomes ".", the root. A destination with another ending is kept whole.
  return sitePackages.replace(/\/?(?:lib\/python[^/]+|Lib)\/site-packages$/, '') || '.';
}

function assertNotOfHost(path: string): void {
  if (path !== receiptPath && path !== launchIndexPath) return;
  const message = `'${path}' at the closure root is written by the host when it seals the closure; no dependency file may write it.`;
  throw new ArchiveError('EXTRACTION_REFUSED', message, { reason: 'unsafe-path', path });
}

/** Archives carry the masks of whoever made them. What counts is whether a file is a program. */
function normalisedMode({ mode = fileMode }: TarEntry): number {
  // One execute bit makes a program: 0o744 becomes 0o755, 0o640 becomes 0o644. An entry without a
  // mode counts as 0o644.
  return (mode & 0o111) === 0 ? fileMode : programMode;
}
