import { AsyncLocalStorage } from 'node:async_hooks';

/** Follows a task through everything that it starts, also what still runs when the task has ended. */
const quiet = new AsyncLocalStorage<true>();

export const quietMethods = ['log', 'warn', 'error'] as const;

/** Runs a task whose libraries print what they also report. Nobody is to hear what the methods above print there. */
export function runQuietly<Value>(task: () => Value): Value {
  return quiet.run(true, task);
}

export function isQuiet(): boolean {
  return quiet.getStore() === true;
}
