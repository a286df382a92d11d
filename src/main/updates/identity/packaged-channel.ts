import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ReleaseChannel } from './release.ts';

/** What the release build writes into the package record, under `qivDesktop`. Sources don't have it. */
export type PackagedBuild = Readonly<Record<string, unknown>>;

export function packagedBuild(programFolder: string): PackagedBuild | undefined {
  // Each start reads this before anything can come from the compile cache, so it loads no helpers.
  const record = JSON.parse(readFileSync(join(programFolder, 'package.json'), 'utf8')) as {
    readonly qivDesktop?: PackagedBuild;
  };
  return record.qivDesktop;
}

/** What a released copy was built for. */
export function packagedChannel(programFolder: string): ReleaseChannel | undefined {
  const build = packagedBuild(programFolder);
  if (!build) return undefined;
  return build['channel'] === 'staging' ? 'staging' : 'production';
}
