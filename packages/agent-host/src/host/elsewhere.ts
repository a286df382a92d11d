// A chat has one agent at a time, also when several devices have it.

import { CodedError } from '@zorlen/core';
import type { ChatLedger } from '../contract/ledger.ts';
import { hasEnded } from '../contract/legality.ts';
import { EventLogError } from '../log/event-log-error.ts';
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

/** Whether nobody can tell here what another device does now. */
export function isUnknownElsewhere(unreadAt: number | undefined, now: number): unreadAt is number {
  return unreadAt !== undefined && now - unreadAt < QUIET_MILLISECONDS;
}

export function unknownElsewhere(unreadAt: number): EventLogError {
  const message = `What another device has written in this chat can’t be read here, and an agent may be at work there. The chat can go on here once it can be read, or from ${quietFrom(unreadAt)}.`;
  return new EventLogError('SEGMENTS_UNREADABLE', message);
}

export function activeElsewhere({ runId, deviceId, observedAt }: ForeignRun): CodedError {
  const message = `Another device works on this chat. Wait until it is done, or stop it there. If it is off, the chat can go on here from ${quietFrom(observedAt)}.`;
  const error = new CodedError('RUN_ACTIVE_ON_ANOTHER_DEVICE', message);
  return Object.assign(error, { details: { runId, deviceId } });
}

/** The time of day from which a device that says nothing more counts as off. */
function quietFrom(lastHeardAt: number): string {
  const until = new Date(lastHeardAt + QUIET_MILLISECONDS);
  return until.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });
}
