import { isByteBuffer } from './owned-bytes.ts';

/**
 * The distinct buffers inside a value, for a transfer list. A view gives its whole buffer, so a
 * sender that keeps other views of it copies first. Shared memory is never moved.
 */
export function extractTransferables(value: unknown): ArrayBuffer[] {
  const buffers: ArrayBuffer[] = [];
  const met = new Set<object>();
  const open: unknown[] = [value];
  while (open.length > 0) {
    const next = open.pop();
    if (typeof next !== 'object' || next === null) continue;
    const item = ArrayBuffer.isView(next) ? next.buffer : next;
    if (met.has(item)) continue;
    met.add(item);
    if (!isByteBuffer(item)) {
      // The first member is looked into first. They are pushed one by one: a long list has more than a call can take.
      for (const member of Object.values(item).toReversed()) open.push(member);
    } else if (item instanceof ArrayBuffer && !isMarkedAsUntransferable(item)) {
      buffers.push(item);
    }
  }
  return buffers;
}

type WorkerThreads = { isMarkedAsUntransferable(object: object): boolean };
const { process } = globalThis as {
  process?: { getBuiltinModule?(id: 'node:worker_threads'): WorkerThreads };
};
/**
 * Small Node.js buffers lie in a pool that can't be moved: a message that tries fails. Asked for this
 * way, the module is found in Node.js and not missed in pages.
 */
const isMarkedAsUntransferable =
  process?.getBuiltinModule?.('node:worker_threads').isMarkedAsUntransferable ?? (() => false);
