/*
 * Picks the backend from the installed route, and for AppImages also from where the image lies.
 */
import type { UpdateBackend } from '../controller.ts';
import { linuxInstallation } from '../identity/artifacts.ts';
import { createAppImageBackend } from './appimage-route.ts';
import type { AppImageRouteOptions } from './appimage-route.ts';
import { createAptBackend } from './apt-route.ts';
import { isManagedAppImage } from './managed-image.ts';
import { createWindowsBackend } from './windows-route.ts';

/** The way in which this copy is updated, by how it was installed. */
export function startPlatformUpdater(options: AppImageRouteOptions): UpdateBackend {
  const { installation, image } = options;
  const { route, channel, version } = installation;
  if (route === 'windows-nsis') return createWindowsBackend(options);
  const layout = linuxInstallation(channel, route === 'linux-appimage');
  // A missing image becomes an empty path, which isn't under the root and so counts as unmanaged.
  // An image under the root that fails the checks throws, rather than falling back to the backend
  // that replaces images.
  const isManaged = route === 'linux-apt' || isManagedAppImage(image ?? '', layout, version);
  return isManaged ? createAptBackend({ ...options, layout }) : createAppImageBackend(options);
}
