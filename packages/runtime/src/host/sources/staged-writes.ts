import { assertRootedPath, sha256Hex } from '@zorlen/core';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';
import { applyObservedRevisions, type ObservedRevision } from './invalidation.ts';
import type { SourceCaches } from './source-caches.ts';
import { currentHashes } from './source-revisions.ts';

/** Writes the files that a request brought along, such as unsaved text of an editor, before it runs. */
export async function writeFilesAndInvalidate(
  stage: Readonly<Record<string, Uint8Array>>,
  {
    filesystem,
    sources,
    onWritten,
  }: {
    readonly filesystem: WorkerFileSystem;
    readonly sources: SourceCaches;
    /** Hears of all files, also of those that were the same already. */
    readonly onWritten: (paths: readonly string[]) => void;
  },
): Promise<void> {
  const files = new Map(
    Object.entries(stage).map(([path, content]) => [assertRootedPath(path), content]),
  );
  if (files.size < Object.keys(stage).length) {
    throw new TypeError('Staged runtime paths must be unique after canonicalization');
  }
  const present = await currentHashes(filesystem, [...files.keys()]);
  const written = new Map<string, ObservedRevision>();
  try {
    for (const [path, content] of files) {
      const hash = sha256Hex(content);
      if (present.get(path) !== hash) await filesystem.writeFile(path, content);
      written.set(path, { hash, content });
    }
  } finally {
    // Even if a later file failed, the earlier ones are on disk.
    applyObservedRevisions(sources, written);
    onWritten([...written.keys()]);
  }
}
