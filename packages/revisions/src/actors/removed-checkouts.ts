/*
 * Keeps the checkout ids of deleted branches in a control record, where anything but an array
 * reads as empty. Notes and lookups share one serial queue, so no other note comes between a read
 * and its write, and a lookup sees the notes asked for before it.
 */
import { createSerialQueue } from '@zorlen/core';
import type { RevisionPort } from '../contract/port.ts';
import { checkoutIdOfBranch } from '../git/checkouts.ts';
import { openControlRecord } from '../records/control-record.ts';

export type RemovedCheckouts = ReturnType<typeof createRemovedCheckouts>;

/** Remembers which branches were deleted here: the chats that worked on them needn't wait until another device sends them. */
export function createRemovedCheckouts(port: Pick<RevisionPort, 'describe'>, path: string) {
  const record = openControlRecord(path, (json) =>
    Array.isArray(json) ? json.filter((id) => typeof id === 'string') : [],
  );
  const inOrder = createSerialQueue();
  return {
    note: (branch: string, isRemoved: boolean): Promise<void> =>
      inOrder(async () => {
        const id = checkoutIdOfBranch((await port.describe()).objectFormat, branch);
        const before = await record.read();
        // A repeated note writes nothing, and no id is added twice.
        if (before.includes(id) === isRemoved) return;
        await record.write(isRemoved ? [...before, id] : before.filter((one) => one !== id));
      }),
    has: (checkoutId: string): Promise<boolean> =>
      inOrder(async () => (await record.read()).includes(checkoutId)),
  };
}
