import { setImmediate as yieldOnce } from 'node:timers/promises';

/** How long the thread may work before others get their turn. */
const budgetMilliseconds = 8;

export type Pace = () => Promise<void> | undefined;

/** Wait for it between the steps of a long computation: it yields whenever the thread has worked long enough. */
export function createPace(): Pace {
  let since = performance.now();
  const yieldThread = async () => {
    await yieldOnce();
    since = performance.now();
  };
  return () => (performance.now() - since < budgetMilliseconds ? undefined : yieldThread());
}
