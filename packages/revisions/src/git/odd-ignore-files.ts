import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { joinRootedPath, mapInLanes } from '@zorlen/core';

const lookingLanes = 8;

/** Git reads an ignore file whole, and one without bytes on the disk can be of any length. */
const MAX_RULES_BYTES = 10 * 1024 * 1024;

/** Whether Git would wait for ever for this ignore file, or fail at it. */
export async function isOddIgnoreFile(path: string): Promise<boolean> {
  const found = await lstat(path).catch(() => undefined);
  if (!found || found.isDirectory() || found.isSymbolicLink()) return false; // which Git passes by
  return !found.isFile() || found.size > MAX_RULES_BYTES;
}

/** The ignore files in a folder and all below it, the outer ones first. */
export const findIgnoreFiles = (root: string): Promise<string[]> =>
  findFiles(root, [''], (name) => name === '.gitignore');

/** What lies in these folders and below them. */
export async function findFiles(
  root: string,
  folders: readonly string[],
  isWanted: (name: string) => boolean = () => true,
): Promise<string[]> {
  const found: string[] = [];
  for (let level = folders; level.length > 0;) {
    const next: string[] = [];
    await mapInLanes(level, lookingLanes, async (folder) => {
      const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
      for (const entry of entries) {
        const path = joinRootedPath(folder, entry.name);
        if (entry.name === '.git') continue;
        if (entry.isDirectory()) next.push(path);
        else if (isWanted(entry.name)) found.push(path);
      }
    });
    level = next;
  }
  return found;
}

export async function findOddIgnoreFiles(root: string): Promise<string[]> {
  const found = await findIgnoreFiles(root);
  const areOdd = await mapInLanes(found, lookingLanes, (path) => isOddIgnoreFile(join(root, path)));
  return found.filter((_path, index) => areOdd[index]).toSorted();
}
