/*
 * Runs one parameter set as an xstate machine: it loads a snapshot, takes requests one at a time,
 * plans each, asks for a confirmation where the plan needs one, and commits. The decisions are
 * functions that return a `Step`; `act` turns them into actions, and three injected actors do the
 * reading, writing and watching. After a piece of work the machine comes back to `route`, where
 * `nextStep` picks the way on from the context alone. A file change heard during work is only
 * noted in `refresh`, and counts when `route` is next reached.
 */
import { memberAt } from '@zorlen/core';
import type { CheckedResult, ParameterManifest, ParameterResolution } from '@zorlen/types';
import {
  enqueueActions,
  setup,
  spawnChild,
  stopChild,
  type CallbackActorLogic,
  type DoneActorEvent,
  type ErrorActorEvent,
  type EventObject,
  type PromiseActorLogic,
} from 'xstate';
import type { PreparedChange } from '../changes/commit.ts';
import type { ParameterRequest } from '../changes/request.ts';
import type { ParameterSnapshot, ParameterTarget } from '../changes/snapshot.ts';
import type { ParameterSetContext, ParameterSetReport, Step, WatchTrouble } from './context.ts';
import { loaded, loadFailed } from './loading.ts';
import {
  commitFailed,
  commitFinished,
  isKnownNotApplied,
  plan,
  recoveredOutcome,
  recoveryFailed,
  settle,
} from './outcomes.ts';
import { cancel, cancelActive, cancelWaiting, dequeue, submit, unknownRequest } from './queue.ts';
import { nextStep, type NextStep } from './routing.ts';

/** What those who edit may send. */
export type ParameterCommand =
  | { readonly type: 'submit'; readonly request: ParameterRequest }
  | { readonly type: 'cancel'; readonly requestId: string }
  /** Agrees to the plan with this fingerprint; any other fingerprint declines the plan. */
  | { readonly type: 'confirm'; readonly requestId: string; readonly planFingerprint: string };

export type ParameterSetEvent = ParameterCommand | { readonly type: 'close' } | ObservedEvent;

/**
 * `watch.ready` is handled in `disconnected` only, where it leads back to `route`. `watch.changed`
 * and `watch.error` are noted in every open state, but only `ready` goes to `route` for them at
 * once.
 */
export type ObservedEvent =
  | { readonly type: 'watch.ready' }
  | { readonly type: 'watch.changed'; readonly refresh: 'manifest' | 'record' }
  | ({ readonly type: 'watch.error' } & WatchTrouble);

/**
 * These fields are spread into the first context as they are. `watched` is only a start: `loaded`
 * replaces it once the manifest names a source file that the list lacks.
 */
export interface ParameterSetInput {
  readonly target: ParameterTarget;
  readonly resolution: ParameterResolution | undefined;
  readonly watched: readonly string[];
}

export interface LoadInput extends Pick<ParameterSetContext, 'target' | 'resolution'> {
  /** The contract that still holds, when only the record has to be read. */
  readonly manifest: ParameterManifest | undefined;
}

/** The work that the machine has others do, since it only decides. */
export interface ParameterSetWork {
  readonly load: PromiseActorLogic<ParameterSnapshot, LoadInput>;
  /**
   * A conflict has to come back as a result, since `commitFinished` counts it as an attempt. A
   * rejection settles the request directly only if its `applicationState` is `known-not-applied`;
   * any other one has the record read again to find out.
   */
  readonly commit: PromiseActorLogic<CheckedResult, PreparedChange>;
  /** Takes the paths to watch, and sends an `ObservedEvent` for whatever happens. */
  readonly observe: CallbackActorLogic<EventObject, readonly string[]>;
}

/** The wait before a lost watch is opened again. */
const RECONNECT_MILLISECONDS = 1000;

/** Puts a decision to work: the context changes, and then whoever listens is told. */
function act<Event extends EventObject>(
  decide: (context: ParameterSetContext, event: Event) => Step,
) {
  // The context and the reports are typed here while the events stay `any`, so that each decision
  // can name the one event it is for. Nothing checks that pairing: an action has to be used on the
  // transition whose event it expects.
  return enqueueActions<
    ParameterSetContext,
    any,
    undefined,
    any,
    any,
    any,
    never,
    any,
    ParameterSetReport
  >(({ context, event, enqueue }) => {
    const { context: changes, reports = [] } = decide(context, event);
    // Assigning merges field by field. A field that is left out keeps its value, while one given
    // as `undefined` is cleared, which is how `settle` lets go of `active` and `change`.
    if (changes) enqueue.assign(changes);
    for (const report of reports) enqueue.emit(report);
  });
}

type EventOf<Type> = Extract<ParameterSetEvent, { readonly type: Type }>;

const actions = {
  submit: act((context, { request }: EventOf<'submit'>) => submit(context, request)),
  cancel: act((context, { requestId }: EventOf<'cancel'>) => cancel(context, requestId)),
  refuse: act((_, { requestId }: EventOf<'confirm'>) => unknownRequest(requestId)),
  confirm: act(({ change }, { planFingerprint }: EventOf<'confirm'>) => ({
    context: { change: { ...change!, confirmed: planFingerprint } },
  })),
  close: act((context) => {
    // Only the waiting requests are cancelled here. The active one is left to `route`, which runs
    // `cancelActive` on the way to `closed`, or to the write under way, which first runs to its
    // end.
    const { context: changes, reports = [] } = cancelWaiting(context);
    return { context: { ...changes, closing: true }, reports };
  }),
  noteChange: act((context, { refresh }: EventOf<'watch.changed'>) => ({
    context: { refresh: context.refresh === 'manifest' ? 'manifest' : refresh },
  })),
  noteTrouble: act((_, { code, message }: EventOf<'watch.error'>) => ({
    context: { diagnostic: { code, message } },
  })),
  /** Whatever happened while nobody watched has to be read anew. */
  noteWatch: act(() => ({ context: { diagnostic: undefined, refresh: 'manifest' } })),
  beginLoad: act(() => ({ context: { refresh: undefined } })),
  takeLoad: act((context, event: DoneActorEvent<ParameterSnapshot>) =>
    loaded(context, event.output),
  ),
  failLoad: act((context, { error }: ErrorActorEvent) => loadFailed(context, error)),
  failWatch: act((context, trouble: EventOf<'watch.error'>) => loadFailed(context, trouble)),
  dequeue: act(dequeue),
  plan: act(plan),
  finishCommit: act((context, event: DoneActorEvent<CheckedResult>) =>
    commitFinished(context, event.output),
  ),
  failCommit: act((context, { error }: ErrorActorEvent) => commitFailed(context, error)),
  recover: act((context, event: DoneActorEvent<ParameterSnapshot>) =>
    recoveredOutcome(context, event.output),
  ),
  failRecovery: act((context, { error }: ErrorActorEvent) => recoveryFailed(context, error)),
  settle: act(settle),
  cancelActive: act(cancelActive),
  cancelWaiting: act(cancelWaiting),
};

/**
 * Builds the guard object for one branch of `route`. Branches without a target, such as `settled`
 * and `rearm`, stay in `route` and have it tried again, so their actions must change what
 * `nextStep` answers, or the machine would never get out.
 */
const isNext = (params: NextStep) => ({ type: 'isNext', params }) as const;

/**
 * With `record` the current manifest is handed over and only the record is read; with `all` it is
 * left out, so the contract is made anew. Before a first load there is no manifest to reuse, and
 * both give the same input.
 */
const load = (what: 'all' | 'record') =>
  ({
    src: 'load',
    input: ({ context }: { context: ParameterSetContext }): LoadInput => ({
      target: context.target,
      resolution: context.resolution,
      manifest: what === 'record' ? context.current?.manifest : undefined,
    }),
  }) as const;

/**
 * `beginLoad` clears `refresh` on entry, so a value found there at the end came from a change
 * during this load; clearing it afterwards would lose that change. A lasting failure goes to
 * `ready` and not to `route`, because `loadFailed` sets `refresh` again and the load would
 * otherwise repeat without a pause.
 */
const loadingState = (what: 'all' | 'record') =>
  ({
    entry: 'beginLoad',
    invoke: {
      ...load(what),
      onDone: { target: 'route', actions: 'takeLoad' },
      onError: [
        // Another load follows, which may succeed.
        { guard: 'isOutdated', target: 'route' },
        { target: 'ready', actions: 'failLoad' },
      ],
    },
  }) as const;

/**
 * A `close` handled by `open` leaves the inner state and stops what it invoked, which does no harm
 * to a load. `applying` and `recovering` therefore handle `close` themselves without a target: the
 * write and the reading after it finish, and `route` sees `closing` afterwards.
 */
export function createParameterSetMachine(actors: ParameterSetWork) {
  return setup({
    types: {} as {
      context: ParameterSetContext;
      events: ParameterSetEvent;
      emitted: ParameterSetReport;
      input: ParameterSetInput;
    },
    actors: { ...actors },
    actions: {
      ...actions,
      observe: spawnChild('observe', {
        id: 'observation',
        // Read at the moment of spawning, so a watch opened again covers the list as it has grown
        // since. The old child has the same id, which is why `endObservation` comes before
        // `observe` wherever both run.
        input: ({ context }) => context.watched,
      }),
      endObservation: stopChild('observation'),
    },
    guards: {
      isNext: ({ context }, step: NextStep) => nextStep(context) === step,
      /** Files changed meanwhile, or may have. */
      isOutdated: ({ context }) => !!context.refresh || !!context.diagnostic,
      // Tells whether a `confirm` or `cancel` means the request that waits for its confirmation.
      // With another id the next branch applies: a `confirm` is refused, and a `cancel` is looked
      // up like any other.
      isActive: ({ context, event }) =>
        context.active?.request.requestId === memberAt(event, 'requestId'),
    },
    delays: { reconnect: RECONNECT_MILLISECONDS },
  }).createMachine({
    id: 'parameter-set',
    // Being a function, this gives each actor a `lineage` map of its own. `refresh` can start out
    // empty although nothing is read yet, since the initial state is `loading`.
    context: ({ input }) => ({
      ...input,
      current: undefined,
      pending: [],
      active: undefined,
      attempts: 0,
      change: undefined,
      outcome: undefined,
      refresh: undefined,
      diagnostic: undefined,
      closing: false,
      lineage: new Map(),
    }),
    initial: 'open',
    states: {
      open: {
        entry: 'observe',
        initial: 'loading',
        on: {
          submit: { actions: 'submit' },
          cancel: { actions: 'cancel' },
          confirm: { actions: 'refuse' },
          close: { target: '.route', actions: 'close' },
          'watch.changed': { actions: 'noteChange' },
          'watch.error': { actions: 'noteTrouble' },
        },
        states: {
          route: {
            always: [
              { guard: isNext('settled'), actions: 'settle' },
              { guard: isNext('uncertain'), target: 'uncertain' },
              { guard: isNext('closed'), target: '#closed', actions: 'cancelActive' },
              { guard: isNext('rearm'), actions: ['endObservation', 'observe', 'noteWatch'] },
              { guard: isNext('disconnected'), target: 'disconnected' },
              { guard: isNext('loading'), target: 'loading' },
              { guard: isNext('refreshing'), target: 'refreshing' },
              { guard: isNext('planning'), target: 'planning' },
              { guard: isNext('dequeue'), target: 'planning', actions: 'dequeue' },
              { target: 'ready' },
            ],
          },
          ready: {
            on: {
              submit: { target: 'route', actions: 'submit' },
              'watch.changed': { target: 'route', actions: 'noteChange' },
              'watch.error': { target: 'route', actions: 'noteTrouble' },
            },
          },
          loading: loadingState('all'),
          refreshing: loadingState('record'),
          planning: {
            entry: 'plan',
            always: [
              { guard: isNext('settled'), target: 'route' },
              { guard: ({ context }) => !!context.change?.confirmation, target: 'confirmation' },
              { target: 'applying' },
            ],
          },
          confirmation: {
            on: {
              confirm: [
                { guard: 'isActive', target: 'applying', actions: 'confirm' },
                { actions: 'refuse' },
              ],
              // Nothing of the request is under way yet, and whoever should confirm it may be gone.
              cancel: [
                { guard: 'isActive', target: 'route', actions: 'cancelActive' },
                { actions: 'cancel' },
              ],
            },
          },
          applying: {
            on: { close: { actions: 'close' } },
            invoke: {
              src: 'commit',
              // A change is there on both ways in: `planning` goes to `route` when the plan
              // settled the request, and `confirmation` is reached only with a change. The
              // `confirm` action has already added the fingerprint, so a wrong one is turned down
              // by the commit with `CONFIRMATION_REQUIRED`, not by the machine.
              input: ({ context }) => context.change!,
              onDone: { target: 'route', actions: 'finishCommit' },
              onError: [
                {
                  // The order matters: only an error that rules the write out may settle at once.
                  // One marked `potentially-applied`, or not marked at all, falls through to
                  // `recovering`, where the bytes on disk decide.
                  guard: ({ event }) => isKnownNotApplied(event.error),
                  target: 'route',
                  actions: 'failCommit',
                },
                { target: 'recovering' },
              ],
            },
          },
          recovering: {
            on: { close: { actions: 'close' } },
            invoke: {
              ...load('record'),
              onDone: { target: 'route', actions: 'recover' },
              onError: { target: 'route', actions: 'failRecovery' },
            },
          },
          disconnected: {
            initial: 'waiting',
            on: { 'watch.ready': { target: 'route', actions: 'noteWatch' } },
            states: {
              waiting: { after: { reconnect: 'reconnecting' } },
              reconnecting: {
                entry: ['endObservation', 'observe'],
                on: {
                  'watch.error': [
                    // The watch is still to come, and then everything is read anew.
                    { guard: ({ event }) => event.code === 'WATCH_RESET' },
                    // The trouble may last, so those who wait are told of it.
                    { target: 'waiting', actions: ['noteTrouble', 'failWatch'] },
                  ],
                },
              },
            },
          },
          uncertain: { entry: 'cancelWaiting' },
        },
      },
      closed: { id: 'closed', type: 'final' },
    },
  });
}
