/*
 * Downloads the maker's installer, verifies its signature and starts it. The staged file is
 * checked after the download, in `prepare` and once more in `commit`, since it lies on disk
 * between these steps and could change.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { isAbsolute } from 'node:path';
import type { UpdateBackend } from '../controller.ts';
import { verifyWindowsSignature } from '../windows/verify-signature.ts';
import { ReleaseDownload } from './release-download.ts';
import type { ReleaseDownloadOptions, StagedRelease } from './release-download.ts';

/** The maker's installer replaces this copy while it is closed, and starts the new one. */
export function createWindowsBackend(options: ReleaseDownloadOptions): UpdateBackend {
  const { publisher, channel } = options.installation;
  // Fails at creation, since without a publisher there is nothing to compare a signature with.
  if (publisher === undefined) throw new Error('Missing Windows publisher');
  const release = new ReleaseDownload(options);
  const verify = ({ descriptor, file }: StagedRelease) =>
    verifyWindowsSignature({
      path: file,
      publisher,
      expectedVersion: descriptor.version,
      expectedProductName: channel === 'staging' ? 'Qiv Staging' : 'Qiv',
    });
  return {
    systemManaged: false,
    check: () => release.check(),
    async download(onProgress) {
      await release.download(onProgress);
      // `staged` repeats the descriptor, size and digest checks before the signature is looked at.
      await verify(await release.staged());
    },
    async prepare() {
      await verify(await release.staged());
      return {
        async commit() {
          // Fetched again instead of reusing the result from `prepare`, so that the checks run
          // right before the launch.
          const staged = await release.staged();
          await verify(staged);
          await launchWindowsUpdate(staged.file);
        },
        async release() {},
      };
    },
    async finish() {}, // the installer waits for this copy to end
  };
}

async function launchWindowsUpdate(path: string): Promise<void> {
  if (!isAbsolute(path)) throw new Error('Installer path must be absolute');
  const installer = spawn(path, ['--updated', '/S', '--force-run'], {
    detached: true,
    windowsHide: true,
    stdio: 'ignore',
  });
  // Rejects if the process can't be started, which makes `commit` fail. Only then is the installer
  // detached from this process's event loop, so that the application can end.
  await once(installer, 'spawn');
  installer.unref();
}
