import { Worker } from 'node:worker_threads';

/** The main process holds the other end of this pipe. */
const LIFELINE = 3;

/**
 * Ends this process when the main process ends, however that happens, and gives the word of memory that the main process
 * may exchange. A thread of its own watches, because a model's endless loop keeps this one from hearing anything.
 */
export function holdLifeline(): SharedArrayBuffer {
  const memory = new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT);
  // The thread gets its code as text, because loading a TypeScript file costs it more than all its work.
  new Worker(`(${watch.toString()})(${LIFELINE})`, {
    eval: true,
    workerData: memory,
    env: {},
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: 8, maxYoungGenerationSizeMb: 1, stackSizeMb: 1 },
  }).unref();
  return memory;
}

/** What the main process writes into the pipe to have the word exchanged. */
export function encodeExchange(current: number, next: number): Uint8Array {
  const exchange = Buffer.alloc(8);
  exchange.writeInt32LE(current, 0);
  exchange.writeInt32LE(next, 4);
  return exchange;
}

function watch(lifeline: number): void {
  const { Socket } = process.getBuiltinModule('node:net');
  const { workerData } = process.getBuiltinModule('node:worker_threads');
  const word = new Int32Array(workerData as SharedArrayBuffer);
  let exchanges = Buffer.alloc(0);
  new Socket({ fd: lifeline })
    .on('close', () => process.kill(process.pid, 'SIGKILL'))
    .on('data', (bytes: Buffer) => {
      exchanges = Buffer.concat([exchanges, bytes]);
      for (; exchanges.length >= 8; exchanges = exchanges.subarray(8)) {
        Atomics.compareExchange(word, 0, exchanges.readInt32LE(0), exchanges.readInt32LE(4));
      }
    });
}
