import { codeOf } from '@zorlen/core';
import type { WatchHandle } from '@zorlen/types';

/** The far side doesn't offer the form of a watch, or the system allows no watch of so many folders. */
const needsAnotherForm = ['ENOTSUP', 'ENOSPC'];

/** Uses the first watch, or the fallback where the first can't be had. */
export function steppingDown(initial: WatchHandle, fallback: () => WatchHandle): WatchHandle {
  let inUse = initial;
  let isUnsubscribed = false;
  const ready = initial.ready.catch((error: unknown) => {
    if (isUnsubscribed || !needsAnotherForm.includes(codeOf(error) ?? '')) throw error;
    initial.unsubscribe();
    inUse = fallback();
    return inUse.ready;
  });
  const closed = ready.catch(() => undefined).then(() => inUse.closed);
  for (const outcome of [ready, closed]) outcome.catch(() => undefined); // not everybody waits for them
  return {
    ready,
    closed,
    unsubscribe() {
      isUnsubscribed = true;
      inUse.unsubscribe();
    },
  };
}
