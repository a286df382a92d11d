import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { relative, resolve } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import { programFolder, version } from '../../version.ts';
import { readDesktopHostBuild } from '../updates/identity/host-build.ts';

/** Paths of files and folders. A folder changes when an entry is added or removed. */
export interface BuildFiles {
  readonly inputs: readonly string[];
  readonly outputs: readonly string[];
}

const CLOCK_MILLISECONDS = 1000; // a file system may tell times that are so much behind

/**
 * Builds, unless the last build was made from the same files and is whole. A record of them is kept at the path.
 * Whether a file is the same is told by the time of its last change, since reading them all would take long.
 */
export async function buildOnce(
  recordPath: string,
  build: () => Promise<BuildFiles>,
): Promise<void> {
  if (isBuilt(recordPath)) return;
  rmSync(recordPath, { force: true });
  const begun = Date.now();
  const { inputs, outputs } = await build();
  // The files of an image have the times that its maker gave them, so the build's own name stands for them.
  const compared = program.build === '' ? inputs : [];
  const wasChanged = (path: string) => (changeTimeOf(path) ?? 0) > begun - CLOCK_MILLISECONDS;
  if (compared.some(wasChanged)) return; // it may have been read before that
  const times = [...compared, ...outputs].map((path) => [
    relative(programFolder, path),
    changeTimeOf(path),
  ]);
  writeFileSync(recordPath, JSON.stringify({ ...program, times: Object.fromEntries(times) }));
}

const program = { version, build: readDesktopHostBuild(programFolder) };

function isBuilt(recordPath: string): boolean {
  try {
    const record: unknown = JSON.parse(readFileSync(recordPath, 'utf8'));
    if (!isPlainRecord(record) || !isPlainRecord(record['times'])) return false;
    if (record['version'] !== program.version || record['build'] !== program.build) return false;
    return Object.entries(record['times']).every(
      ([path, time]) => changeTimeOf(resolve(programFolder, path)) === time,
    );
  } catch {
    return false; // there is none yet, or it can't be read
  }
}

/** The system sets this time with every change, also when the time of the last write is set back. */
function changeTimeOf(path: string): number | undefined {
  return statSync(path, { throwIfNoEntry: false })?.ctimeMs;
}
