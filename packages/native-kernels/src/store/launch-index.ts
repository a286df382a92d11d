/*
 * Keeps a short list of a closure's file rows beside its receipt, so that a launch needn't read
 * them all. `writeLaunchIndex` stores the rows that the plugin's `launchSet` picks, and
 * `parseLaunchIndex` checks the parsed file when `readLaunch` wants it back. Where that answers
 * undefined, `readLaunch` turns to the receipt. The root isn't stored; `readLaunch` adds it from
 * the folder it looked in.
 */
import { hash } from 'node:crypto';
import { join } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { InstalledFile, LaunchView, PreparationPlugin } from '../contract.ts';
import { renderJson } from './json-file.ts';
import { launchIndexPath } from './layout.ts';

/** The rows of a closure that each launch checks, in a file that is read quickly. */
interface LaunchIndex extends Omit<LaunchView, 'root'> {
  readonly schemaVersion: 1;
}

/** Writes the index into a closure that is being built or repaired, and answers its own row. */
export async function writeLaunchIndex(
  { package: owner, launchSet }: PreparationPlugin,
  { dependency, root, closureIntegrity, files }: Omit<LaunchView, 'package'>,
): Promise<InstalledFile | undefined> {
  if (!launchSet) return undefined;
  const rows = new Map(files.map((file) => [file.path, file]));
  // Paths must match those of the rows exactly. One unknown path throws before anything is
  // written.
  const launched = launchSet(files).map((path) => {
    const row = rows.get(path);
    if (row) return row;
    throw new Error(
      `${owner} names ${path} in its launch set, but the ${dependency} closure has no such file.`,
    );
  });
  const index: LaunchIndex = {
    schemaVersion: 1,
    package: owner,
    dependency,
    closureIntegrity,
    files: launched,
  };
  // One text is written, measured and hashed, so that the answered row fits the file. The length
  // counts UTF-8 bytes: "é" adds 2, not 1.
  const text = renderJson(index);
  await writeFileAtomic(join(root, launchIndexPath), text, 0o644);
  return {
    path: launchIndexPath,
    byteLength: Buffer.byteLength(text),
    sha256: hash('sha256', text),
    mode: 0o644,
  };
}

export function parseLaunchIndex(value: unknown): LaunchIndex | undefined {
  if (!isPlainRecord(value) || value['schemaVersion'] !== 1) return undefined;
  const names = ['package', 'dependency', 'closureIntegrity'];
  const files = value['files'];
  // One malformed row rejects the whole index, but an empty list of files passes.
  const isIndex =
    names.every((name) => typeof value[name] === 'string') &&
    Array.isArray(files) &&
    files.every(isInstalledFile);
  return isIndex ? (value as unknown as LaunchIndex) : undefined;
}

function isInstalledFile(value: unknown): value is InstalledFile {
  if (!isPlainRecord(value)) return false;
  const { path, sha256, byteLength, mode, symlinkTarget } = value;
  return (
    typeof path === 'string' &&
    typeof sha256 === 'string' &&
    typeof byteLength === 'number' &&
    typeof mode === 'number' &&
    (symlinkTarget === undefined || typeof symlinkTarget === 'string')
  );
}
