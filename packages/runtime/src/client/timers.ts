/** Timers count to this many milliseconds; a longer delay would fire at once. */
const longestDelay = 2 ** 31 - 1;

/** Runs the task later, and keeps no process alive for it. The answer calls it off. */
export function after(milliseconds: number, task: () => void): () => void {
  const timer = setTimeout(task, Math.min(milliseconds, longestDelay));
  (timer as unknown as { unref?: () => void }).unref?.(); // a page's timers are numbers
  return () => clearTimeout(timer);
}
