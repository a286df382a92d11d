// A driver runs the turn, is asked to stop, and its end is written.

import { outsidePayload } from '../contract/approvals.ts';
import { emptyRunEntry } from '../contract/ledger.ts';
import type { RowBody } from '../contract/rows.ts';
import { steerMessageId } from '../contract/turn-engine.ts';
import {
  durable,
  isApplied,
  liveRefusal,
  notLive,
  notPending,
  nothingToDo,
  refused,
} from './answers.ts';
import {
  nameOfAttempt,
  sameAttempt,
  type Question,
  type RunContext,
  type RunEnding,
} from './context.ts';
import { asks, endingRows } from './endings.ts';
import type { EventOf, RunEffect } from './events.ts';
import { isSlotRun, withSlot } from './reserving.ts';
import { resolves, wait } from './resting.ts';
import {
  act,
  append,
  command,
  furtherLedger,
  isAwaited,
  isFence,
  on,
  type Row,
  type Step,
} from './table.ts';

/**
 * Events of a driver name the attempt they belong to. One that comes late from another attempt
 * fits no case guarded by this, and so can't end what the slot holds now.
 */
const isOwnAttempt = ({ slot }: RunContext, { key }: Pick<EventOf<'agentEnded'>, 'key'>) =>
  sameAttempt(slot!.key, key);

/** The driver's end, added to what was decided before. */
const driverEnded = on('agentEnded', {
  when: isOwnAttempt,
  // The order of the spreads counts. After a cancel c1 the ending already holds reason cancel and
  // commandId c1; these stay, and the driver's outcome is added. When the driver ends by itself
  // there is no earlier ending, and the reason is ended.
  step: (context, { outcome, failure, stopReason }) => ({
    context: withSlot(context, {
      ending: {
        reason: 'ended',
        ...context.slot!.ending,
        outcome,
        ...(failure && { failure }),
        ...(stopReason !== undefined && { stopReason }),
      },
    }),
  }),
  to: 'recording',
});

function runOf({ ledger, slot }: RunContext) {
  return ledger.runs.get(slot!.key.runId) ?? emptyRunEntry;
}

function abandoned({ placement, slot }: RunContext): RunEffect[] {
  return placement ? [{ type: 'abandonPlacement', key: slot!.key }] : [];
}

/** Takes rows, and answers the steers whose words are among them. */
function takeDelivered(
  context: RunContext,
  event: EventOf<'rowsCommitted'>,
): Required<Pick<Step, 'context'>> & { readonly effects: RunEffect[] } {
  // The slot keeps steers by command id, while the event lists message ids, so steerMessageId
  // translates before they are compared. Steers that arrived leave the slot and are thus answered
  // once; the rest stay for a later event or for recorded. Pending isn't touched, so callers that
  // awaited these rows must clear it.
  const after = { ...context, ledger: furtherLedger(context, event.ledger) };
  const delivered = new Set(event.messageIds);
  const [arrived, left] = partition(context.slot!.steers, (id) =>
    delivered.has(steerMessageId(id)),
  );
  return {
    context: { ledger: after.ledger, ...withSlot(context, { steers: left }) },
    effects: arrived.map((id) => durable(after, id)),
  };
}

function partition<Item>(
  items: readonly Item[],
  test: (item: Item) => boolean,
): readonly [Item[], Item[]] {
  // The test runs twice for each item, so it must give the same answer both times. Both lists keep
  // the order of the items.
  return [items.filter(test), items.filter((item) => !test(item))];
}

/**
 * The base of the running states. Where a state spreads it and then names the same event again,
 * its cases replace these as a whole. An event redefined in that way needs its own fallback, as
 * rowsCommitted has in awaitingDecision.
 */
const whileRunning = {
  ...driverEnded,
  ...command('start', {
    step: (context, { commandId }) => ({ effects: [liveRefusal(context, commandId)] }),
  }),
  ...command(
    'cancel',
    {
      when: (context, event) => !isSlotRun(context, event),
      step: (context, { commandId }) => ({ effects: [liveRefusal(context, commandId)] }),
    },
    {
      // The command isn't answered here. Its id stays in the ending through stopping and
      // recording, and the answer follows when the run's end is durable.
      step: (context, { commandId }) => {
        const { key } = context.slot!;
        return {
          context: withSlot(context, { ending: { reason: 'cancel', commandId } }),
          effects: [
            // First, while the driver still waits for them.
            ...Array.from(runOf(context).pendingInterrupts.keys(), (interruptId): RunEffect => {
              const resolution = { interruptId, outcome: 'cancelled' } as const;
              return { type: 'decideApproval', key, resolution };
            }),
            { type: 'abortDriver', key, reason: 'cancel' },
          ],
        };
      },
      to: 'stopping',
    },
  ),
  ...command(
    'resume',
    {
      when: isSlotRun,
      step: (context, event) => ({ effects: [nothingToDo(context, event, 'running')] }),
    },
    {
      step: (context, { commandId, payload }) => ({
        effects: [
          refused(context, commandId, {
            code: 'RESUME_UNAVAILABLE',
            message: `Run ${payload.runId} is not this chat's current run.`,
          }),
        ],
      }),
    },
  ),
  ...command('resolve-interrupt', {
    step: (context, { commandId, payload }) => ({
      effects: [notPending(context, commandId, payload)],
    }),
  }),
  ...on('rowsCommitted', { step: takeDelivered }),
  ...on('close', {
    // A cause set earlier is kept. The ending has no commandId, so no command is answered for it,
    // but the run still goes by way of stopping, so that its end can be recorded.
    step: (context) => ({
      context: {
        cause: context.cause ?? 'close',
        ...withSlot(context, { ending: { reason: 'close' } }),
      },
      effects: [{ type: 'abortDriver', key: context.slot!.key, reason: 'close' }],
    }),
    to: 'stopping',
  }),
  ...on('relinquish', {
    // Unlike close, this doesn't wait for the driver and writes no end: it asks for the abort,
    // gives up the placement if there is one, and goes to closing. A cause set before is
    // overwritten.
    step: (context) => ({
      context: { cause: 'relinquish' },
      effects: [
        { type: 'abortDriver', key: context.slot!.key, reason: 'relinquish' },
        ...abandoned(context),
      ],
    }),
    to: 'closing',
  }),
};

export const runningQiv = {
  id: 'runningQiv',
  tags: ['slotHeld'],
  on: {
    ...whileRunning,
    ...command(
      'steer',
      {
        when: (context, event) => !isSlotRun(context, event),
        step: (context, event) => ({ effects: [notLive(context, event)] }),
      },
      {
        // The message goes to the driver at once, but the person is answered later: by
        // takeDelivered when the words show up in the log, or by recorded when the run ends first.
        // Several steers can be open together, in the order they were sent.
        step: (context, { commandId, payload: { message } }) => {
          const { key, steers } = context.slot!;
          return {
            context: withSlot(context, { steers: [...steers, commandId] }),
            effects: [{ type: 'steerDriver', key, commandId, message }],
          };
        },
      },
    ),
    ...command(
      'interrupt',
      {
        when: (context, event) => !isSlotRun(context, event),
        step: (context, event) => ({ effects: [notLive(context, event)] }),
      },
      {
        // The ids are taken off the payload, as the slot's key has them already. What remains
        // travels with the ending until recording passes the slot to endingRows.
        step: (context, { commandId, payload }) => {
          const { chatId: _, runId: _run, ...interrupt } = payload;
          const ending: RunEnding = { reason: 'interrupt', commandId, interrupt };
          const { key } = context.slot!;
          return {
            context: withSlot(context, { ending }),
            effects: [{ type: 'abortDriver', key, reason: 'interrupt' }],
          };
        },
        to: 'stopping',
      },
    ),
  },
};

const whileExternal = {
  ...whileRunning,
  ...command(['steer', 'interrupt'], {
    step: (context, { commandId }) => ({
      effects: [
        refused(context, commandId, {
          code: 'EXTERNAL_AGENT_UNSUPPORTED',
          message: 'An external agent cannot be steered or interrupted mid-turn.',
        }),
      ],
    }),
  }),
  ...on(
    'approvalRequested',
    {
      // One append is awaited at a time. While one is under way, the question goes to the end of
      // the queue, and settleDecision asks it after the awaited rows are durable. Otherwise the
      // next case asks at once.
      when: (context, event) => isOwnAttempt(context, event) && context.pending !== undefined,
      step: (context, question) => ({
        context: withSlot(context, { questions: [...context.slot!.questions, question] }),
      }),
    },
    { when: isOwnAttempt, step: ask, to: 'awaitingDecision' },
  ),
  ...on(
    'appendRefused',
    {
      when: isFence,
      // Goes straight to closing, past stopping and recording. If the person's answer was on its
      // way to the log, its command is refused here, while the slot still tells which one it was.
      step: (context, event) => {
        const { key, decision } = context.slot!;
        return {
          context: { cause: 'fenced', pending: undefined },
          effects: [
            ...(decision ? [refused(context, decision.commandId, event)] : []),
            { type: 'abortDriver', key, reason: 'relinquish' },
            ...abandoned(context),
          ],
        };
      },
      to: 'closing',
    },
    { when: isAwaited, step: takeRefusal },
  ),
};

/** Puts the question of an outside agent before the person. */
function ask(context: RunContext, { interruptId, request }: Question): Step {
  const { runId } = context.slot!.key;
  const run = runOf(context);
  // A request that is still open is not written a second time.
  if (run.pendingInterrupts.has(interruptId)) return {};
  const { prompt, payload, agentId } = request;
  // The first open question also sets the run to paused. A further one finds it paused already and
  // adds just its own row.
  const bodies: RowBody[] = [
    asks(interruptId, prompt, {
      kind: 'approval',
      prompt,
      ...(agentId !== undefined && { agentId }),
      ...(payload !== undefined && { context: outsidePayload(payload) }),
    }),
    ...(run.lifecycle === 'paused' ? [] : [{ type: 'run.lifecycle', state: 'paused' } as const]),
  ];
  const { context: changes, effects } = append(
    context,
    'request',
    bodies.map((body) => ({ runId, body })),
  );
  return { context: { ...changes, ...withSlot(context, { asking: interruptId }) }, effects };
}

/** The log took neither the question nor the answer. The agent must not wait for ever for the former. */
function takeRefusal(context: RunContext, event: EventOf<'appendRefused'>): Step {
  // For an answer, the command is refused and the agent hears nothing: the request is still open
  // in the ledger, and in awaitingDecision it can be answered again. For a question, the agent is
  // told cancelled. Both fields are cleared together with pending, as they describe the append
  // that failed.
  const { key, decision, asking } = context.slot!;
  const effects: RunEffect[] = [];
  if (decision) effects.push(refused(context, decision.commandId, event));
  if (asking !== undefined) {
    const resolution = { interruptId: asking, outcome: 'cancelled' } as const;
    effects.push({ type: 'decideApproval', key, resolution });
  }
  return {
    context: {
      pending: undefined,
      ...withSlot(context, { decision: undefined, asking: undefined }),
    },
    effects,
  };
}

/** The awaited rows are durable: the person's answer goes to the agent, and its next question is written. */
function settleDecision(context: RunContext, event: EventOf<'rowsCommitted'>): Step {
  // Runs after the rows of a question as well as after those of an answer. In the first case there
  // is no decision, and the markers are simply cleared before the next question is taken from the
  // queue.
  const taken = takeDelivered(context, event);
  const { decision, questions } = context.slot!;
  const effects = [...taken.effects];
  if (decision) {
    const after = { ...context, ...taken.context };
    effects.push(durable(after, decision.commandId), {
      type: 'decideApproval',
      key: context.slot!.key,
      resolution: decision.resolution,
    });
  }
  const [next, ...rest] = questions;
  // Built on the slot from takeDelivered, or the steers just answered would come back. Pending and
  // the old decision are cleared before ask, whose own changes are then laid on top.
  const settled: RunContext = {
    ...context,
    ...taken.context,
    pending: undefined,
    slot: { ...taken.context.slot!, decision: undefined, asking: undefined, questions: rest },
  };
  const asked = next ? ask(settled, next) : {};
  return {
    context: { ...settled, ...asked.context },
    effects: [...effects, ...(asked.effects ?? [])],
  };
}

export const runningExternal = {
  id: 'runningExternal',
  tags: ['slotHeld'],
  on: whileExternal,
};

/**
 * With two requests open, answering one leaves the lifecycle paused, so the machine stays in
 * awaitingDecision. It stays there too when a question is queued: the ledger may say running by
 * then, but settleDecision asks the next one in the same step, and ask sets the run to paused
 * anew.
 */
const isRunningAgain: Row<EventOf<'rowsCommitted'>>['when'] = (context, event) =>
  isAwaited(context, event) &&
  context.slot!.decision !== undefined &&
  context.slot!.questions.length === 0 &&
  furtherLedger(context, event.ledger).runs.get(context.slot!.key.runId)?.lifecycle === 'running';

export const awaitingDecision = {
  id: 'awaitingDecision',
  tags: ['slotHeld'],
  on: {
    ...whileExternal,
    ...on(
      'rowsCommitted',
      { when: isRunningAgain, step: settleDecision, to: 'runningExternal' },
      { when: isAwaited, step: settleDecision },
      { step: takeDelivered },
    ),
    ...command(
      'resolve-interrupt',
      {
        // The slot has room for a single decision. While a question or an earlier answer is still
        // on its way to the log, another answer is refused and not queued.
        when: ({ pending }) => pending !== undefined,
        step: (context, { commandId }) => ({
          effects: [liveRefusal(context, commandId, 'paused')],
        }),
      },
      {
        when: (context, event) =>
          !isSlotRun(context, event) ||
          !runOf(context).pendingInterrupts.has(event.payload.interruptId),
        step: (context, { commandId, payload }) => ({
          effects: [notPending(context, commandId, payload)],
        }),
      },
      { step: decide },
    ),
  },
};

/** Writes the person's answer. The agent hears of it once that is durable. */
function decide(context: RunContext, { commandId, payload }: EventOf<'resolve-interrupt'>): Step {
  const { runId, interruptId, outcome, optionId, payload: response } = payload;
  const run = runOf(context);
  // Other than in resolveAtRest, the outcome makes no difference to the lifecycle: a driver is
  // live and hears the decision itself, so the run goes back to running once the last request is
  // answered. With two open, the first answer writes just its own row.
  const bodies: RowBody[] = [
    resolves(run, payload),
    ...(run.pendingInterrupts.size === 1
      ? [{ type: 'run.lifecycle', state: 'running' } as const]
      : []),
  ];
  const resolution = {
    interruptId,
    outcome,
    ...(optionId !== undefined && { optionId }),
    ...(response !== undefined && { payload: response }),
  };
  const rows = bodies.map((body) => ({ runId, body, commandId }));
  const { context: changes, effects } = append(context, 'resolve', rows);
  const decision = { commandId, resolution };
  return { context: { ...changes, ...withSlot(context, { decision }) }, effects };
}

/** An outside agent may take its time to end, but not for ever. */
const isFirstBound = ({ slot }: RunContext) => slot!.kind === 'external' && !slot!.ending!.overdue;

/**
 * Needs an ending, which cancel, interrupt and close set on their way into stopping. The mark
 * makes isFirstBound false the second time round, so stopping doesn't go on killing the driver and
 * waiting.
 */
const markOverdue = (context: RunContext) =>
  withSlot(context, { ending: { ...context.slot!.ending!, overdue: true } });

export const stopping = {
  id: 'stopping',
  tags: ['slotHeld'],
  on: {
    ...wait,
    ...driverEnded,
    ...command('cancel', {
      step: (context, event) => ({ context: { waiting: [...context.waiting, event] } }),
    }),
    ...on('rowsCommitted', {
      // An answer may still be on its way to the log when the stop begins. The person is told as
      // soon as it is in the ledger, whether or not these were the awaited rows, but it isn't
      // passed to the agent, which is being stopped. The slot is changed on top of after, so that
      // answered steers stay out.
      step: (context, event) => {
        const taken = takeDelivered(context, event);
        const { decision } = context.slot!;
        const after = { ...context, ...taken.context };
        const isDecided = decision !== undefined && isApplied(after, decision.commandId);
        return {
          context: {
            ...taken.context,
            ...(isAwaited(context, event) && { pending: undefined }),
            ...(isDecided && withSlot(after, { decision: undefined })),
          },
          effects: [...taken.effects, ...(isDecided ? [durable(after, decision.commandId)] : [])],
        };
      },
    }),
    ...on(
      'appendRefused',
      {
        when: isFence,
        step: (context) => ({
          context: { cause: 'fenced', pending: undefined },
          effects: abandoned(context),
        }),
        to: 'closing',
      },
      { when: isAwaited, step: takeRefusal },
    ),
    ...on('close', { step: ({ cause }) => ({ context: { cause: cause ?? 'close' } }) }),
    ...on('relinquish', {
      step: (context) => ({ context: { cause: 'relinquish' }, effects: abandoned(context) }),
      to: 'closing',
    }),
  },
  after: {
    driverStopBound: [
      {
        // An external driver gets two periods. After the first it is marked overdue and killed,
        // and the state is entered anew, as otherwise the timer wouldn't start again. After the
        // second, or after the first for another kind, the cases below apply.
        guard: ({ context }: { readonly context: RunContext }) => isFirstBound(context),
        actions: act((context) => ({
          context: markOverdue(context),
          effects: [{ type: 'killDriver', key: context.slot!.key }],
        })),
        target: '#stopping',
        reenter: true,
      },
      {
        guard: ({ context }: { readonly context: RunContext }) => context.placement,
        actions: act((context) => ({ context: markOverdue(context), effects: abandoned(context) })),
        target: '#fencing',
      },
      { actions: act((context) => ({ context: markOverdue(context) })), target: '#recording' },
    ],
  },
};

/** The driver can't be stopped, so the port takes its files away from it. */
export const fencing = {
  id: 'fencing',
  tags: ['slotHeld'],
  on: {
    ...wait,
    ...driverEnded,
    ...on('rowsCommitted', { step: takeDelivered }),
    // The end is recorded also when the port's answer was lost: it is asked again when the files are settled.
    ...on('abandoned', { when: isOwnAttempt, to: 'recording' }),
    ...on('close', { step: ({ cause }) => ({ context: { cause: cause ?? 'close' } }) }),
    ...on('relinquish', { step: () => ({ context: { cause: 'relinquish' } }), to: 'closing' }),
  },
  after: { driverStopBound: '#recording' },
};

export const recording = {
  id: 'recording',
  tags: ['slotHeld'],
  entry: act((context) => {
    // The end is written on entry, from what the slot has gathered. A close or relinquish doesn't
    // cut this short: it notes a cause if there is none yet, and choice acts on it when idle is
    // reached.
    const { key } = context.slot!;
    return append(context, 'end', endingRows(context, context.slot!), { ends: key });
  }),
  on: {
    ...wait,
    ...on(
      'rowsCommitted',
      { when: isAwaited, step: recorded, to: 'idle' },
      { step: takeDelivered },
    ),
    ...on(
      'appendRefused',
      {
        when: isFence,
        step: (context, event) => ({
          context: { cause: 'fenced', pending: undefined },
          effects: [...refuseEnding(context, event), ...abandoned(context)],
        }),
        to: 'closing',
      },
      // The person has deleted the chat, but its files are still to be saved.
      {
        // Must come before the general case below, which would also fit and would go straight to
        // closing. Without a placement, a purged chat does take that general case.
        when: (context, event) =>
          isAwaited(context, event) && context.placement && event.code === 'CHAT_PURGED',
        // The slot is dropped, so what is still to be settled is gathered first. The row is looked
        // up under the attempt's name and is undefined if none is there. refuseEnding gets the old
        // context, which still has the slot.
        step: (context, event) => {
          const { key } = context.slot!;
          const row = context.published.get(nameOfAttempt(key));
          const settle = { key, cut: true, answered: false, row };
          return {
            context: { cause: 'fault', pending: undefined, slot: undefined, settle },
            effects: refuseEnding(context, event),
          };
        },
        to: 'finishing',
      },
      // The run stays open in the log, and is ended by whoever opens the chat next.
      {
        when: isAwaited,
        step: (context, event) => ({
          context: { cause: 'fault', pending: undefined },
          effects: refuseEnding(context, event),
        }),
        to: 'closing',
      },
    ),
    ...on(['close', 'relinquish'], {
      step: ({ cause }, { type }) => ({ context: { cause: cause ?? type } }),
    }),
  },
};

/**
 * An ending by the driver itself or by a close has no command, so there is nobody to answer and
 * the list is empty.
 */
function refuseEnding(context: RunContext, event: EventOf<'appendRefused'>): RunEffect[] {
  const commandId = context.slot!.ending?.commandId;
  return commandId === undefined ? [] : [refused(context, commandId, event)];
}

/** The end is durable: whatever the run still owes an answer gets it now. */
function recorded(context: RunContext, event: EventOf<'rowsCommitted'>): Step {
  const after = { ...context, ledger: furtherLedger(context, event.ledger) };
  const { ending, steers, decision, key } = context.slot!;
  const effects: RunEffect[] = [];
  if (ending?.commandId !== undefined) effects.push(durable(after, ending.commandId));
  // With steers s1 and s2 left and only s1 in the ledger, s1 is answered as durable and s2 as not
  // delivered.
  for (const commandId of steers) {
    effects.push(
      isApplied(after, commandId)
        ? durable(after, commandId)
        : refused(after, commandId, {
            code: 'STEER_NOT_DELIVERED',
            message: 'The run ended before this message reached it; send it as a new turn.',
          }),
    );
  }
  if (decision) {
    const { commandId, resolution } = decision;
    // An answer that didn't get into the ledger before the run ended has no request left to
    // settle, so the person is told that it is not pending.
    const isDecided = isApplied(after, commandId);
    const subject = { runId: key.runId, interruptId: resolution.interruptId };
    effects.push(isDecided ? durable(after, commandId) : notPending(after, commandId, subject));
  }
  // The slot goes once its ending, steers and decision have been answered, since it is what
  // remembers their command ids.
  return { context: { ledger: after.ledger, pending: undefined, slot: undefined }, effects };
}
