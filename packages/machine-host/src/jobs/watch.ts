import { onAbort, type Topic } from '@zorlen/core';
import type { MachineJob } from '@zorlen/runtime/machines';

/** Every job as it is, then each as it changes. One that changes faster than it is read comes once, at its newest. */
export async function* watchJobs({
  current,
  commits,
  matches,
  signal,
}: {
  readonly current: () => readonly MachineJob[];
  readonly commits: Topic<MachineJob>;
  readonly matches: (job: MachineJob) => boolean;
  readonly signal: AbortSignal;
}): AsyncGenerator<MachineJob> {
  const pending = new Map<string, MachineJob>();
  let wake = (): void => undefined;
  const unsubscribe = commits.subscribe((job) => {
    if (!matches(job)) return;
    pending.set(job.jobId, job);
    wake();
  });
  const forgetSignal = onAbort(signal, () => wake());
  try {
    for (const job of current()) yield pending.get(job.jobId) ?? job;
    while (!signal.aborted) {
      if (pending.size === 0) {
        await new Promise<void>((resolve) => {
          wake = resolve;
        });
        continue;
      }
      const batch = [...pending.values()];
      pending.clear();
      yield* batch;
    }
  } finally {
    unsubscribe();
    forgetSignal();
  }
}
