import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { codeOf, messageOf } from '@zorlen/core';
import { isRepositoryHead, qivPathPolicy } from '@zorlen/filesystem';
import {
  ArchiveError,
  fetchVerified,
  readTarEntries,
  type FetchVerifiedInput,
} from '@zorlen/verified-download';
import { MemoryRoom } from './memory-room.ts';

export interface PackageFile {
  /** The file's path from the package's folder. */
  readonly path: string;
  readonly bytes: Uint8Array;
}

export type DownloadOutcome =
  | { readonly files: readonly PackageFile[] }
  | {
      readonly code: 'integrity-mismatch' | 'registry-unavailable' | 'package-not-installed';
      readonly reason: string;
    };

type PackageRequest = Pick<FetchVerifiedInput, 'url' | 'integrity' | 'signal'>;

const MB = 1024 * 1024;
const maximumTarballBytes = 256 * MB;
const usualTarballBytes = 16 * MB;
const maximumUnpackedBytes = 512 * MB;
const maximumEntries = 100_000;

/** For all that is unpacked and not yet written: the process that does it also serves files and chats. */
const room = new MemoryRoom(256 * MB);

/**
 * Fetches a package that the lock pins, and unpacks it for as long as `use` works on its files. Large packages wait for
 * the others. Besides `use`, it fails only when the signal aborts.
 */
export async function withPackage<Result>(
  request: PackageRequest,
  use: (outcome: DownloadOutcome) => Promise<Result>,
): Promise<Result> {
  const usual = await fetchArchive(request, usualTarballBytes);
  if (usual !== 'too-large') {
    if (!(usual instanceof Uint8Array)) return use(usual);
    const told = toldSizeOf(usual);
    const done = await room.while(told, async () => {
      const outcome = await unpack(usual, told);
      return outcome !== 'too-large' && { result: await use(outcome) };
    });
    if (done) return done.result;
  }
  return room.while(Infinity, async () => {
    const archive = await fetchArchive(request, maximumTarballBytes);
    const outcome = archive instanceof Uint8Array ? await unpack(archive, Infinity) : archive;
    return use(outcome === 'too-large' ? tooLarge : outcome);
  });
}

const tooLarge: DownloadOutcome = {
  code: 'package-not-installed',
  reason: `it is larger than ${maximumTarballBytes / MB} MB, or than ${maximumUnpackedBytes / MB} MB unpacked`,
};

async function fetchArchive(
  request: PackageRequest,
  maximumBytes: number,
): Promise<Uint8Array | DownloadOutcome | 'too-large'> {
  try {
    return await fetchVerified({ ...request, maximumBytes });
  } catch (error) {
    request.signal.throwIfAborted();
    if (codeOf(error) === 'INTEGRITY_MISMATCH') {
      const reason = 'tarball does not match the integrity in package-lock.json';
      return { code: 'integrity-mismatch', reason };
    }
    if (error instanceof ArchiveError && error.reason === 'limit') return 'too-large';
    const detail = (error instanceof ArchiveError && error.detail) || messageOf(error);
    return { code: 'registry-unavailable', reason: `tarball download failed (${detail})` };
  }
}

/** What a gzip file says at its end that it unpacks to. It may be wrong, so nobody unpacks more by it. */
function toldSizeOf(archive: Uint8Array): number {
  const { buffer, byteOffset, byteLength } = archive;
  return byteLength < 4 ? 0 : new DataView(buffer, byteOffset).getUint32(byteLength - 4, true);
}

async function unpack(
  archive: Uint8Array,
  maximumBytes: number,
): Promise<DownloadOutcome | 'too-large'> {
  try {
    const maxOutputLength = Math.max(1, Math.min(maximumBytes, maximumUnpackedBytes));
    // All in one piece, or joining the pieces would take the same room once more.
    const chunkSize = Math.max(64, Math.min(toldSizeOf(archive) + 1, maximumUnpackedBytes));
    const inflated = await promisify(gunzip)(archive, { maxOutputLength, chunkSize });
    // All files lie in one folder, which is mostly called "package".
    const { entries } = await readTarEntries(inflated, { stripComponents: 1, maximumEntries });
    const files = entries.filter(({ path }) => !belongsToRepository(path));
    if (!files.some(({ path }) => path === 'package.json'))
      throw new Error('it has no package.json');
    return { files };
  } catch (error) {
    if (codeOf(error) === 'ERR_BUFFER_TOO_LARGE') return 'too-large';
    const reason = `tarball could not be extracted (${messageOf(error)})`;
    return { code: 'package-not-installed', reason };
  }
}

/** Git runs programs that a repository names, also when somebody only looks at the files beside it. */
function belongsToRepository(path: string): boolean {
  return qivPathPolicy.classify(path).class === 'repository' || isRepositoryHead(path);
}
