import { networkInterfaces } from 'node:os';
import { every } from '@zorlen/core';

const LOOK_INTERVAL = 15_000; // milliseconds
const SHORTEST_SLEEP = 30_000;

/** The clock runs on while the computer sleeps, and the process's own time doesn't. */
export function onResume(handler: () => void): () => void {
  const difference = () => Date.now() - performance.now();
  let known = difference();
  return every(LOOK_INTERVAL, () => {
    const before = known;
    known = difference();
    if (known - before > SHORTEST_SLEEP) handler();
  });
}

/** Whether the computer has an address in any network. */
export function isOnline(): boolean {
  const addresses = Object.values(networkInterfaces()).flat();
  return addresses.some((address) => address && !address.internal);
}
