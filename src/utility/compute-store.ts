// The thread that keeps computed results. The main process starts it with the folder of the databases, and ends it by
// closing its port. With "watched" it sends a port that tells whether the program's files have changed.

import { once } from 'node:events';
import { parentPort as owner, type MessagePort } from 'node:worker_threads';
import { serveSqliteComputeStoreWorker } from '@zorlen/compute-store/worker';
import { createSerialQueue } from '@zorlen/core';
import { parentPort } from '@zorlen/desktop-shell/utility';

const [directory = '', watched] = process.argv.slice(2);
const inOrder = createSerialQueue();
const program = watched && once(owner!, 'message').then(([port]) => watchThrough(port));

/** Kernels load much late. What comes from changed files may compute something wrong, and would be kept for good. */
async function isProgramUnchanged(): Promise<boolean> {
  return program ? (await program)() : true;
}

function watchThrough(port: MessagePort): () => Promise<boolean> {
  const lost = new Promise<false>((resolve) => port.once('close', () => resolve(false)));
  return () => {
    const answered = new Promise<boolean>((resolve) => port.once('message', resolve));
    port.postMessage('unchanged?');
    return Promise.race([answered, lost]);
  };
}

const stop = serveSqliteComputeStoreWorker({
  directory,
  parentPort,
  mayStore: () => inOrder(isProgramUnchanged),
});
parentPort.on('close', () => void stop().finally(() => process.exit()));
