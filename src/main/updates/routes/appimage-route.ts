import { SafeAppImageUpdater } from '../appimage/safe-updater.ts';
import type { UpdateBackend } from '../controller.ts';
import { fetchUpdateDescriptor, installedDescriptorUrl } from './descriptor-source.ts';
import { relaunchAppImage } from './relaunch.ts';
import { ReleaseDownload } from './release-download.ts';
import type { ReleaseDownloadOptions } from './release-download.ts';

export interface AppImageRouteOptions extends ReleaseDownloadOptions {
  /** The image that runs. */
  readonly image: string | undefined;
  /** Whether this start has come so far that the image works. */
  isHealthy(): boolean;
  /** Variables that the next start gets besides this one's. */
  readonly restartEnvironment?: Readonly<Record<string, string>>;
}

/** Updates an image that a person keeps in a folder of their own: a new one takes its place. */
export function createAppImageBackend(options: AppImageRouteOptions): UpdateBackend {
  const { image: path, installation, origin, isHealthy, restartEnvironment } = options;
  const image = new SafeAppImageUpdater(path, installation);
  const release = new ReleaseDownload(options);
  let installedRelease: unknown;
  return {
    systemManaged: false,
    check: () => release.check(),
    async download(onProgress) {
      // The release is described now, since the network may be gone when the person wants to restart.
      installedRelease ??= await fetchUpdateDescriptor(
        installedDescriptorUrl(origin, installation),
      );
      await release.download(onProgress);
    },
    async prepare() {
      const staged = await release.staged();
      if (isHealthy()) await image.markHealthy(installedRelease);
      else await image.authenticate(installedRelease);
      const { sha512, size, version } = staged.descriptor;
      const prepared = await image.prepareInstallation({
        path: staged.file,
        sha512,
        size,
        version,
      });
      return {
        async commit() {
          release.checkDescriptor(staged);
          await prepared.commit();
        },
        release: prepared.release,
      };
    },
    finish: () => relaunchAppImage(image.image, [], restartEnvironment),
  };
}
