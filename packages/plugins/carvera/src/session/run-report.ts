/*
 * Joins what is remembered of a run with the latest status to make the run that people see. The
 * remembered part gives its identity, its start and who paused or ended it; the status gives the
 * progress and the pause. Without a status the run still counts as running or finishing, with no
 * fraction and no counters.
 */
import type { MachineRun } from '@zorlen/runtime/machines';
import type { CarveraStatus } from '../link/lines.ts';
import type { CarveraRun } from './facts.ts';

/** A run as people see it, with what the status says of it. */
export function runOf(run: CarveraRun, status: CarveraStatus | undefined): MachineRun {
  const { runId, origin, name, lines, startedAt, endedBy, pausedBy } = run;
  const playing = status?.playing;
  const isPaused = status?.state === 'Pause';
  // A pause wins over this below, so a cancelled run whose status still says Pause is shown as
  // paused.
  const isFinishing = status?.state === 'Wait' || endedBy === 'cancel';
  const stage = stageOf(run, status);
  return {
    runId,
    origin,
    delivery: 'stored',
    state: isPaused ? 'paused' : isFinishing ? 'finishing' : 'running',
    ...(isPaused && {
      paused: pausedBy
        ? { by: pausedBy, reason: 'Paused from Qiv' }
        : { by: 'program', reason: 'Paused by the program or at the machine' },
    }),
    ...(name !== undefined && { program: { name } }),
    startedAt: new Date(startedAt).toISOString(),
    progress: {
      basis: 'queued',
      ...(playing && {
        fraction: Math.min(1, Math.max(0, playing.percent / 100)),
        elapsed: playing.elapsed * 1000,
      }),
      counters: playing
        ? [
            {
              id: 'line',
              label: 'Line',
              current: playing.line,
              ...(lines !== undefined && { total: lines }),
            },
          ]
        : [],
    },
    ...(stage !== undefined && { stage }),
  };
}

function stageOf({ endedBy }: CarveraRun, status: CarveraStatus | undefined): string | undefined {
  if (endedBy === 'cancel') return 'Running the queued moves, then stopping the spindle';
  if (status?.state === 'Wait') return 'Finishing queued moves before pausing';
  return status?.playing?.line === 0 ? 'Before the program' : undefined;
}
