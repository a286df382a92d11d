import { readdir } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import type { FolderListing } from '../pages/protocol.ts';

export async function listFolder(path: string): Promise<FolderListing> {
  const folder = resolve(path);
  const entries = await readdir(folder, { withFileTypes: true });
  const folders = entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map((entry) => entry.name)
    .toSorted((a, b) => a.localeCompare(b));
  return { path: folder, parent: dirname(folder), folders };
}
