// The files of an attempt that has ended are saved or dropped, and the port forgets the attempt.

import { emptyRunEntry } from '../contract/ledger.ts';
import { liveRefusal, notLive, notPending, nothingToDo } from './answers.ts';
import { nameOfAttempt, sameAttempt, type RunContext } from './context.ts';
import { isSettled, settlementBody } from './endings.ts';
import type { EventOf, RunEffect } from './events.ts';
import { closeAtOnce, redeliverWaiting, takeLedger, wait } from './resting.ts';
import { act, always, command, furtherLedger, isAwaited, isFence, on, type Step } from './table.ts';

type Keyed = Pick<EventOf<'completeAnswered'>, 'key'>;
const isOwn = ({ settle }: RunContext, { key }: Keyed) => sameAttempt(settle?.key, key);

const complete = act(({ settle }) => ({
  effects: [{ type: 'completePlacement', key: settle!.key, cut: settle!.cut }],
}));

const noteDelay = ({ settle }: RunContext, { message }: { readonly message?: string }): Step => ({
  context: { settle: { ...settle!, delay: message } },
});

const finishing = {
  id: 'finishing',
  entry: complete,
  // Both halves are needed, and either can come first.
  always: always({ when: ({ settle }) => settle!.answered && !!settle!.row, to: 'appending' }),
  on: {
    ...on(
      'completeAnswered',
      {
        when: (context, event) => isOwn(context, event) && event.status === 'applied',
        step: ({ settle }) => ({ context: { settle: { ...settle!, answered: true } } }),
      },
      {
        when: (context, event) => isOwn(context, event) && event.code === 'CUT_FAILED',
        step: noteDelay,
        to: 'backingOff',
      },
      {
        when: (context, event) => isOwn(context, event) && event.code === 'TURN_UNKNOWN',
        step: ({ settle }) => ({
          context: {
            settle: {
              ...settle!,
              answered: true,
              row: {
                type: 'turn.failed',
                ...settle!.key,
                reason: 'The attempt ended with no lease to settle.',
                code: 'RUN_ABANDONED',
              },
            },
          },
        }),
      },
      {
        when: isOwn,
        step: ({ cause }) => ({ context: { cause: cause ?? 'fenced' } }),
        to: 'closing',
      },
    ),
  },
  // The settlement was told and lost. The port tells it anew to the next one who listens.
  after: {
    settlementBound: {
      target: '#closing',
      actions: act(({ cause }) => ({ context: { cause: cause ?? 'fenced' } })),
    },
  },
};

/** The files can't be saved yet. The chat is served meanwhile, but can't run anything. */
const backingOff = {
  id: 'backingOff',
  entry: redeliverWaiting,
  after: { cutRetry: '#finishing' },
  on: {
    ...command(['start', 'resume'], {
      step: (context, { commandId }) => ({
        effects: [liveRefusal(context, commandId, 'settling', context.settle?.delay)],
      }),
    }),
    ...command('cancel', {
      step: (context, event) => ({ effects: [nothingToDo(context, event, 'settling')] }),
    }),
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

/** Whether the log has the settlement already. Another writer, or an earlier machine, may have recorded it. */
function isRecorded({ ledger, settle }: RunContext): boolean {
  const { runId, attempt } = settle!.key;
  return isSettled(ledger.runs.get(runId) ?? emptyRunEntry, attempt);
}

const appending = {
  id: 'appending',
  entry: act((context): Step => {
    const { key, row } = context.settle!;
    if (!row || isRecorded(context)) return {};
    const pending = `settle:${nameOfAttempt(key)}`;
    const rows = [{ runId: key.runId, body: settlementBody(row) }];
    return { context: { pending }, effects: [{ type: 'appendRows', key: pending, rows }] };
  }),
  always: always({ when: isRecorded, to: 'retiring' }),
  on: {
    ...on('rowsCommitted', {
      when: isAwaited,
      step: (context, { ledger }) => ({
        context: { ledger: furtherLedger(context, ledger), pending: undefined },
      }),
      to: 'retiring',
    }),
    ...on(
      'appendRefused',
      {
        when: isFence,
        step: () => ({ context: { cause: 'fenced', pending: undefined } }),
        to: 'closing',
      },
      // The log tells another end of the attempt, which holds.
      {
        when: (context, event) => isAwaited(context, event) && event.code === 'SETTLEMENT_CONFLICT',
        step: () => ({ context: { pending: undefined } }),
        to: 'retiring',
      },
      // The person has deleted the chat. Its files must be free all the same, or nothing there is ever saved again.
      {
        when: (context, event) =>
          isAwaited(context, event) && (event.code === 'CHAT_PURGED' || context.cause === 'fault'),
        step: (context) => ({
          context: { cause: 'fault', pending: undefined },
          effects: [acknowledge(context)],
        }),
        to: 'closing',
      },
      {
        when: isAwaited,
        step: (context, event) => ({
          context: { ...noteDelay(context, event).context, pending: undefined },
        }),
        to: 'backingOff',
      },
    ),
  },
};

const acknowledge = (context: RunContext): RunEffect => ({
  type: 'acknowledgePlacement',
  key: context.settle!.key,
});

const forget = ({ settle, published }: RunContext): Partial<RunContext> => ({
  settle: undefined,
  published: new Map([...published].filter(([name]) => name !== nameOfAttempt(settle!.key))),
});

/** The log has the settlement, so the port needn't keep it. An answer that was lost changes nothing. */
const retiring = {
  id: 'retiring',
  entry: act((context) => ({ effects: [acknowledge(context)] })),
  on: on('acknowledged', {
    when: isOwn,
    step: (context) => ({ context: forget(context) }),
    to: 'idle',
  }),
  after: {
    settlementBound: { target: '#idle', actions: act((context) => ({ context: forget(context) })) },
  },
};

export const settling = {
  id: 'settling',
  initial: 'finishing',
  on: { ...wait, ...takeLedger, ...closeAtOnce },
  states: { finishing, backingOff, appending, retiring },
};
