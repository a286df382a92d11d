// Reads small files one right after the other. In a thread of its own this holds up nobody, however slow the disk
// is, and it takes a third of the work of the same reads in turns of an event loop.
import { closeSync, fstatSync, openSync, readFileSync, readlinkSync } from 'node:fs';
import { parentPort } from 'node:worker_threads';
import { streamChunkSize } from '../../byte-stream.ts';
import { O_PATH, reachOf } from '../descriptors.ts';
import type { FoundFile, SmallFilesAnswer, SmallFilesRequest } from './small-files.ts';

parentPort!.on('message', ({ id, paths }: SmallFilesRequest) => {
  parentPort!.postMessage({ id, files: paths.map(readHeld) } satisfies SmallFilesAnswer, []);
});

function readHeld(path: string): FoundFile | undefined {
  let descriptor: number | undefined;
  try {
    descriptor = openSync(path, O_PATH);
    const stats = fstatSync(descriptor);
    if (!stats.isFile() || stats.size > streamChunkSize) return undefined;
    const reach = reachOf(descriptor);
    return { realPath: readlinkSync(reach), bytes: readFileSync(reach) };
  } catch {
    return undefined; // whoever reads it by itself hears why
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}
