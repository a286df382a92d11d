import { parentPathOf, randomUuid } from '@zorlen/core';
import type { ChangesetEntry } from '@zorlen/types';
import type { PackageFile } from './download.ts';
import { applyAll, type PackageFiles } from './package-files.ts';

/** Where packages are put together. What an installation that was cut off has left there may go. */
export const stagingFolder = 'node_modules/.qiv-staging';

/**
 * Puts a package in place of whatever lies there. It appears whole: a model that is built meanwhile must not find a part
 * of it. Its manifest is written once more then, since models that miss the package wait for that file.
 */
export async function writePackage(
  files: PackageFiles,
  path: string,
  contents: readonly PackageFile[],
): Promise<void> {
  const staged = `${stagingFolder}/${randomUuid()}`;
  await applyAll(
    files,
    contents.map((file) => ({ op: 'write', path: `${staged}/${file.path}`, data: file.bytes })),
  );
  const manifest = contents.find((file) => file.path === 'package.json')!;
  await applyAll(files, [
    { op: 'mkdir', path: parentPathOf(path), recursive: true },
    ...((await files.exists(path)) ? [{ ...deletionOf(path), phase: 1 }] : []),
    { op: 'move', from: staged, to: path, phase: 2 },
    { op: 'write', path: `${path}/package.json`, data: manifest.bytes, phase: 3 },
  ]);
}

/** The change that deletes what lies at a path. Of a link, the link itself goes, and not what it leads to. */
export function deletionOf(path: string): ChangesetEntry {
  return { op: 'delete', path, recursive: true };
}
