import { useEffect, useState } from 'preact/hooks';
import { isLiveRun } from '@zorlen/runtime/machines';
import type { MachineProps } from './state.ts';
import { isOutOfSight, wordsOfRun, wordsOfSilence } from './words.ts';

/** The program that runs, or has ended last, and how old the news of a machine at work is. */
export function Run({ entry, state }: MachineProps) {
  const { run, state: now } = entry.snapshot;
  const isAtWork = !isOutOfSight(entry) && (isLiveRun(run) || now.status === 'active');
  const silence = useSilence(entry.snapshot.observedAt, isAtWork);
  if (!run) return silence === undefined ? null : <p class="quiet">{silence}</p>;
  const isLost = isOutOfSight(entry) && isLiveRun(run);
  // People know it by the name of its job, not by that of the file on the machine.
  const job = state.jobs.jobs.value.find((one) => one.run?.runId === run.runId);
  const shown = {
    ...run,
    ...(isLost && { state: 'unknown' as const }),
    ...(job && { program: { name: job.program.name } }),
  };
  return (
    <div class="run">
      <span>{wordsOfRun(shown, silence)}</span>
      {run.progress.fraction !== undefined && <progress value={run.progress.fraction} />}
    </div>
  );
}

/** Says when a machine at work was heard last, if that is too long ago. Nothing else would change the card then. */
function useSilence(observedAt: string, isAtWork: boolean): string | undefined {
  const [now, setNow] = useState(0);
  useEffect(() => {
    if (!isAtWork) return undefined;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isAtWork]);
  return isAtWork ? wordsOfSilence(now - Date.parse(observedAt)) : undefined;
}
