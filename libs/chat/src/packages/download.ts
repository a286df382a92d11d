import { codeOf, messageOf } from '@zorlen/core';
import { isRepositoryHead, qivPathPolicy } from '@zorlen/filesystem';
import {
  ArchiveError,
  fetchVerified,
  readTarGzipEntries,
  type FetchVerifiedInput,
} from '@zorlen/verified-download';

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

const maximumTarballBytes = 256 * 1024 * 1024;
const maximumUnpackedBytes = 512 * 1024 * 1024;
const maximumEntries = 100_000;

/** Fetches a package that the lock pins, and unpacks it. It fails only when the signal aborts. */
export async function download(
  request: Pick<FetchVerifiedInput, 'url' | 'integrity' | 'signal'>,
): Promise<DownloadOutcome> {
  let archive: Uint8Array;
  try {
    archive = await fetchVerified({ ...request, maximumBytes: maximumTarballBytes });
  } catch (error) {
    request.signal.throwIfAborted();
    if (codeOf(error) === 'INTEGRITY_MISMATCH') {
      const reason = 'tarball does not match the integrity in package-lock.json';
      return { code: 'integrity-mismatch', reason };
    }
    const detail = (error instanceof ArchiveError && error.detail) || messageOf(error);
    return { code: 'registry-unavailable', reason: `tarball download failed (${detail})` };
  }
  try {
    // All files lie in one folder, which is mostly called "package".
    const options = { stripComponents: 1, maximumUnpackedBytes, maximumEntries };
    const { entries } = await readTarGzipEntries(archive, options);
    const files = entries.filter(({ path }) => !belongsToRepository(path));
    if (!files.some(({ path }) => path === 'package.json'))
      throw new Error('it has no package.json');
    return { files };
  } catch (error) {
    const reason = `tarball could not be extracted (${messageOf(error)})`;
    return { code: 'package-not-installed', reason };
  }
}

/** Git runs programs that a repository names, also when somebody only looks at the files beside it. */
function belongsToRepository(path: string): boolean {
  return qivPathPolicy.classify(path).class === 'repository' || isRepositoryHead(path);
}
