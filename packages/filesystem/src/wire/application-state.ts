import { CodedError, codeOf, messageOf } from '@zorlen/core';
import { ChannelClosedError } from '@zorlen/rpc';
import type { ApplicationState } from '@zorlen/types';
import { withCheckedWriteApplicationState } from '../errors.ts';

/**
 * Keeps what a failed change says of whether it may have landed. Errors cross a port with their metadata but
 * none of their other fields, so it is put in both places.
 */
export function keepApplicationState(error: unknown): unknown {
  const { applicationState, metadata } = Object(error);
  const state: unknown = applicationState ?? Object(metadata).applicationState;
  return isApplicationState(state) ? withCheckedWriteApplicationState(error, state) : error;
}

/** Fails as the change does. Where the answer was lost, nobody knows whether the change was made. */
export async function tellingWhetherApplied<Result>(change: Promise<Result>): Promise<Result> {
  try {
    return await change;
  } catch (error) {
    const code = codeOf(error);
    if (code !== 'CHANNEL_CLOSED' && code !== 'BRIDGE_CLOSED') throw keepApplicationState(error);
    const neverLeft = error instanceof ChannelClosedError && error.requestSent === false;
    const state = neverLeft ? 'known-not-applied' : 'potentially-applied';
    // An error of its own, since all calls of a closed connection fail with the same one.
    const lost = new CodedError(code, messageOf(error), { cause: error });
    throw withCheckedWriteApplicationState(lost, state);
  }
}

function isApplicationState(state: unknown): state is ApplicationState {
  return state === 'known-not-applied' || state === 'potentially-applied';
}
