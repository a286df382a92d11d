import { assertRootedPath, parentPathOf } from '@zorlen/core';
import type { RootFolder } from '../root-folder.ts';
import { syncFolder } from './atomic-write.ts';
import { fillWithStream } from './fill.ts';
import { ensureFolder, removeEmptyFolders, type CreatedFolder } from './folders.ts';
import type { Publisher } from './publish.ts';

/** Writes a stream of any length. When it fails, the target and the folders are as they were. */
export async function writeStreamInside(
  root: RootFolder,
  publisher: Publisher,
  path: string,
  source: ReadableStream<Uint8Array>,
): Promise<void> {
  const created: CreatedFolder[] = [];
  try {
    await ensureFolder(root, parentPathOf(assertRootedPath(path)), created);
    for (const { within } of created) await syncFolder(within);
    await publisher.publishOne({ path, fillTemporary: fillWithStream(source) });
  } catch (error) {
    await source.cancel(error).catch(() => undefined); // unless the write has begun and done so already
    await removeEmptyFolders(root, created);
    throw error;
  }
}
