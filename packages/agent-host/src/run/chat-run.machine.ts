import { setup } from 'xstate';
import { emptyChatLedger } from '../contract/ledger.ts';
import { liveRefusal } from './answers.ts';
import { nameOfAttempt, type RunContext, type RunInput } from './context.ts';
import type { RunEffects, RunEvent } from './events.ts';
import { reserving } from './reserving.ts';
import { idle, opening, reconciling, redeliverWaiting, takeLedger, writing } from './resting.ts';
import {
  awaitingDecision,
  fencing,
  recording,
  runningExternal,
  runningQiv,
  stopping,
} from './running.ts';
import { settling } from './settling.ts';
import { act, command, on } from './table.ts';

export const defaultDelays = {
  /** After this time, a chat at rest lets go of what it holds. */
  idleEviction: 300_000,
  /** How long a driver may take that was asked to stop. */
  driverStopBound: 30_000,
  /** The pause before the files of an attempt are saved again. */
  cutRetry: 1000,
  /** How long the port may take for its part in settling an attempt, once it has answered. */
  settlementBound: 60_000,
}; // milliseconds

export type RunDelays = typeof defaultDelays;

const effectNames: Record<keyof RunEffects, true> = {
  openLog: true,
  appendRows: true,
  prepareAdmission: true,
  prepareResume: true,
  stopPreparing: true,
  startDriver: true,
  steerDriver: true,
  abortDriver: true,
  killDriver: true,
  decideApproval: true,
  admitPlacement: true,
  completePlacement: true,
  abandonPlacement: true,
  acknowledgePlacement: true,
  answer: true,
  redeliver: true,
  windDown: true,
};

/** The machine names its effects only. Whoever starts it gives them. */
type NamedEffects = {
  readonly [Type in keyof RunEffects]: (_: unknown, params: RunEffects[Type]) => void;
};
const named = Object.fromEntries(
  Object.keys(effectNames).map((name) => [name, () => undefined]),
) as unknown as NamedEffects;

/** What is left for commands that reach a chat on its way out. */
const closing = {
  id: 'closing',
  entry: [redeliverWaiting, act(() => ({ effects: [{ type: 'windDown' }] }))],
  on: {
    ...takeLedger,
    ...command(['start', 'resume', 'cancel', 'steer', 'interrupt', 'resolve-interrupt'], {
      step: (context, { commandId }) => ({ effects: [liveRefusal(context, commandId)] }),
    }),
    ...on('woundDown', { to: 'ended' }),
  },
  after: { driverStopBound: '#ended' },
};

/**
 * Decides on all commands about the runs of one chat, from the opening of its log until it is left: one run at a
 * time, each command answered once, and only when its rows are durable.
 */
export const chatRunMachine = setup({
  types: {} as {
    context: RunContext;
    events: RunEvent;
    input: RunInput;
    tags: 'slotHeld' | 'quiescent';
  },
  actions: named,
  delays: defaultDelays,
}).createMachine({
  id: 'chat-run',
  context: ({ input }) => ({
    ...input,
    ledger: emptyChatLedger,
    held: [],
    seq: 0,
    pending: undefined,
    write: undefined,
    slot: undefined,
    waiting: [],
    settle: undefined,
    published: new Map(),
    cause: undefined,
    failure: undefined,
    takeover: false,
  }),
  initial: 'opening',
  on: {
    // The port tells each settlement once, also while nobody waits for it.
    settlementPublished: {
      actions: act<Extract<RunEvent, { readonly type: 'settlementPublished' }>>(
        ({ published, settle }, { key, row }) => ({
          context: {
            published: new Map(published).set(nameOfAttempt(key), row),
            ...(settle &&
              nameOfAttempt(settle.key) === nameOfAttempt(key) && {
                settle: { ...settle, row: settle.row ?? row },
              }),
          },
        }),
      ),
    },
  },
  states: {
    opening,
    reconciling,
    idle,
    writing,
    reserving,
    runningQiv,
    runningExternal,
    awaitingDecision,
    stopping,
    fencing,
    recording,
    settling,
    closing,
    ended: { id: 'ended', type: 'final' },
  } as never,
});
