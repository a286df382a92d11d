// A chat has one agent at a time, also when several devices have it.

import { CodedError } from '@zorlen/core';
import type { ChatLedger } from '../contract/ledger.ts';
import { hasEnded } from '../contract/legality.ts';
import type { ForeignRun } from '../log/segments.ts';

/** A device that sends nothing for so long is off, or has lost its run. */
const QUIET_MILLISECONDS = 15 * 60_000;

/** The run that another device works on now, as far as is known here. */
export function runElsewhere(
  runs: readonly ForeignRun[] | undefined,
  { runs: known }: Pick<ChatLedger, 'runs'>,
  now: number,
): ForeignRun | undefined {
  return runs?.find(({ runId, observedAt, takenOver }) => {
    const run = known.get(runId);
    // A run that waits for the person does nothing, and can be taken up on any device.
    return run && !hasEnded(run) && !takenOver && now - observedAt < QUIET_MILLISECONDS;
  });
}

export function activeElsewhere({ runId, deviceId, observedAt }: ForeignRun): CodedError {
  const until = new Date(observedAt + QUIET_MILLISECONDS);
  const time = until.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });
  const message = `Another device works on this chat. Wait until it is done, or stop it there. If it is off, the chat can go on here from ${time}.`;
  const error = new CodedError('RUN_ACTIVE_ON_ANOTHER_DEVICE', message);
  return Object.assign(error, { details: { runId, deviceId } });
}
