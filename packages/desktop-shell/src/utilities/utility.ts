import { isMainThread, workerData } from 'node:worker_threads';
import { joinMainProcess } from '../ports/guest-ports.ts';
import { INVITATION_VARIABLE } from '../ports/invitation.ts';
import type { Invitation } from '../ports/invitation.ts';
import { holdLifeline } from './lifeline.ts';

const invitation = isMainThread ? process.env[INVITATION_VARIABLE] : (workerData as unknown);
if (typeof invitation !== 'string') {
  throw new Error(
    'Only processes and worker threads that the main process started have its ports.',
  );
}

/** The word that the main process may exchange (`exchangeWord`). Invited worker threads have none. */
export const sharedWord = isMainThread ? holdLifeline() : undefined;
if (isMainThread) {
  delete process.env[INVITATION_VARIABLE]; // not for the programs that this process starts
  for (const output of [process.stdout, process.stderr]) writeAtOnce(output);
  // A terminal sends these to all its processes, by Ctrl+C or when it is closed. The main process still needs this one to
  // save its work.
  for (const signal of ['SIGHUP', 'SIGINT', 'SIGTERM'] as const) process.on(signal, () => {});
}

/**
 * With `isolate`, a confined utility gives up what its confinement leaves open: the network and signals to other processes.
 * Its ports go on working, since the other processes dial it.
 */
export const { parentPort, createChannel, isolate } = joinMainProcess(
  JSON.parse(invitation) as Invitation,
);

// Otherwise what a process writes right before its exit gets lost.
function writeAtOnce(output: NodeJS.WriteStream): void {
  const { _handle: pipe } = output as { _handle?: { setBlocking?(blocking: boolean): void } };
  pipe?.setBlocking?.(true);
}
