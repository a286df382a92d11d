import { useEffect, useState } from 'preact/hooks';
import { isLiveRun } from '@zorlen/runtime/machines';
import type { MachineProps } from './state.ts';
import { isOutOfSight, nameOfRun, wordsOfRun, wordsOfSilence } from './words.ts';

/** The program that runs, with how old the news of it is, or the one that has ended last. */
export function Run({ entry, state }: MachineProps) {
  const { run, observedAt } = entry.snapshot;
  const isLost = isOutOfSight(entry) && isLiveRun(run);
  // Without a program, silence means nothing: routers say nothing while they home.
  const silence = useSilence(observedAt, isLiveRun(run) && !isLost);
  if (!run) return null;
  const name = nameOfRun(run, state.jobs.jobs.value);
  const shown = {
    ...run,
    ...(isLost && { state: 'unknown' as const }),
    ...(name !== undefined && { program: { name } }),
  };
  return (
    <div class="run">
      <span>{wordsOfRun(shown, silence)}</span>
      {run.progress.fraction !== undefined && <progress value={run.progress.fraction} />}
    </div>
  );
}

/** Says when a running program was heard of last, if that is too long ago. Nothing else would change the card then. */
function useSilence(observedAt: string, isRunning: boolean): string | undefined {
  const [now, setNow] = useState(0);
  useEffect(() => {
    if (!isRunning) return undefined;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isRunning]);
  return isRunning ? wordsOfSilence(now - Date.parse(observedAt)) : undefined;
}
