import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

const entry = new URL('digest-thread.ts', import.meta.url);

/** The SHA-512 digest of a release's file in base64. Links aren't followed. */
export async function releaseDigest(path: string): Promise<string> {
  const [digest] = await once(new Worker(entry, { workerData: path, execArgv: [] }), 'message');
  return digest as string;
}
