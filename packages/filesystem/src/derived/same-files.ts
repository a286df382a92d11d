import type { ContentDigest } from '@zorlen/core';

/** Whether the files are as they were known by these digests, also those that were missing. */
export async function hasSameFiles(
  files: { hashFiles(paths: readonly string[]): Promise<Record<string, string>> },
  known: Readonly<Record<string, ContentDigest | 'missing'>>,
): Promise<boolean> {
  const hashes = await files.hashFiles(Object.keys(known));
  return Object.entries(known).every(([path, digest]) =>
    digest === 'missing' ? hashes[path] === 'missing' : digest === `sha256:${hashes[path]}`,
  );
}
