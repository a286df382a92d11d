import { CodedError, messageOf } from '@zorlen/core';
import { applyChangesetToProvider } from '@zorlen/filesystem';
import type { ChangesetEntry, FileSystemProvider } from '@zorlen/types';

/** The project's files as an installation works with them: packages have thousands, which are written together. */
export type PackageFiles = FileSystemProvider &
  Required<Pick<FileSystemProvider, 'readdirEntries' | 'writeFileChecked'>>;

/** Applies all changes, or tells the first that failed. */
export async function applyAll(
  files: PackageFiles,
  entries: readonly ChangesetEntry[],
): Promise<void> {
  if (entries.length === 0) return;
  const receipt = await (files.apply?.({ entries }) ??
    applyChangesetToProvider(files, { entries }));
  const failed = receipt.entries.findIndex(({ outcome }) => outcome !== 'applied');
  if (failed === -1) return;
  const entry = entries[failed]!;
  const path = entry.op === 'move' ? entry.to : entry.path;
  const cause = receipt.entries[failed]!.error;
  throw new CodedError('ioError', `${path}: ${messageOf(cause)}`, { cause });
}

/** The file as JSON; nothing when there is none. */
export async function readJsonIfPresent(files: PackageFiles, path: string): Promise<unknown> {
  return (await files.exists(path)) ? JSON.parse(await files.readFile(path, 'utf8')) : undefined;
}

/** Whether a link stands there: by itself no folder, and yet one to whoever follows it. */
export async function isFolderLink(files: PackageFiles, path: string): Promise<boolean> {
  if (!(await files.exists(path))) return false;
  const [entry, target] = await Promise.all([files.lstat(path), files.stat(path)]);
  return entry.type === 'file' && target.type === 'dir';
}
