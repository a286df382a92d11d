import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isPlainRecord, messageOf } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { UpdateNews } from '@zorlen/page-channels';
import { isOnline, onResume } from './computer-state.ts';
import { startPlatformUpdateController } from './controller.ts';
import type { UpdateBackend, UpdateControllerOptions } from './controller.ts';
import { startDesktopUpdater } from './feed-updater.ts';
import { installationMarker, parseDesktopInstallation } from './identity/installation.ts';
import type { DesktopInstallation } from './identity/installation.ts';
import { packagedChannel } from './identity/packaged-channel.ts';
import { updateSource } from './identity/source.ts';
import { fetchUpdateDescriptor } from './routes/descriptor-source.ts';
import { startPlatformUpdater } from './routes/platform-updater.ts';
import type { ExpectedUpdate, Updater } from './status.ts';
import { startUpdateTriggers } from './triggers.ts';

export interface UpdaterOptions extends Pick<
  UpdateControllerOptions,
  'blockedAutoInstallTarget' | 'noteAutoInstall'
> {
  /** Where the program lies, with its package record and, when it was installed, its marker. */
  readonly programFolder: string;
  readonly version: string;
  readonly environment: NodeJS.ProcessEnv;
  /** The maker's server with releases, and its pages about them. */
  readonly updateOrigin?: string | undefined;
  readonly releasesPage?: string | undefined;
  readonly downloadPage?: string | undefined;
  /** The one release that is taken, and installed by itself, while this copy's way to update is being tried. */
  readonly expectedUpdate?: ExpectedUpdate | undefined;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  onNews(news: UpdateNews): void;
  prepareToInstall(commit: () => Promise<void>): Promise<boolean>;
  /** Ends the application, whose work is saved already. */
  quit(): void;
  /** Whether this start has come so far that this copy works. */
  isHealthy(): boolean;
  readonly restartEnvironment: Readonly<Record<string, string>>;
}

/** Keeps this copy up to date in the way in which it was installed, or tells why it doesn't. */
export function startUpdater(options: UpdaterOptions): Updater {
  const updater = createUpdater(options);
  const stopTriggers = startUpdateTriggers({
    log: options.log,
    isOnline,
    onResume,
    phase: updater.phase,
    check: () => void updater.check(),
  });
  void updater.check();
  return {
    ...updater,
    close() {
      stopTriggers();
      updater.close();
    },
  };
}

function createUpdater(options: UpdaterOptions): Updater {
  const { programFolder, version, environment } = options;
  const markerPath = join(programFolder, installationMarker);
  const channel = packagedChannel(programFolder);
  const isInstalled = existsSync(markerPath);
  if (!isInstalled && !channel) {
    return disabled(options, {
      disabledReason: 'This copy of Qiv runs from its sources, so it doesn’t update itself.',
    });
  }
  const source = updateSource(environment, options.updateOrigin);
  if (source.kind === 'disabled') return disabled(options, { disabledReason: source.reason });
  const { origin } = source;
  if (!isInstalled) {
    const { platform, arch } = process;
    return startDesktopUpdater({
      ...options,
      currentVersion: version,
      target: { channel: channel!, platform, arch, origin, releasesPage: options.releasesPage },
      read: fetchUpdateDescriptor,
      isOnline,
    });
  }
  let installation: DesktopInstallation;
  try {
    installation = readInstallation(markerPath, version);
  } catch (error) {
    options.log.log('error', 'updater.marker-damaged', error);
    return disabled(options, { blockedReason: 'installation-marker' });
  }
  try {
    const backend = startPlatformUpdater({
      ...options,
      installation,
      origin,
      image: environment['APPIMAGE'],
    });
    return control(options, {
      ...backend,
      async finish() {
        try {
          await backend.finish();
        } finally {
          options.quit(); // its hosts have ended, so it is of no use even if a person has to start the next one
        }
      },
    });
  } catch (error) {
    const disabledReason = `This copy of Qiv can’t be updated where it is: ${messageOf(error)}.`;
    return disabled(options, { disabledReason });
  }
}

function control(options: UpdaterOptions, backend: UpdateBackend): Updater {
  return startPlatformUpdateController({
    ...options,
    backend,
    currentVersion: options.version,
    installForProbe: options.expectedUpdate !== undefined,
  });
}

function disabled(
  options: UpdaterOptions,
  reason: Pick<UpdateBackend, 'blockedReason' | 'disabledReason'>,
): Updater {
  const refuse = () => Promise.reject(new Error('This copy of Qiv isn’t updated.'));
  const backend = { check: refuse, download: refuse, prepare: refuse, finish: refuse };
  return control(options, { ...backend, systemManaged: false, ...reason });
}

function readInstallation(path: string, version: string): DesktopInstallation {
  const marker: unknown = JSON.parse(readFileSync(path, 'utf8'));
  const channel = isPlainRecord(marker) ? String(marker['channel']) : '';
  const { platform, arch } = process;
  return parseDesktopInstallation(marker, { platform, arch, channel, version });
}
