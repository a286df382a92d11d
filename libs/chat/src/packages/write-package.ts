import type { ChangesetEntry } from '@zorlen/types';
import type { PackageFile } from './download.ts';
import { applyAll, type PackageFiles } from './package-files.ts';

/** Puts a package in place of whatever lies there. It counts as installed once its manifest is there, which comes last. */
export async function writePackage(
  files: PackageFiles,
  path: string,
  contents: readonly PackageFile[],
): Promise<void> {
  const isManifest = (file: PackageFile) => file.path === 'package.json';
  if (await files.exists(path)) await applyAll(files, [deletionOf(path)]);
  await applyAll(
    files,
    contents.map((file): ChangesetEntry => {
      const phase = isManifest(file) ? 1 : 0;
      return { op: 'write', path: `${path}/${file.path}`, data: file.bytes, phase };
    }),
  );
}

/** Of a link, the link itself goes, and not what it leads to. */
export function deletionOf(path: string): ChangesetEntry {
  return { op: 'delete', path, recursive: true };
}
