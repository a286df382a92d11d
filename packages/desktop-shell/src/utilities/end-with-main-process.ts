import { Worker } from 'node:worker_threads';

/** The main process holds the other end of this pipe, and nobody writes into it. */
const LIFELINE = 3;

/**
 * Ends this process when the main process ends, however that happens. A thread of its own watches,
 * because a model's endless loop keeps this one from hearing anything.
 */
export function endWithMainProcess(): void {
  // The thread gets its code as text, because loading a TypeScript file costs it more than all its work.
  new Worker(`(${watch.toString()})(${LIFELINE})`, {
    eval: true,
    env: {},
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: 8, maxYoungGenerationSizeMb: 1, stackSizeMb: 1 },
  }).unref();
}

function watch(lifeline: number): void {
  const { Socket } = process.getBuiltinModule('node:net');
  new Socket({ fd: lifeline }).on('close', () => process.kill(process.pid, 'SIGKILL')).resume();
}
