/*
 * Decides at the start of the program whether an update trial runs, and gathers what it needs to
 * know about this copy. A switch among the arguments begins a trial, and a state file in the data
 * folder carries it on after a restart. The package record, the marker and the running version
 * must agree before prepareRouteQualificationProbe gets the request and writes the state.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { linuxInstallation } from '../identity/artifacts.ts';
import { installationMarker, parseDesktopInstallation } from '../identity/installation.ts';
import type { DesktopInstallation, UpdateRoute } from '../identity/installation.ts';
import type { ReleaseChannel } from '../identity/release.ts';
import { prepareRouteQualificationProbe, probeStateFile } from './probe.ts';
import type { RouteQualificationProbe } from './probe.ts';

export interface QualificationOptions {
  readonly args: readonly string[];
  readonly userData: string;
  /** What a person works with; a probe never runs there. */
  readonly defaultUserData: string;
  readonly programFolder: string;
  readonly version: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly platform?: NodeJS.Platform;
}

const SWITCH = '--qiv-route-qualification=';

/**
 * A record without a channel counts as production, but one without a source commit is refused.
 */
const packageSchema = z.object({
  version: z.string(),
  qivDesktop: z.object({
    sourceCommit: z.string(),
    channel: z.enum(['production', 'staging']).default('production'),
  }),
});

/** Admits a trial of this copy's way to update, when one is asked for or under way. */
export function admitRouteQualificationProbe(
  options: QualificationOptions,
): RouteQualificationProbe | undefined {
  const { args, userData, programFolder, version, platform = process.platform } = options;
  const order = args.find((argument) => argument.startsWith(SWITCH))?.slice(SWITCH.length);
  // Without a switch or a state file nothing else is read, so ordinary starts need neither a
  // marker nor a complete package record. An empty order still counts as one, and fails later when
  // it is parsed as JSON.
  if (order === undefined && !existsSync(probeStateFile(userData))) return undefined;
  const record = packageSchema.parse(readJson(join(programFolder, 'package.json')));
  const { sourceCommit, channel } = record.qivDesktop;
  const running = { platform, arch: process.arch, channel, version };
  // Copies for macOS are taken without a marker, and their route is then "macos-zip".
  const marker =
    platform === 'darwin'
      ? undefined
      : parseDesktopInstallation(readJson(join(programFolder, installationMarker)), running);
  // The marker's version was already compared with the running one while it was parsed, so only
  // its commit is left to compare.
  if (record.version !== version || (marker && marker.sourceCommit !== sourceCommit)) {
    throw new Error('Qualification package and installed marker source differ');
  }
  return prepareRouteQualificationProbe({
    order,
    userData,
    defaultUserData: options.defaultUserData,
    version,
    sourceCommit,
    route: marker?.route ?? 'macos-zip',
    installedPath: installedPathOf(marker, channel, options),
  });
}

/** How a person would start this copy. */
function installedPathOf(
  marker: DesktopInstallation | undefined,
  channel: ReleaseChannel,
  { environment, version, programFolder }: QualificationOptions,
): string {
  const route: UpdateRoute = marker?.route ?? 'macos-zip';
  if (route === 'macos-zip') return programFolder;
  if (route === 'linux-apt') return linuxInstallation(channel).launcher;
  if (route === 'windows-nsis') return process.execPath;
  const image = environment['APPIMAGE'];
  if (!image) throw new Error('Qualification AppImage outer executable is missing');
  const { root, executable, launcher } = linuxInstallation(channel, true);
  // A managed image lies in a folder named after its version, so its path wouldn't outlast an
  // update. For production 1.0.0, /opt/qiv-appimage/releases/1.0.0/Qiv.AppImage becomes
  // /usr/bin/qiv-appimage, while an image elsewhere, such as /home/ada/Qiv.AppImage, keeps its own
  // path.
  return image === join(root, 'releases', version, executable) ? launcher : image;
}

function readJson(path: string): unknown {
  return JSON.parse(readFileSync(path, 'utf8'));
}
