// A copy of a project may lack the bytes of its large files. Git LFS then leaves a small text in the place of each.

import type { FileSystemProvider } from '@zorlen/types';
import { ifAny } from '../errors.ts';

/** A placeholder names the missing bytes by their SHA-256 and their length. */
export const placeholderForm =
  /^version https:\/\/git-lfs\.github\.com\/spec\/v1\noid sha256:([0-9a-f]{64})\nsize (\d{1,19})\n$/;

const shortest = 126; // bytes
const longest = shortest + 18;

/** Whether a file may be a placeholder by its size. Only such files have to be read to know. */
export function mayBePlaceholderSize(size: number): boolean {
  return size >= shortest && size <= longest;
}

/** Finds the paths among these that have a placeholder. */
export async function placeholdersAmong(
  files: Pick<FileSystemProvider, 'stat' | 'readFile'>,
  paths: readonly string[],
): Promise<string[]> {
  const found = await Promise.all(
    paths.map(async (path) => {
      const stat = await ifAny(files.stat(path));
      if (stat?.type !== 'file' || !mayBePlaceholderSize(stat.size)) return [];
      const bytes = await ifAny(files.readFile(path));
      return bytes && placeholderForm.test(new TextDecoder().decode(bytes)) ? [path] : [];
    }),
  );
  return found.flat();
}
