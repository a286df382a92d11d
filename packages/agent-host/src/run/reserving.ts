// A start or resume was accepted: it is prepared, written and answered, placed, and its driver is started.

import type { RowBody, RowBodyOf } from '../contract/rows.ts';
import { durable, liveRefusal, notLive, notPending, refused } from './answers.ts';
import { sameAttempt, type RunContext, type RunEnding, type RunSlot } from './context.ts';
import type { EventOf, RunEffect } from './events.ts';
import { refuseUnwritten, takeLedger } from './resting.ts';
import {
  always,
  append,
  command,
  furtherLedger,
  isAwaited,
  isFence,
  on,
  type Step,
} from './table.ts';

/** The slot with changes. */
export function withSlot({ slot }: RunContext, changes: Partial<RunSlot>): Partial<RunContext> {
  // The whole slot is replaced. Two results spread into one context would lose the changes of the
  // first, so changes of one step belong in one call.
  return { slot: { ...slot!, ...changes } };
}

export function isSlotRun(
  { slot }: RunContext,
  { payload }: { readonly payload: { readonly runId: string } },
): boolean {
  return slot!.key.runId === payload.runId;
}

/**
 * The command gets no answer yet. It joins the end of the list, which keeps the order of arrival,
 * and is answered or passed on when the reservation ends.
 */
const hold = (context: RunContext, event: EventOf<'cancel' | 'steer' | 'interrupt'>): Step => ({
  context: { waiting: [...context.waiting, event] },
});

/**
 * These handlers apply in all the inner states, unless an inner state has one of its own whose
 * guard passes. Commands for another run are refused at once, since holding them would tie them to
 * an attempt they don't concern.
 */
const whileReserving = {
  ...command(
    'cancel',
    {
      when: (context, event) => !isSlotRun(context, event),
      step: (context, { commandId }) => ({ effects: [liveRefusal(context, commandId)] }),
    },
    { step: hold },
  ),
  ...command(
    'steer',
    {
      // Only a qiv run can be steered, so a steer for an external one is refused even when it
      // names the right run.
      when: (context, event) => !isSlotRun(context, event) || context.slot!.kind !== 'qiv',
      step: (context, event) => ({ effects: [notLive(context, event)] }),
    },
    { step: hold },
  ),
  ...command(
    'interrupt',
    {
      when: (context, event) => !isSlotRun(context, event),
      step: (context, event) => ({ effects: [notLive(context, event)] }),
    },
    { step: hold },
  ),
  ...command(['start', 'resume'], {
    // One slot means one run at a time, so a second start or resume is turned away and never
    // queued.
    step: (context, { commandId }) => ({ effects: [liveRefusal(context, commandId, 'starting')] }),
  }),
  ...command('resolve-interrupt', {
    // No driver has been started in these states, so the answer is the same whatever question is
    // named.
    step: (context, { commandId, payload }) => ({
      effects: [notPending(context, commandId, payload)],
    }),
  }),
  ...takeLedger,
  // The run that is being admitted must not be stranded: it is ended in place of being started.
  ...on('close', { step: () => ({ context: { cause: 'close' } }) }),
  ...on('relinquish', {
    // The admit step numbers the attempt with 1 or more and answers the command at once, so only
    // an attempt of 0 still needs an answer here. If its rows are pending, the answer leaves the
    // effect unknown. The cause is passed in by hand because the context doesn't have it yet.
    step: (context) => {
      const { slot, pending } = context;
      const refusal = liveRefusal({ ...context, cause: 'relinquish' }, slot!.commandId);
      return {
        context: { cause: 'relinquish' },
        effects: slot!.key.attempt === 0 ? [pending ? inDoubt(refusal) : refusal] : [],
      };
    },
    to: 'closing',
  }),
};

/** The refusal of a command whose rows are on their way, and may land after the answer. */
function inDoubt(refusal: RunEffect): RunEffect {
  if (refusal.type !== 'answer') return refusal;
  return { ...refusal, answer: { ...refusal.answer, effect: 'unknown' } };
}

/**
 * A report about an earlier command must not move the slot on, so the preparation has to name the
 * command that holds it.
 */
const isOwn = ({ slot }: RunContext, { commandId }: { readonly commandId: string }) =>
  slot!.commandId === commandId;

const validating = {
  id: 'validating',
  on: {
    ...command('cancel', {
      when: isSlotRun,
      // The cancel is held and not answered here; the preparation is merely told to stop. A cancel
      // for another run fails the guard and falls through to the refusal in whileReserving.
      step: (context, event) => ({
        ...hold(context, event),
        effects: [{ type: 'stopPreparing' }],
      }),
    }),
    ...on('admissionPrepared', {
      when: isOwn,
      step: (context, { prepared }) => {
        // The turn is known only after the preparation, so the key is completed here. The start
        // rows stay in the slot until dispatching, because they belong to the attempt and not to
        // the command.
        const { intent, kind, turnId, start, checkoutId, request } = prepared;
        const key = { ...context.slot!.key, turnId };
        return journal(context, intent, {
          kind,
          key,
          start,
          request,
          ...(checkoutId !== undefined && { checkoutId }),
        });
      },
      to: 'journaling',
    }),
    ...on('resumePrepared', {
      when: isOwn,
      step: (context, { prepared: { intent, kind, mode, turnId, request } }) => {
        // A resume brings a mode and no start rows; dispatching skips the writing of those for it.
        const key = { ...context.slot!.key, turnId };
        return journal(context, intent, { kind, mode, key, request });
      },
      to: 'journaling',
    }),
    ...on('admissionRefused', {
      when: isOwn,
      // The list is emptied, so everything in it has to be answered in this step. A refused start
      // with one cancel and two steers gives four answers.
      step: (context, event) => ({
        context: { slot: undefined, waiting: [] },
        effects: [
          refused(context, event.commandId, event),
          ...context.waiting.map((waiting) =>
            waiting.type === 'cancel'
              ? refused(context, waiting.commandId, {
                  code: 'NO_RUN_ADMITTED',
                  message: 'The run this cancel named was refused before it was admitted.',
                })
              : notLive(context, waiting),
          ),
        ],
      }),
      to: 'idle',
    }),
    // The run rests as before, so what waited is decided there.
    ...on('resumeRefused', {
      when: isOwn,
      step: (context, event) => ({
        context: { slot: undefined },
        effects: [refused(context, event.commandId, event)],
      }),
      to: 'idle',
    }),
  },
};

/** Makes the command durable. Settled calls are older than the command, and so aren't its own. */
function journal(context: RunContext, intent: readonly RowBody[], changes: Partial<RunSlot>): Step {
  const { commandId, key } = context.slot!;
  const rows = intent.map((body) => ({
    runId: key.runId,
    body,
    ...(body.type !== 'model.invocation-settled' && { commandId }),
  }));
  // This only asks for the rows to be written. The sender hears nothing until journaling sees them
  // committed, since an answer given sooner could promise a command that is then lost.
  const { context: appended, effects } = append(context, 'intent', rows);
  return { context: { ...appended, ...withSlot(context, changes) }, effects };
}

const journaling = {
  id: 'journaling',
  on: {
    ...on('rowsCommitted', { when: isAwaited, step: admit, to: 'placing' }),
    ...refuseUnwritten('slot'),
  },
};

/** The command is durable, and with it the attempt has its number. */
function admit(context: RunContext, event: EventOf<'rowsCommitted'>): Step {
  const { slot, placement } = context;
  const ledger = furtherLedger(context, event.ledger);
  const run = ledger.runs.get(slot!.key.runId);
  const { checkoutId, request, kind } = slot!;
  // A missing run and an attempt of 0 both become 1, while a resumed run that the ledger has at 2
  // keeps 2. The turn in the ledger takes precedence over the prepared one.
  const key = {
    ...slot!.key,
    attempt: run?.attempt || 1,
    turnId: run?.turnId ?? slot!.key.turnId,
  };
  const asked: RunEffect = {
    type: 'admitPlacement',
    key,
    ...(checkoutId !== undefined && { checkoutId }),
    ...(request !== undefined && { request }),
    ...(kind === 'external' && { isOutside: true }),
  };
  // From here on the command has its answer, so later trouble is recorded as the ending of the run
  // and no longer as a refusal. Placement is asked for only if there is a port.
  return {
    context: { ledger, pending: undefined, ...withSlot(context, { key }) },
    effects: [durable({ ...context, ledger }, slot!.commandId), ...(placement ? [asked] : [])],
  };
}

/**
 * Without a port, admit has asked for nothing and no report would come, so the state is left at
 * once.
 */
const placing = {
  id: 'placing',
  always: always({ when: ({ placement }) => !placement, to: 'dispatching' }),
  on: {
    ...on('placed', {
      when: ({ slot }, { key }) => sameAttempt(slot!.key, key),
      // Kept in the slot so that dispatching can write it into the running row.
      step: (context, { placement }) => ({ context: withSlot(context, { placement }) }),
      to: 'dispatching',
    }),
    ...on('placementRefused', {
      when: ({ slot }, { key }) => sameAttempt(slot!.key, key),
      // A cause that was set before, such as a close, is kept and not replaced by the fence.
      step: (context, event) => ({
        context: {
          ...withSlot(context, { ending: unplaced(context, event) }),
          // The port may hold the attempt all the same. Whoever opens the chat next asks it.
          ...(event.effect === 'unknown' && { cause: context.cause ?? 'fenced' }),
        },
      }),
      to: 'recording',
    }),
  },
};

/**
 * With an unknown effect the code becomes RUN_ABANDONED and no settlement is written, because the
 * attempt may exist after all. Otherwise the code of the refusal stands, and a turn.failed row
 * settles the attempt.
 */
function unplaced({ slot }: RunContext, event: EventOf<'placementRefused'>): RunEnding {
  const { effect, message, details, revisionId } = event;
  const code = effect === 'unknown' ? 'RUN_ABANDONED' : event.code;
  const { chatId, turnId, attempt } = slot!.key;
  const settlement: RowBodyOf<'turn.failed'> = {
    type: 'turn.failed',
    chatId,
    turnId,
    attempt,
    reason: message,
    code,
    ...(revisionId !== undefined && { revisionId }),
  };
  return {
    reason: 'refused',
    outcome: 'failed',
    failure: { code, message, ...(details && { details }) },
    ...(effect !== 'unknown' && { settlement }),
  };
}

/**
 * No run is compared, because whileReserving holds only those cancels that name the run of the
 * slot.
 */
const isCancelled = ({ waiting }: RunContext) => waiting.some(({ type }) => type === 'cancel');

/** A new run says what it begins with, unless it is over already. */
const dispatching = {
  id: 'dispatching',
  always: always(
    {
      // A resume, a cancelled start and a start with a cause to end go straight to launching. The
      // latter two then end without ever having been written as running.
      when: (context) =>
        context.slot!.verb === 'start' && !isCancelled(context) && context.cause === undefined,
      step: (context) => {
        const { start, placement, key } = context.slot!;
        const running: RowBody = {
          type: 'run.lifecycle',
          state: 'running',
          ...(placement && { placement }),
        };
        // The start rows and the running state go into one append, with the running state last.
        const rows = [...start, running].map((body) => ({ runId: key.runId, body }));
        return append(context, 'start', rows);
      },
      to: 'starting',
    },
    { to: 'launching' },
  ),
};

const starting = {
  id: 'starting',
  on: {
    ...on('rowsCommitted', {
      when: isAwaited,
      step: (context, { ledger }) => ({
        context: { ledger: furtherLedger(context, ledger), pending: undefined },
      }),
      to: 'launching',
    }),
    ...on(
      'appendRefused',
      {
        when: isFence,
        // This case has to be tested before the general one below. A host that lost the chat can't
        // write an ending either, so it skips recording and closes.
        step: () => ({ context: { pending: undefined, cause: 'fenced' } }),
        to: 'closing',
      },
      {
        when: isAwaited,
        // The run is known but its start couldn't be written. It ends as failed with the reason of
        // the refusal, and no driver is started.
        step: (context, { code, message }) => ({
          context: {
            pending: undefined,
            ...withSlot(context, {
              ending: { reason: 'ended', outcome: 'failed', failure: { code, message } },
            }),
          },
        }),
        to: 'recording',
      },
    ),
  },
};

const endWith = (context: RunContext, ending: RunEnding): Partial<RunContext> =>
  withSlot(context, { ending });

/**
 * Nothing is awaited here: the first condition that holds decides. A cancel comes before a close,
 * so a run with both ends as stopped by the person. What arrived during the earlier states takes
 * effect now.
 */
const launching = {
  id: 'launching',
  always: always(
    {
      when: isCancelled,
      step: (context) => {
        // The first cancel ends the run, and its id goes onto the ending rows. A second one stays
        // in the list.
        const cancel = context.waiting.find(({ type }) => type === 'cancel')!;
        const { commandId } = cancel;
        return {
          context: {
            waiting: context.waiting.filter((waiting) => waiting !== cancel),
            ...endWith(context, { reason: 'cancel', commandId, outcome: 'aborted' }),
          },
        };
      },
      to: 'recording',
    },
    {
      when: ({ cause }) => cause !== undefined,
      // With the reason close, lastState writes a failure with HOST_CLOSED, although the outcome
      // is aborted.
      step: (context) => ({ context: endWith(context, { reason: 'close', outcome: 'aborted' }) }),
      to: 'recording',
    },
    {
      // In this mode no agent has to work any more, so the run is recorded as completed without a
      // driver.
      when: ({ slot }) => slot!.mode === 'complete',
      step: (context) => ({ context: endWith(context, { reason: 'ended', outcome: 'completed' }) }),
      to: 'recording',
    },
    { when: ({ slot }) => slot!.kind === 'qiv', step: launch, to: 'runningQiv' },
    { step: launch, to: 'runningExternal' },
  ),
};

/** Starts the driver, and gives it what the person has said meanwhile. */
function launch(context: RunContext): Step {
  const { key, kind, mode } = context.slot!;
  // Cancels were dealt with before this step, so what remains beside the steers is redelivered to
  // the running state.
  const steers = context.waiting.filter((waiting) => waiting.type === 'steer');
  const others = context.waiting.filter(({ type }) => type !== 'steer');
  // The driver is started before it is steered. Steer A, interrupt B and steer C give the start,
  // then A and C, then B sent again. The list can be emptied because the slot keeps the ids of the
  // steers. The mode complete never gets this far; the fallback to turn satisfies the type.
  return {
    context: {
      waiting: [],
      ...withSlot(context, { started: true, steers: steers.map(({ commandId }) => commandId) }),
    },
    effects: [
      { type: 'startDriver', key, kind: kind!, mode: mode === 'complete' ? 'turn' : mode },
      ...steers.map(({ commandId, payload: { message } }): RunEffect => {
        return { type: 'steerDriver', key, commandId, message };
      }),
      ...(others.length > 0 ? [{ type: 'redeliver', commands: others } as const] : []),
    ],
  };
}

/**
 * While this tag is set, the registry refuses to evict the chat. The inner states run in the order
 * listed, except that starting is skipped when there is nothing to write.
 */
export const reserving = {
  id: 'reserving',
  tags: ['slotHeld'],
  initial: 'validating',
  on: whileReserving,
  states: { validating, journaling, placing, dispatching, starting, launching },
};
