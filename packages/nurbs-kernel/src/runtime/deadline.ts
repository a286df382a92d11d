import { checkAbort } from '@zorlen/runtime/kernel-services';

let deadline = Infinity;

export function setDeadline(seconds: number): void {
  deadline = performance.now() + seconds * 1000;
}

export function clearDeadline(): void {
  deadline = Infinity;
}

export const isPastDeadline = (): boolean => performance.now() > deadline;

/** For long loops, every few thousand rounds: ends them when the model was edited or their time is up. */
export function checkTime(): void {
  checkAbort();
  if (isPastDeadline()) throw new Error('SM_ERR_TIME_OUT: the kernel did not finish in time');
}
