// Hashing a whole release on the main process's own thread would make its windows stutter.

import { createHash } from 'node:crypto';
import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';

const PIECE_BYTES = 1024 * 1024;

const file = openSync(workerData as string, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
try {
  if (!fstatSync(file).isFile()) throw new Error('AppImage must be a regular file');
  const hash = createHash('sha512');
  const buffer = Buffer.allocUnsafe(PIECE_BYTES);
  for (let length = 0; (length = readSync(file, buffer)) > 0;) {
    hash.update(buffer.subarray(0, length));
  }
  parentPort!.postMessage(hash.digest('base64'), []);
} finally {
  closeSync(file);
}
