/*
 * Builds the answers to commands as effects for the chat's machine; nothing is sent from here. The
 * status tells whether a command was applied, replayed or refused, and the effect tells what
 * became of it in the log. Refusals pass through one function that adds a code and a message, and
 * liveRefusal picks the code from the reason the machine ends or, without one, from the live run.
 */
import { chatRunState } from '../contract/legality.ts';
import type { CommandAnswer, RunCommand } from '../contract/commands.ts';
import type { RunContext } from './context.ts';
import type { RefusedEffect, Refusal, RunEffect } from './events.ts';

type Answering = Pick<RunContext, 'chatId' | 'ledger' | 'cause'>;

function answer(
  { ledger }: Pick<RunContext, 'ledger'>,
  commandId: string,
  outcome: Omit<CommandAnswer, 'commandId' | 'generation'>,
): RunEffect {
  // The generation is the highest epoch the ledger knows at this moment, so the context passed in
  // has to be the current one.
  return { type: 'answer', answer: { commandId, generation: ledger.maxEpoch, ...outcome } };
}

/** The answer once the command's rows are in the log. */
export function durable(context: Answering, commandId: string): RunEffect {
  return answer(context, commandId, { status: 'applied', effect: 'durable' });
}

/** The answer when the command's rows were in the log before. */
export function replayed(context: Answering, commandId: string): RunEffect {
  return answer(context, commandId, { status: 'replayed', effect: 'durable' });
}

export function isApplied({ ledger }: Answering, commandId: string): boolean {
  return ledger.applied.has(commandId);
}

/**
 * Unless the caller says otherwise, a refusal promises that the command left nothing behind.
 * Details are left out entirely when there are none.
 */
export function refused(
  context: Answering,
  commandId: string,
  { code, message, details, effect = 'not-applied' }: Refusal & { readonly effect?: RefusedEffect },
): RunEffect {
  const reason = { code, message, ...(details && { details }) };
  return answer(context, commandId, { status: 'refused', effect, ...reason });
}

/** The refusal when the chat has no room for the command, or the machine no time. */
export function liveRefusal(
  context: Answering,
  commandId: string,
  state: string = chatRunState(context.ledger),
  reason?: string,
): RunEffect {
  const { chatId, cause, ledger } = context;
  // These causes are tested before the general one below, since the sender should try again rather
  // than take the host for closed. After a fault, rows of the command may or may not be in the
  // log, hence "unknown".
  if (cause === 'relinquish' || cause === 'fenced' || cause === 'fault') {
    return refused(context, commandId, {
      code: 'LEADERSHIP_LOST',
      message: `This host no longer leads chat ${chatId}; send the command again.`,
      effect: cause === 'fault' ? 'unknown' : 'not-applied',
    });
  }
  // The causes that remain are close, evicted and openFailed.
  if (cause) {
    const message = 'The Qiv agent host is closed.';
    return refused(context, commandId, { code: 'HOST_CLOSED', message });
  }
  return refused(context, commandId, {
    code: 'CHAT_RUN_LIVE',
    message: `Chat ${chatId} has a ${state} run; send the command again after it ends.`,
    details: {
      state,
      ...(ledger.currentRunId !== undefined && { runId: ledger.currentRunId }),
      ...(reason !== undefined && { reason }),
    },
  });
}

export function notLive(context: Answering, { commandId, payload }: RunCommand): RunEffect {
  const message = `Run ${payload.runId} isn't running in this chat.`;
  return refused(context, commandId, { code: 'RUN_NOT_LIVE', message });
}

export function notPending(
  context: Answering,
  commandId: string,
  { interruptId, runId }: { readonly interruptId: string; readonly runId: string },
): RunEffect {
  const message = `Interrupt ${interruptId} is not pending on run ${runId}: it was already resolved, cancelled with the run, or never issued.`;
  return refused(context, commandId, { code: 'INTERRUPT_NOT_PENDING', message });
}

/**
 * The command is accepted, not refused, yet it wrote no rows: the status is "applied" while the
 * effect is "not-applied".
 */
export function nothingToDo(
  context: Answering,
  { commandId, payload: { runId } }: RunCommand,
  state: string,
): RunEffect {
  return answer(context, commandId, {
    status: 'applied',
    effect: 'not-applied',
    details: { state, runId },
  });
}
