import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, resolve } from 'node:path';
import type { FolderListing } from '../pages/protocol.ts';

export async function listFolder(path: string): Promise<FolderListing> {
  const folder = folderAt(path);
  const entries = await readdir(folder, { withFileTypes: true });
  const names = (wanted: (entry: Dirent) => boolean) =>
    entries
      .filter((entry) => wanted(entry) && !entry.name.startsWith('.'))
      .map((entry) => entry.name)
      .toSorted((a, b) => a.localeCompare(b));
  return {
    path: folder,
    parent: dirname(folder),
    folders: names((entry) => entry.isDirectory()),
    files: names((entry) => entry.isFile()),
  };
}

/** The folder that a person means who types this, as in a shell in their home folder. */
export function folderAt(typed: string): string {
  return resolve(homedir(), typed.replace(/^~(?=\/|$)/, homedir()));
}
