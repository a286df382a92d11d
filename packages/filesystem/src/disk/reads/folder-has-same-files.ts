import type { ContentDigest } from '@zorlen/core';
import { hasSameFiles } from '../../derived/same-files.ts';
import { RootFolder } from '../root-folder.ts';
import { hashFilesInside } from './hash.ts';

/** Looks into the folder itself, for who can't wait until another process serves it. */
export function folderHasSameFiles(
  root: string,
  known: Readonly<Record<string, ContentDigest | 'missing'>>,
): Promise<boolean> {
  const folder = new RootFolder(root);
  return hasSameFiles({ hashFiles: (paths) => hashFilesInside(folder, paths) }, known);
}
