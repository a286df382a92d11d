import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { WorkerFileSystem } from '@zorlen/runtime';
import type { FileStat, FileSystemProvider } from '@zorlen/types';

/** The project's files as modules are found and read in them. Every path is a rooted project path. */
export interface VmFileSystem
  extends
    Pick<FileSystemProvider, 'exists' | 'readFile' | 'writeFile'>,
    Pick<WorkerFileSystem, 'bundleSources'> {
  /** Without it, whatever exists counts as a small file. */
  stat?(path: string): Promise<Pick<FileStat, 'type' | 'size'>>;
}

export async function isFile(filesystem: VmFileSystem, path: string): Promise<boolean> {
  if (!(await filesystem.exists(path))) return false;
  return filesystem.stat === undefined || (await filesystem.stat(path)).type === 'file';
}

/** The file's size in bytes; zero when there is no file. */
export async function sizeOf(filesystem: VmFileSystem, path: string): Promise<number> {
  if (!filesystem.stat || !(await filesystem.exists(path))) return 0;
  return (await filesystem.stat(path)).size;
}

export async function firstFile(
  filesystem: VmFileSystem,
  candidates: readonly string[],
): Promise<string | undefined> {
  for (const candidate of candidates) {
    if (await isFile(filesystem, candidate)) return candidate;
  }
  return undefined;
}

/** The record that a JSON file holds. Fails when the file can't be read or is no JSON. */
export async function readJsonRecord(filesystem: VmFileSystem, path: string): Promise<PlainRecord> {
  const value: unknown = JSON.parse(await filesystem.readFile(path, 'utf8'));
  return isPlainRecord(value) ? value : {};
}
