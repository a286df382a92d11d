import { createSerialQueue } from '@zorlen/core';

/** Events on which generated module loaders install handlers that end the whole process or hide its failures. */
const watchedEvents = ['uncaughtException', 'unhandledRejection', 'exit'] as const;

const inTurn = createSerialQueue();

/**
 * Runs the generated loader of a WebAssembly module, and takes away the process listeners that it leaves behind. Loads
 * run one at a time, so that none takes the listeners of another for its own.
 */
export function withoutModuleFactoryProcessListeners<Module>(
  load: () => Module | Promise<Module>,
): Promise<Module> {
  if (typeof globalThis.process?.rawListeners !== 'function') return Promise.resolve().then(load);
  return inTurn(async () => {
    const before = watchedEvents.map((event) => new Set(process.rawListeners(event)));
    const limit = process.getMaxListeners();
    const raisedLimit = Math.max(limit, ...before.map(({ size }) => size + 1));
    const isRaised = limit !== 0 && raisedLimit > limit; // 0 stands for no limit
    if (isRaised) process.setMaxListeners(raisedLimit);
    try {
      return await load();
    } finally {
      for (const [index, event] of watchedEvents.entries()) {
        const added = new Set(process.rawListeners(event)).difference(before[index]!);
        for (const listener of added) process.removeListener(event, listener as () => void);
      }
      if (isRaised && process.getMaxListeners() === raisedLimit) process.setMaxListeners(limit);
    }
  });
}
