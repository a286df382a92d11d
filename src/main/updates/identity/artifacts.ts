/*
 * Fixes the file names of a release and the places where Linux packages are installed.
 * `desktopArtifactName` covers each kind of file, `desktopArchiveName` picks the one archive that
 * a feed names for a computer, and `linuxInstallation` derives names and paths from the channel.
 * Package names build on the name from that layout, so a change there changes both.
 */
import { z } from 'zod';
import { versionPattern } from './release.ts';
import type { ReleaseChannel } from './release.ts';

/**
 * Parsed at run time too, because the version ends up in package file names.
 */
const artifactSchema = z.object({
  kind: z.enum([
    'macos-dmg',
    'macos-zip',
    'windows-zip',
    'windows-nsis',
    'linux-tar',
    'linux-appimage',
    'linux-appimage-deb-runtime',
    'linux-appimage-deb-selector',
    'linux-deb-runtime',
    'linux-deb-selector',
  ]),
  channel: z.enum(['production', 'staging']),
  version: z.string().regex(versionPattern),
  arch: z.enum(['arm64', 'x64']),
});
export type DesktopArtifact = z.infer<typeof artifactSchema>;
export type DesktopArtifactKind = DesktopArtifact['kind'];

/** What a file of a release is called. */
export function desktopArtifactName(artifact: DesktopArtifact): string {
  const { kind, channel, version, arch } = artifactSchema.parse(artifact);
  // The macOS names return before the x64 test, since they are the only ones offered for arm64.
  // They hold neither version nor channel, so files of two releases can be told apart only by
  // their folder.
  if (kind === 'macos-dmg') return `Qiv-macos-${arch}.dmg`;
  if (kind === 'macos-zip') return `Qiv-macos-${arch}.zip`;
  if (arch !== 'x64') throw new Error('Windows and Linux artifacts require x64');
  // Asks for the layout without AppImage; the AppImage package names below add `-appimage`
  // themselves, which gives the same name as the layout with it.
  const { name } = linuxInstallation(channel);
  // Runtime packages have the version in their names, so that versions can be installed side by side.
  switch (kind) {
    case 'windows-zip':
      return 'Qiv-win32-x64.zip';
    case 'windows-nsis':
      return 'Qiv-win32-x64.exe';
    case 'linux-tar':
      return 'Qiv-linux-x64.tar.gz';
    case 'linux-appimage':
      return 'Qiv-linux-x64.AppImage';
    case 'linux-appimage-deb-runtime':
      return `${name}-appimage-runtime-${version}_${version}_amd64.deb`;
    case 'linux-appimage-deb-selector':
      return `${name}-appimage_${version}_amd64.deb`;
    // Version 1.2.0 in production gives `qiv-runtime-1.2.0_1.2.0_amd64.deb`: first as part of the
    // package's name, then as its version.
    case 'linux-deb-runtime':
      return `${name}-runtime-${version}_${version}_amd64.deb`;
    // The selector has no version in its package name, so a newer one replaces the older one
    // instead of standing beside it.
    case 'linux-deb-selector':
      return `${name}_${version}_amd64.deb`;
  }
}

/** The archive that the update feed names for a computer. */
export function desktopArchiveName(platform: string, arch: string): string {
  const name = archiveNames.get(`${platform}-${arch}`);
  if (name === undefined) throw new Error(`Unsupported desktop distribution: ${platform}-${arch}`);
  return name;
}

/**
 * These repeat the names that `desktopArtifactName` gives to the zip and tar kinds; a rename has
 * to be made in both places. A pair that isn't listed, such as `linux-arm64`, is refused.
 */
const archiveNames: ReadonlyMap<string, string> = new Map([
  ['darwin-arm64', 'Qiv-macos-arm64.zip'],
  ['darwin-x64', 'Qiv-macos-x64.zip'],
  ['linux-x64', 'Qiv-linux-x64.tar.gz'],
  ['win32-x64', 'Qiv-win32-x64.zip'],
]);

/** Where the system's package manager puts the releases of a channel. */
export interface LinuxInstallationLayout {
  readonly name: string;
  readonly scheme: string;
  readonly root: string;
  readonly launcher: string;
  readonly bwrap: string;
  readonly bwrapProfile: string;
  readonly executable: string;
  readonly runtimeKind: DesktopArtifactKind;
  readonly selectorKind: DesktopArtifactKind;
}

export function linuxInstallation(
  channel: ReleaseChannel,
  appImage = false,
): LinuxInstallationLayout {
  const scheme = channel === 'production' ? 'qiv' : 'qiv-staging';
  const name = appImage ? `${scheme}-appimage` : scheme;
  // Each mix of channel and AppImage has its own root, launcher and profile name, so their paths
  // never collide. Staging with AppImage gives `/opt/qiv-staging-appimage`.
  const root = `/opt/${name}`;
  return {
    name,
    scheme,
    root,
    launcher: `/usr/bin/${name}`,
    bwrap: `${root}/sandbox/bwrap`,
    bwrapProfile: `${name}-bwrap`,
    executable: appImage ? 'Qiv.AppImage' : 'Qiv',
    runtimeKind: appImage ? 'linux-appimage-deb-runtime' : 'linux-deb-runtime',
    selectorKind: appImage ? 'linux-appimage-deb-selector' : 'linux-deb-selector',
  };
}
