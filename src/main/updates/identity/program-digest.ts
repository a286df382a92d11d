import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { recordDigestOf, type ContentDigest } from '@zorlen/core';
import { readDesktopHostBuild } from './host-build.ts';

const entry = new URL('program-digest-thread.ts', import.meta.url);

/** Names what the kernels of this copy run. A copy that was built has a name for it, any other one is read. */
export async function programDigest(folder: string): Promise<ContentDigest> {
  const build = readDesktopHostBuild(folder);
  if (build) return recordDigestOf({ build });
  const [digest] = await once(new Worker(entry, { workerData: folder, execArgv: [] }), 'message');
  return digest as ContentDigest;
}
