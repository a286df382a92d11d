import { join } from 'node:path';
import type { Settings } from '../settings.ts';

export interface NativeKernelPlaces {
  /** The folder for the programs of all kernels. */
  readonly store: string;
  /** The folder for the manifests that are made on this computer. */
  readonly made: string;
  /** Where this copy of the application is installed. What it uses is kept as long as something is there. */
  readonly hostPath: string;
  /** The module with the `desktopNativeDeployments`. Threads load it too, so it goes by its address. */
  readonly deployments: string;
}

export function nativeKernelPlaces({ userData }: Pick<Settings, 'userData'>): NativeKernelPlaces {
  return {
    store: join(userData, 'native-kernels'),
    made: join(userData, 'native-manifests'),
    // An AppImage runs from another folder at each start.
    hostPath: process.env['APPIMAGE'] ?? process.execPath,
    deployments: import.meta.resolve('@zorlen/desktop-runtime/native-deployments'),
  };
}
