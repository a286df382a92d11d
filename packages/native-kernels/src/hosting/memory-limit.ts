import { every } from '@zorlen/core';
import type { ContainedNativeProcess } from '../contract.ts';

const SAMPLE_MILLISECONDS = 2000; // a runaway model takes some gigabytes in that time

/** Ends a worker that takes more memory than it may, before the system ends something else. */
export function limitMemory(
  worker: ContainedNativeProcess,
  maxBytes: number,
): ContainedNativeProcess {
  const { sampleResident, ended } = worker;
  if (!sampleResident) return worker;
  let exceeded: Error | undefined;
  const stop = every(SAMPLE_MILLISECONDS, async () => {
    const bytes = await sampleResident().catch(() => undefined);
    if (bytes === undefined || bytes <= maxBytes || exceeded) return;
    const gigabytes = (maxBytes / 1024 ** 3).toFixed(1);
    exceeded = new Error(`The model took more than ${gigabytes} GB of memory.`);
    await worker.terminate();
  });
  void ended.finally(stop);
  return {
    ...worker,
    ended: ended.then((end) => (exceeded ? { error: exceeded } : end)),
  };
}
