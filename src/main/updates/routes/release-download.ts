import { lstatSync } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, isAbsolute, join } from 'node:path';
import { downloadVerified } from '@zorlen/verified-download';
import { parseDesktopUpdateDescriptor, verifyDesktopDescriptor } from '../identity/descriptor.ts';
import type { DesktopUpdateDescriptor } from '../identity/descriptor.ts';
import type { DesktopInstallation } from '../identity/installation.ts';
import { isNewerVersion } from '../identity/release.ts';
import { releasePageOf } from '../identity/source.ts';
import { releaseDigest } from '../release-digest.ts';
import type { ExpectedUpdate, UpdateOffer } from '../status.ts';
import { fetchUpdateDescriptor, latestDescriptorUrl } from './descriptor-source.ts';

export interface ReleaseDownloadOptions {
  readonly installation: DesktopInstallation;
  readonly origin: string;
  readonly releasesPage?: string | undefined;
  /** The only release that may be offered. */
  readonly expectedUpdate?: ExpectedUpdate | undefined;
  /** Where downloads wait; a folder of their own. */
  readonly folder?: string;
}

export interface StagedRelease {
  /** The descriptor as it stood when the download began. */
  readonly descriptor: DesktopUpdateDescriptor;
  readonly file: string;
}

/** Finds the release that the maker describes as the latest, and downloads it. */
export class ReleaseDownload {
  readonly #options: ReleaseDownloadOptions;
  readonly #folder: string;
  #candidate: DesktopUpdateDescriptor | undefined;
  #staged: StagedRelease | undefined;

  constructor(options: ReleaseDownloadOptions) {
    this.#options = options;
    this.#folder = options.folder ?? cacheFolder(options.installation.cache);
  }

  async check(): Promise<UpdateOffer | undefined> {
    const { installation, origin, expectedUpdate, releasesPage } = this.#options;
    const document = await fetchUpdateDescriptor(latestDescriptorUrl(origin, installation));
    // Installers for Windows carry a signature of their own.
    const isSigned = installation.route === 'linux-appimage';
    const descriptor = parseDesktopUpdateDescriptor(
      isSigned ? verifyDesktopDescriptor(document, installation.keys) : document,
      installation,
    );
    const { tag, version } = descriptor;
    if (!isNewerVersion(version, installation.version)) {
      // The download of the running release is of no more use. One that is ready stays, also when its maker withdraws it.
      if (!this.#staged) await rm(this.#folder, { recursive: true, force: true });
      return undefined;
    }
    if (expectedUpdate && !isExpected(descriptor, expectedUpdate)) {
      throw new Error('Qualification descriptor differs from the expected release source');
    }
    this.#candidate = descriptor;
    return { tag, version, ...releasePageOf(tag, releasesPage) };
  }

  async download(onProgress: (fraction: number) => void): Promise<void> {
    const descriptor = this.#candidate;
    if (!descriptor) throw new Error('No update candidate to download');
    this.#staged = undefined;
    const { path, sha512, size, version } = descriptor;
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    const file = join(this.#folder, `${version}-${basename(path)}`);
    await this.#removeAllBut(file);
    const isThere = await verifyDownloadedUpdate(file, descriptor).then(
      () => true,
      () => false,
    );
    if (!isThere) {
      await downloadVerified({
        url: `${this.#options.origin}/${path}`,
        path: file,
        sha512,
        byteLength: size,
        onProgress: (bytes) => onProgress(bytes / size),
      });
    }
    this.#staged = { descriptor, file };
  }

  /** The downloaded release, once it is checked that it still is what it was. */
  async staged(): Promise<StagedRelease> {
    const staged = this.#staged;
    if (!staged) throw new Error('No verified downloaded candidate');
    this.checkDescriptor(staged);
    await verifyDownloadedUpdate(staged.file, staged.descriptor);
    return staged;
  }

  /** Checks the descriptor once more: also the clock may have changed since the download. */
  checkDescriptor({ descriptor }: StagedRelease): void {
    parseDesktopUpdateDescriptor(descriptor, this.#options.installation);
  }

  async #removeAllBut(kept: string): Promise<void> {
    for (const name of await readdir(this.#folder)) {
      const path = join(this.#folder, name);
      if (path !== kept) await rm(path, { recursive: true, force: true });
    }
  }
}

function isExpected(found: ExpectedUpdate, expected: ExpectedUpdate): boolean {
  return (['version', 'tag', 'sourceCommit'] as const).every(
    (field) => found[field] === expected[field],
  );
}

function cacheFolder(name: string): string {
  const { LOCALAPPDATA: local, XDG_CACHE_HOME: cache } = process.env;
  if (process.platform === 'win32') return join(local || homedir(), name);
  return join(cache || join(homedir(), '.cache'), name);
}

/** Throws unless the file is the one that the descriptor tells of. */
export async function verifyDownloadedUpdate(
  path: string,
  { size, sha512 }: Pick<DesktopUpdateDescriptor, 'sha512' | 'size'>,
): Promise<void> {
  if (!isAbsolute(path)) throw new Error('Downloaded update path must be absolute');
  const stats = lstatSync(path, { throwIfNoEntry: false });
  if (!stats?.isFile() || stats.size !== size) throw new Error('Downloaded update size changed');
  if ((await releaseDigest(path)) !== sha512) throw new Error('Downloaded update hash changed');
}
