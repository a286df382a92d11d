import { z } from 'zod';
import { desktopReleaseIdentity, versionPattern } from './release.ts';

/** The file that the release build leaves beside the program. Copies that run from their sources have none. */
export const installationMarker = 'desktop-installation.json';

const installationSchema = z.object({
  channel: z.enum(['production', 'staging']),
  version: z.string().regex(versionPattern),
  arch: z.string(),
  tag: z.string(),
  route: z.enum(['linux-appimage', 'linux-apt', 'windows-nsis']),
  /** The folder in which downloads wait. */
  cache: z.string(),
  /** How releases of this build are trusted. A newer one must be trusted in the same way. */
  trust: z.string().min(1),
  /** The name that signs installers for Windows. */
  publisher: z.string().min(1).optional(),
  /** The public keys, by their names, that may sign what releases are described with. */
  keys: z.record(z.string(), z.string()).default({}),
  sourceCommit: z.string().min(1),
});
export type DesktopInstallation = z.infer<typeof installationSchema>;
export type UpdateRoute = DesktopInstallation['route'] | 'macos-zip';

export interface RunningApp {
  readonly platform: string;
  readonly arch: string;
  readonly channel: string;
  readonly version: string;
}

/** Reads the marker of an installed copy, which has to be that of the running app. */
export function parseDesktopInstallation(input: unknown, running: RunningApp): DesktopInstallation {
  const parsed = installationSchema.safeParse(input);
  if (!parsed.success || !describes(parsed.data, running)) {
    const { error } = parsed;
    throw new Error('Installed update route disagrees with the running app', { cause: error });
  }
  return parsed.data;
}

function describes(marker: DesktopInstallation, running: RunningApp): boolean {
  const { channel, version, arch, cache, route, publisher } = marker;
  const isWindows = route === 'windows-nsis';
  return (
    channel === running.channel &&
    version === running.version &&
    arch === running.arch &&
    isTagOf(marker) &&
    cache === (channel === 'staging' ? 'qiv-staging-updater' : 'qiv-updater') &&
    running.platform === (isWindows ? 'win32' : 'linux') &&
    (!isWindows || publisher !== undefined)
  );
}

function isTagOf({ tag, channel, version }: DesktopInstallation): boolean {
  try {
    const identity = desktopReleaseIdentity(tag);
    return identity.channel === channel && identity.version === version;
  } catch {
    return false;
  }
}
