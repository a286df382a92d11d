import { AsyncLocalStorage } from 'node:async_hooks';

/** Follows a task through everything that it starts. */
const quiet = new AsyncLocalStorage<true>();
const methods = ['log', 'warn', 'error'] as const;
let running = 0;
let own: Pick<Console, (typeof methods)[number]>;

/**
 * Runs a task whose libraries print stacks of what they also report. What others print meanwhile goes its way.
 */
export async function withQuietConsole<Value>(task: () => Value | Promise<Value>): Promise<Value> {
  if (running === 0) silence();
  running += 1;
  try {
    return await quiet.run(true, async () => task());
  } finally {
    running -= 1;
    if (running === 0) Object.assign(console, own);
  }
}

function silence(): void {
  const { log, warn, error } = console;
  own = { log, warn, error };
  for (const method of methods) {
    const print = own[method];
    console[method] = (...args) => {
      if (!quiet.getStore()) print(...args);
    };
  }
}
