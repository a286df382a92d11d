import { format } from 'node:util';
import type { WorkerLogEntry } from '@zorlen/runtime';
import { isQuiet, quietMethods } from '@zorlen/runtime/kernel-services';

const levels = { debug: 'debug', log: 'info', info: 'info', warn: 'warn', error: 'error' } as const;

const MOST_LINES = 1000; // a model prints at once; a loop that never ends would fill the memory

/** What the way to the files notes of itself, such as slow answers, is for the log alone. */
const ownNote = /^\[filesystem-bridge\] /;

/** Has the client hear what models print: their process has no window of its own. */
export function tellPrinted(log: (entry: WorkerLogEntry) => void): void {
  let count = 0;
  const tell = (level: WorkerLogEntry['level'], message: string) =>
    log({ level, message, origin: { component: 'console' } });
  for (const [name, level] of Object.entries(levels)) {
    const print = console[name as keyof typeof levels].bind(console);
    const mayBeQuiet = quietMethods.some((method) => method === name);
    console[name as keyof typeof levels] = (...values: unknown[]) => {
      if (mayBeQuiet && isQuiet()) return;
      print(...values);
      if (typeof values[0] === 'string' && ownNote.test(values[0])) return;
      if (count === 0) setImmediate(() => (count = 0)); // the model has paused
      count += 1;
      if (count <= MOST_LINES) tell(level, format(...values));
      if (count === MOST_LINES) tell('warn', 'What the model prints beyond this is left out.');
    };
  }
}
