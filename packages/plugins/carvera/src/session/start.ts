/*
 * Starts a program that is already stored on the mill and finds out whether it really began. After
 * the checks, the start is noted in the facts as pending, the lines go out, and a wait watches for
 * one of three signs: the run shows up in the facts, the mill says that it can't open the program,
 * or it halts. The pending start then either becomes an accepted run, stays open as unconfirmed,
 * or is given up as failed together with its procedure.
 */
import { fileNameOf } from '@zorlen/core';
import type { JobStart, MachineReceipt } from '@zorlen/runtime/machines';
import { carveraCommands } from '../device-values.ts';
import { emptySpindle, toolInTheWay } from '../program/checks.ts';
import type { CarveraProgram } from '../program/summary.ts';
import type { PendingStart } from './facts.ts';
import type { CarveraMill } from './mill.ts';
import { endProcedure } from './procedures.ts';
import { refusalNow, stopped, workOffsetIn } from './program.ts';

const START_MILLISECONDS = 15_000;

/**
 * Derived from the operation id alone, so that a run can be matched to its start later without a
 * stored link between them.
 */
export const runIdOf = (operationId: string) => `qiv-${operationId}`;

/** Plays the stored program, and waits until the mill shows it. */
export async function startJob(mill: CarveraMill, start: JobStart): Promise<MachineReceipt> {
  const { operationId, submission, remoteName, signal } = start;
  if (signal.aborted) return stopped(mill);
  if (remoteName === undefined) {
    return mill.rejected('MACHINE_JOB_UNSUPPORTED', 'The program is not on the machine.');
  }
  const refusal = refusalNow(mill);
  if (refusal) return refusal;
  const { turned = [], ...program } = start.providerData as Partial<
    Pick<CarveraProgram, 'sidewaysFrom' | 'turned'>
  >;
  const reason = emptySpindle(mill, { turned }) ?? toolInTheWay(mill, program);
  if (reason !== undefined) return mill.rejected('MACHINE_ACTION_PRECONDITION_FAILED', reason);

  // The count as it was before anything is sent. A stop confirmed during the wait changes it,
  // which tells of the halt even when the mill no longer shows an alarm.
  const { facts, confirmedStops } = mill;
  const pending = pendingStartOf(mill, start);
  // Noted before the lines go out, because the mill may show the run while the sending is still
  // awaited.
  facts.starting(pending);
  const runId = runIdOf(operationId);
  const hasBegun = () => facts.run?.runId === runId || facts.ended?.runId === runId;
  const hasHalted = () => mill.confirmedStops !== confirmedStops || mill.status?.state === 'Alarm';
  let isMissing = false;
  // Listens from before the sending, so that a quick complaint isn't missed. Once set, the flag
  // stays set, whatever text follows.
  const forgetTexts = mill.texts.subscribe((line) => {
    isMissing ||= /not found|can(?:no|')t open/i.test(line);
  });
  try {
    // The lines go in one frame, so that no stop comes between them and the program starts all the same.
    const { programModes, play } = carveraCommands;
    await mill.send([programModes, workOffsetIn(submission), play(remoteName)]);
    await mill.waitFor(() => hasBegun() || isMissing || hasHalted(), START_MILLISECONDS);
  } catch {
    facts.startUnconfirmed(pending); // the mill's next status tells
    return mill.unknown('The link dropped while the program was started.');
  } finally {
    forgetTexts();
  }
  // Comes before the other signs: a run that began and was halted soon after did start, and is
  // accepted as such.
  if (hasBegun()) return mill.accepted({ runId });
  // Time ran out without any sign. The program may still begin, so the start stays open and isn't
  // told as failed.
  if (!isMissing && !hasHalted()) {
    facts.startUnconfirmed(pending);
    return mill.unknown('The machine did not show the run starting.');
  }
  const message = isMissing
    ? 'The machine could not open the program.'
    : 'The machine halted before the program started.';
  facts.startFailed(pending);
  endProcedure(pending.procedure, 'failed', mill.time, message);
  mill.changes.emit();
  return mill.rejected('MACHINE_ACTION_PROVIDER_REJECTED', message);
}

function pendingStartOf(
  { facts, time }: CarveraMill,
  { operationId, artifact, providerData }: JobStart,
): PendingStart {
  const runId = runIdOf(operationId);
  const name = fileNameOf(artifact.path);
  const procedure = facts.procedures.begin(
    {
      activityId: `before-${runId}`,
      componentId: 'controller',
      kind: 'before-program',
      label: `Start ${name}`,
      runId,
      operationId,
      steps: [{ id: 'load', label: 'Load the program', actor: 'machine' }],
      isDone: ({ playing }) => (playing?.line ?? 0) > 0,
    },
    time,
  );
  const { lines } = providerData as { readonly lines: number };
  return { runId, name, lines, procedure, isUnconfirmed: false };
}
