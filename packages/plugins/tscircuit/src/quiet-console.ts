import { isQuiet, quietMethods, runQuietly } from '@zorlen/runtime/kernel-services';

let running = 0;
let own: Pick<Console, (typeof quietMethods)[number]>;

/**
 * Runs a task whose libraries print stacks of what they also report. What others print meanwhile goes its way.
 * What comes when the task has ended, as of a circuit that was left, the kernel host keeps from the person.
 */
export async function withQuietConsole<Value>(task: () => Value | Promise<Value>): Promise<Value> {
  if (running === 0) silence();
  running += 1;
  try {
    return await runQuietly(async () => task());
  } finally {
    running -= 1;
    if (running === 0) Object.assign(console, own);
  }
}

function silence(): void {
  const { log, warn, error } = console;
  own = { log, warn, error };
  for (const method of quietMethods) {
    const print = own[method];
    console[method] = (...args) => {
      if (!isQuiet()) print(...args);
    };
  }
}
