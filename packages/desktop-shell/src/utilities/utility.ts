import { isMainThread, workerData } from 'node:worker_threads';
import { joinMainProcess } from '../ports/guest-ports.ts';
import { INVITATION_VARIABLE } from '../ports/invitation.ts';
import type { Invitation } from '../ports/invitation.ts';
import { endWithMainProcess } from './end-with-main-process.ts';

const invitation = isMainThread ? process.env[INVITATION_VARIABLE] : (workerData as unknown);
if (typeof invitation !== 'string') {
  throw new Error(
    'Only processes and worker threads that the main process started have its ports.',
  );
}
if (isMainThread) {
  delete process.env[INVITATION_VARIABLE]; // not for the programs that this process starts
  endWithMainProcess();
}

export const { parentPort, createChannel } = joinMainProcess(JSON.parse(invitation) as Invitation);
