// The chat is opened and rests: no run is live.

import { currentRunOf, emptyRunEntry, type ChatLedger } from '../contract/ledger.ts';
import { canResume, chatRunState, hasEnded } from '../contract/legality.ts';
import type { RowBody } from '../contract/rows.ts';
import { durable, liveRefusal, notLive, notPending, nothingToDo, refused } from './answers.ts';
import type { RunContext, RunSlot } from './context.ts';
import { cancelInterrupts, cancelledByPerson, orphanRows, unsettled } from './endings.ts';
import type { EventOf, Refusal, RunEffect } from './events.ts';
import {
  act,
  always,
  append,
  command,
  furtherLedger,
  isAwaited,
  isFence,
  on,
  takeAwaited,
  takeRows,
  type Step,
} from './table.ts';

/** Commands that come too early wait, and are sent again in the next state that can decide on them. */
export const wait = on(['start', 'resume', 'cancel', 'steer', 'interrupt', 'resolve-interrupt'], {
  // The list is copied and the new command put last, so commands are handed back in the order they
  // came.
  step: (context, event) => ({ context: { waiting: [...context.waiting, event] } }),
});

/**
 * Runs on entering paused or free. The list is emptied in the same step that hands its commands
 * out, so one that has to wait once more goes into a fresh list and isn't sent twice.
 */
export const redeliverWaiting = act(({ waiting }): Step => {
  if (waiting.length === 0) return {};
  return { context: { waiting: [] }, effects: [{ type: 'redeliver', commands: waiting }] };
});

/** Rows of others only bring the ledger up to date. */
export const takeLedger = on('rowsCommitted', { step: takeRows });

/** Ends the machine at once, where nothing is under way that would have to end first. */
export const closeAtOnce = {
  ...on('close', { step: () => ({ context: { cause: 'close' } }), to: 'closing' }),
  ...on('relinquish', { step: () => ({ context: { cause: 'relinquish' } }), to: 'closing' }),
};

/** Rows that must be written before the chat can be served. When they can't be, the next command tries again. */
const beforeServing = {
  ...wait,
  ...closeAtOnce,
  ...on('rowsCommitted', { when: isAwaited, step: takeAwaited, to: 'idle' }, { step: takeRows }),
  ...on(
    'appendRefused',
    { when: isFence, step: () => ({ context: { cause: 'fenced' } }), to: 'closing' },
    {
      when: isAwaited,
      step: failToOpen,
      to: 'closing',
    },
  ),
};

export const opening = {
  id: 'opening',
  entry: act(() => ({ effects: [{ type: 'openLog' }] })),
  on: {
    ...wait,
    ...closeAtOnce,
    ...on(
      'logOpened',
      {
        when: (_, { repair }) => repair.length > 0,
        step: (context, event) => {
          const { context: changes, effects } = append(context, 'reconcile', event.repair);
          return { context: { ...opened(event), ...changes }, effects };
        },
        to: 'reconciling',
      },
      { step: (_, event) => ({ context: opened(event) }), to: 'idle' },
    ),
    ...on('logOpenFailed', { step: failToOpen, to: 'closing' }),
  },
};

function failToOpen(_: RunContext, { code, message, details }: Refusal): Step {
  const failure = { code, message, ...(details && { details }) };
  return { context: { cause: 'openFailed', failure } };
}

function opened({ ledger, held = [] }: EventOf<'logOpened'>): Partial<RunContext> {
  return { ledger, held };
}

export const reconciling = { id: 'reconciling', on: beforeServing };

/**
 * The cases are tried from the top and the first that fits wins. A cause comes first because
 * writing and recording merely note a close and still go to idle; it is here that the machine then
 * turns to closing. The last case has no condition, so there is a way out whatever the ledger
 * says.
 */
const choice = {
  id: 'choice',
  always: always(
    { when: ({ cause }) => cause !== undefined, to: 'closing' },
    { when: ({ ledger }) => isOrphaned(ledger), to: 'orphaned' },
    {
      when: (context) => unsettled(context) !== undefined,
      step: (context) => ({ context: { settle: unsettled(context) } }),
      to: 'finishing',
    },
    { when: ({ ledger }) => currentRunOf(ledger)?.lifecycle === 'paused', to: 'paused' },
    { to: 'free' },
  ),
};

/** Whether the current run needs a driver, and there is none. */
function isOrphaned(ledger: ChatLedger): boolean {
  // With no current run, or one without a lifecycle, nothing is orphaned. As choice tests this
  // before the paused case, a paused run gets through to the paused state only if hasEnded is true
  // for it.
  const run = currentRunOf(ledger);
  return run?.lifecycle !== undefined && !hasEnded(run);
}

const orphaned = {
  id: 'orphaned',
  entry: act((context) => {
    // Once these rows are durable the machine returns to idle and choice looks again. They have to
    // bring the run to an end in the ledger, or it would count as orphaned once more and land here
    // again.
    const { context: changes, effects } = append(context, 'reconcile', orphanRows(context.ledger));
    return { context: { ...changes, takeover: true }, effects };
  }),
  on: beforeServing,
};

/** The log didn't take the rows of a command, which is told so. The field holds the command. */
export const refuseUnwritten = (field: 'write' | 'slot') => {
  // Reads the command id from the context as it was, before the field is cleared. The field must
  // be filled by then: write is set on the way into writing, slot when a start or resume is
  // accepted.
  const refuse = (context: RunContext, event: EventOf<'appendRefused'>): Step => ({
    context: { pending: undefined, [field]: undefined },
    effects: [refused(context, context[field]!.commandId, event)],
  });
  // A fence is tested first, without asking whether the rows were awaited: it ends the machine,
  // while an ordinary refusal leads back to idle. The command gets its refusal in both cases.
  return on(
    'appendRefused',
    {
      when: isFence,
      step: (context, event) => {
        const { context: changes, effects = [] } = refuse(context, event);
        return { context: { ...changes, cause: 'fenced' }, effects };
      },
      to: 'closing',
    },
    { when: isAwaited, step: refuse, to: 'idle' },
  );
};

/**
 * One command is written at a time. Its id sits in the write field, and further commands wait
 * until the machine is at rest again. A close during the write only notes its cause, and choice
 * acts on it once the rows are committed or refused.
 */
export const writing = {
  id: 'writing',
  on: {
    ...wait,
    ...on(['close', 'relinquish'], {
      // The rows are on their way, and their command is owed its answer.
      step: (_, { type }) => ({ context: { cause: type } }),
    }),
    ...on(
      'rowsCommitted',
      {
        when: isAwaited,
        step: (context, { ledger }) => {
          const after = { ...context, ledger: furtherLedger(context, ledger) };
          return {
            context: { ledger: after.ledger, pending: undefined, write: undefined },
            effects: [durable(after, context.write!.commandId)],
          };
        },
        to: 'idle',
      },
      { step: takeRows },
    ),
    ...refuseUnwritten('write'),
  },
};

/** Nobody needs the chat for now, so it is closed after a while. */
const atRest = {
  tags: ['quiescent'],
  entry: redeliverWaiting,
  after: {
    idleEviction: { target: '#closing', actions: act(() => ({ context: { cause: 'evicted' } })) },
  },
};

const paused = {
  id: 'paused',
  ...atRest,
  on: {
    ...takeLedger,
    ...closeAtOnce,
    ...command('start', {
      // The person still owes the run an answer, which another run would leave open for ever.
      step: (context, { commandId }) => ({ effects: [liveRefusal(context, commandId, 'paused')] }),
    }),
    ...command(
      'resume',
      { when: isOtherRun, step: (context, event) => refuseResume(context, event, otherRun(event)) },
      {
        // The case above has dealt with other run ids, so a current run exists here. With two open
        // requests, answering one leaves a size of 1 and resume is still refused.
        when: ({ ledger }) => currentRunOf(ledger)!.pendingInterrupts.size > 0,
        step: (context, event) =>
          refuseResume(context, event, {
            code: 'INTERRUPT_PENDING',
            message: 'Resolve the pending request before resuming this run.',
            details: { interruptIds: [...currentRunOf(context.ledger)!.pendingInterrupts.keys()] },
          }),
      },
      { step: prepareResume, to: 'validating' },
    ),
    ...command(
      'cancel',
      { when: isOtherRun, step: (context, event) => ({ effects: [notLive(context, event)] }) },
      {
        // There is no driver to stop, so the rows do the whole work: those for the open requests
        // first, then the cancellation itself. The person is answered from writing, not from here.
        step: (context, { commandId }) => {
          const run = currentRunOf(context.ledger)!;
          return write(context, commandId, 'cancel', [
            ...cancelInterrupts(run),
            cancelledByPerson(run),
          ]);
        },
        to: 'writing',
      },
    ),
    ...command(['steer', 'interrupt'], {
      step: (context, event) => ({ effects: [notLive(context, event)] }),
    }),
    ...command(
      'resolve-interrupt',
      {
        when: ({ ledger }, { payload }) => !isPending(ledger, payload),
        step: (context, { commandId, payload }) => ({
          effects: [notPending(context, commandId, payload)],
        }),
      },
      { step: resolveAtRest, to: 'writing' },
    ),
  },
};

const free = {
  id: 'free',
  ...atRest,
  on: {
    ...takeLedger,
    ...closeAtOnce,
    ...command(
      'start',
      {
        when: (context) => executionRefusal(context) !== undefined,
        step: (context, { commandId }) => ({
          effects: [refused(context, commandId, executionRefusal(context)!)],
        }),
      },
      {
        // Looks at the lifecycle and not at whether the id is in the map: an entry without a
        // lifecycle doesn't block the id, and one with a lifecycle does, however that run ended.
        when: ({ ledger }, { payload }) => ledger.runs.get(payload.runId)?.lifecycle !== undefined,
        step: (context, { commandId, payload: { runId } }) => ({
          effects: [
            refused(context, commandId, {
              code: 'RUN_ID_TAKEN',
              message: `Run ${runId} has already been admitted; mint a new run id.`,
              details: { runId },
            }),
          ],
        }),
      },
      {
        // Nothing is written to the log yet; the slot just remembers the command. For a message m1
        // and a run r1 the key holds turnId m1, runId r1 and attempt 0.
        step: ({ chatId }, { commandId, payload }) => ({
          context: {
            slot: {
              ...emptySlot,
              commandId,
              verb: 'start',
              key: { chatId, turnId: payload.message.id, runId: payload.runId, attempt: 0 },
              checkoutId: payload.checkoutId,
            },
          },
          effects: [{ type: 'prepareAdmission', commandId, payload }],
        }),
        to: 'validating',
      },
    ),
    ...command(
      'resume',
      {
        // The order matters: canResume is reached only when the payload names the current run,
        // which is what the non-null mark relies on.
        when: (context, event) =>
          isOtherRun(context, event) ||
          executionRefusal(context) !== undefined ||
          !canResume(currentRunOf(context.ledger)!),
        step: (context, event) => refuseResume(context, event, resumeRefusal(context, event)),
      },
      { step: prepareResume, to: 'validating' },
    ),
    ...command(
      'cancel',
      {
        // The named run may be older than the current one. An unknown id is refused, while a run
        // that was admitted has nothing left to stop, and the case below answers with its
        // lifecycle.
        when: ({ ledger }, { payload }) => ledger.runs.get(payload.runId)?.lifecycle === undefined,
        step: (context, { commandId, payload }) => ({
          effects: [
            refused(context, commandId, {
              code: 'NO_RUN_ADMITTED',
              message: `Run ${payload.runId} was never admitted in chat ${context.chatId}.`,
            }),
          ],
        }),
      },
      {
        step: (context, event) => ({
          effects: [
            nothingToDo(context, event, context.ledger.runs.get(event.payload.runId)!.lifecycle!),
          ],
        }),
      },
    ),
    ...command(['steer', 'interrupt'], {
      step: (context, event) => ({ effects: [notLive(context, event)] }),
    }),
    ...command('resolve-interrupt', {
      step: (context, { commandId, payload }) => ({
        effects: [notPending(context, commandId, payload)],
      }),
    }),
  },
};

export const idle = {
  id: 'idle',
  initial: 'choice',
  states: { choice, orphaned, paused, free },
};

/**
 * The type leaves out commandId, verb and key, so whoever makes a slot must supply them. The
 * arrays are shared by the slots made from this object, so they have to be replaced by new ones
 * and not changed in place.
 */
const emptySlot: Omit<RunSlot, 'commandId' | 'verb' | 'key'> = {
  checkoutId: undefined,
  kind: undefined,
  mode: 'turn',
  start: [],
  request: undefined,
  placement: undefined,
  steers: [],
  started: false,
  ending: undefined,
  questions: [],
  asking: undefined,
  decision: undefined,
};

function prepareResume(
  { chatId, ledger }: RunContext,
  { commandId, payload }: EventOf<'resume'>,
): Step {
  const { runId } = payload;
  // Callers have checked that the run is the current one, so its entry is taken for granted. A run
  // r1 without a turnId gets r1 as its turn id, and one without a placement leaves checkoutId
  // undefined.
  const { turnId = runId, placement } = ledger.runs.get(runId)!;
  return {
    context: {
      slot: {
        ...emptySlot,
        commandId,
        verb: 'resume',
        key: { chatId, turnId, runId, attempt: 0 },
        checkoutId: placement?.checkoutId,
      },
    },
    effects: [{ type: 'prepareResume', commandId, runId, payload }],
  };
}

function isOtherRun(
  { ledger }: RunContext,
  { payload }: { readonly payload: { readonly runId: string } },
): boolean {
  // In a chat without a current run this compares with undefined, so whatever id a command names
  // counts as another run.
  return payload.runId !== ledger.currentRunId;
}

function otherRun({ payload }: EventOf<'resume'>): Refusal {
  const message = `Run ${payload.runId} is not this chat's current run.`;
  return { code: 'RESUME_UNAVAILABLE', message };
}

function refuseResume(
  context: RunContext,
  { commandId }: EventOf<'resume'>,
  refusal: Refusal,
): Step {
  return { effects: [refused(context, commandId, refusal)] };
}

function resumeRefusal(context: RunContext, event: EventOf<'resume'>): Refusal {
  const { ledger } = context;
  const { runId } = event.payload;
  const run = currentRunOf(ledger);
  // Code and message are chosen separately. When the history isn't intact, a resume of an older
  // run gets the code HISTORY_INVALID together with the message that the run is not the current
  // one.
  return {
    code: executionRefusal(context)?.code ?? 'RESUME_UNAVAILABLE',
    message: isOtherRun(context, event)
      ? otherRun(event).message
      : `Run ${runId} cannot be continued; try the turn again.`,
    details: {
      state: run?.lifecycle ?? chatRunState(ledger),
      ...(ledger.currentRunId !== undefined && { currentRunId: ledger.currentRunId }),
    },
  };
}

/** Why this version can't run the chat, though it can show it. */
function executionRefusal({ ledger, chatId }: RunContext): Refusal | undefined {
  if (ledger.newerHistory) {
    const message = `A newer version of Qiv wrote part of chat ${chatId}. Update Qiv to continue it.`;
    return { code: 'RUN_UNREADABLE', message };
  }
  if (ledger.historyIntact) return undefined;
  const message = `Chat ${chatId}'s history cannot be replayed; start a new chat.`;
  return { code: 'HISTORY_INVALID', message };
}

function isPending(ledger: ChatLedger, payload: EventOf<'resolve-interrupt'>['payload']): boolean {
  return !!ledger.runs.get(payload.runId)?.pendingInterrupts.has(payload.interruptId);
}

/** An approval leaves the run paused, to be resumed. Without one there is nothing left to wait for. */
function resolveAtRest(context: RunContext, event: EventOf<'resolve-interrupt'>): Step {
  const { commandId, payload } = event;
  const run = context.ledger.runs.get(payload.runId) ?? emptyRunEntry;
  // Counted before the new row is written, so 1 means that this is the last open request. With two
  // open, an answer other than approved writes one row and the run stays paused; a second such
  // answer adds the cancelled row. If the second is an approval instead, the run can still be
  // resumed.
  const isLast = run.pendingInterrupts.size === 1;
  const ends = payload.outcome !== 'approved' && isLast;
  return write(context, commandId, 'resolve', [
    resolves(run, payload),
    ...(ends ? [{ type: 'run.lifecycle', state: 'cancelled' } satisfies RowBody] : []),
  ]);
}

/**
 * Shared with decide, which answers while a driver is live, so both ways produce the same kind of
 * row. The person's payload is stored as response, and optionId and response are left out when
 * they weren't given.
 */
export function resolves(
  { pendingInterrupts }: Pick<typeof emptyRunEntry, 'pendingInterrupts'>,
  { interruptId, outcome, optionId, payload }: EventOf<'resolve-interrupt'>['payload'],
): RowBody {
  return {
    type: 'interrupt.recorded',
    interruptId,
    phase: 'resolved',
    reason: pendingInterrupts.get(interruptId)?.prompt ?? '',
    payload: {
      outcome,
      ...(optionId !== undefined && { optionId }),
      ...(payload !== undefined && { response: payload }),
    },
  };
}

/** Writes the rows of a command about the current run. Its answer follows once they are durable. */
function write(
  context: RunContext,
  commandId: string,
  verb: 'cancel' | 'resolve',
  bodies: readonly RowBody[],
): { readonly context: Partial<RunContext>; readonly effects: readonly RunEffect[] } {
  // The rows go under the ledger's current run id, so callers must have one. Each row carries the
  // command's id, and the write field holds it for the answer given in writing.
  const runId = context.ledger.currentRunId!;
  const rows = bodies.map((body) => ({ runId, body, commandId }));
  const { context: changes, effects } = append(context, verb, rows);
  return { context: { ...changes, write: { commandId } }, effects };
}
