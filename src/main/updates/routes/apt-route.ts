/*
 * Offers releases that the package manager has already put on disk, so nothing is downloaded here.
 * `check` resolves the `current` link, validates the marker of the generation behind it and
 * remembers that folder in `selected`. `prepare` and `commit` resolve the link again and throw
 * once it points elsewhere, so a `check` that offered a release has to come first.
 */
import { readFileSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { UpdateBackend } from '../controller.ts';
import type { LinuxInstallationLayout } from '../identity/artifacts.ts';
import { installationMarker, parseDesktopInstallation } from '../identity/installation.ts';
import type { DesktopInstallation } from '../identity/installation.ts';
import { isNewerVersion } from '../identity/release.ts';
import { releasePageOf } from '../identity/source.ts';
import type { ExpectedUpdate } from '../status.ts';
import { isManagedAppImage } from './managed-image.ts';
import { relaunchAppImage } from './relaunch.ts';

export interface AptRouteOptions {
  readonly installation: DesktopInstallation;
  readonly layout: LinuxInstallationLayout;
  readonly releasesPage?: string | undefined;
  readonly expectedUpdate?: ExpectedUpdate | undefined;
  readonly restartEnvironment?: Readonly<Record<string, string>>;
}

/** The package manager installs each release beside the others, and moves a link to the one that counts. */
export function createAptBackend(options: AptRouteOptions): UpdateBackend {
  const { installation, layout, expectedUpdate } = options;
  // Resolved afresh at each call, because the link can move while the application runs. A missing
  // or dangling link makes this throw.
  const selection = () => realpathSync(join(layout.root, 'current'));
  let selected: string | undefined;
  return {
    systemManaged: true,
    async check() {
      const generation = selection();
      const marker = readMarker(generation, installation);
      const { version, tag } = marker;
      const isSameKind = marker.route === installation.route && marker.trust === installation.trust;
      // The marker has to name the folder it lies in: one that says 1.2.0 inside `releases/1.1.0`
      // is refused. Since `generation` is a resolved path and this compares strings, `layout.root`
      // must not contain links itself.
      if (!isSameKind || generation !== join(layout.root, 'releases', version)) {
        throw new Error('APT selected runtime is outside its immutable generation');
      }
      if (installation.route === 'linux-appimage') {
        // Called for its errors only; the path is already known to lie under the root.
        isManagedAppImage(join(generation, layout.executable), layout, version);
      }
      if (!isNewerVersion(version, installation.version)) return undefined;
      const fields = ['version', 'tag', 'sourceCommit'] as const;
      if (expectedUpdate && fields.some((field) => marker[field] !== expectedUpdate[field])) {
        throw new Error('Qualification APT selection differs from the expected release source');
      }
      selected = generation;
      return { version, tag, ...releasePageOf(tag, options.releasesPage) };
    },
    async download() {},
    async prepare() {
      const prepared = selected;
      if (prepared === undefined || selection() !== prepared) {
        throw new Error('APT selection changed; check again before restarting');
      }
      return {
        async commit() {
          // Nothing is left to install at this point, so committing only confirms that the restart
          // will meet the release that was offered.
          if (selection() !== prepared) throw new Error('APT selection changed during save');
        },
        async release() {},
      };
    },
    finish: () => relaunchAppImage(layout.launcher, [], options.restartEnvironment),
  };
}

function readMarker(generation: string, running: DesktopInstallation): DesktopInstallation {
  const path = join(generation, 'resources', installationMarker);
  // The expected version comes from the marker itself, so parsing can't tie it to the folder;
  // `check` does that afterwards.
  const marker = JSON.parse(readFileSync(path, 'utf8')) as { readonly version?: unknown } | null;
  return parseDesktopInstallation(marker, {
    platform: 'linux',
    arch: 'x64',
    channel: running.channel,
    version: String(marker?.version),
  });
}
