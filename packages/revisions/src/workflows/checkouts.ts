// The checkouts of a project and the agent runs that work in them. One change at a time: leases first, then those that
// end, then folders that are added or removed.

import type { Decision, RunStep, StepDone, StepEvent, StepFailed } from '@zorlen/core';
import type { TurnKey } from '@zorlen/types';
import type { RegistryEffects } from './effects.ts';
import type { CheckoutRecord, RegistryFact, Tell } from './facts.ts';

export type CheckoutOperation =
  | {
      readonly kind: 'add';
      readonly requestId?: string | undefined;
      readonly branch: string;
      readonly from?: string | undefined;
    }
  | { readonly kind: 'remove'; readonly requestId?: string | undefined; readonly id: string };

export type RegistryEvent =
  | { readonly type: 'operation'; readonly operation: CheckoutOperation }
  | { readonly type: 'leaseWritten'; readonly key: TurnKey; readonly checkoutId: string }
  | { readonly type: 'turnEnded'; readonly key: TurnKey }
  /** Heads may have moved. */
  | { readonly type: 'open' }
  | StepEvent<RegistryEffects>;

export type RegistryEffect = Tell<RegistryFact> | RunStep<RegistryEffects>;

export interface RegistryState {
  readonly checkouts: readonly CheckoutRecord[];
  /**
   * The step whose end is awaited. While it is set, events are only recorded and nothing else
   * starts.
   */
  readonly running: keyof RegistryEffects | undefined;
  readonly isReadDue: boolean;
  /**
   * The first is the one being carried out. It stays here until its step is done or has failed,
   * because the answer takes its request id from it.
   */
  readonly operations: readonly CheckoutOperation[];
  readonly leases: readonly { readonly key: TurnKey; readonly checkoutId: string }[];
  /** By run, the attempt whose end asked for it. */
  readonly retirements: ReadonlyMap<string, TurnKey>;
}

export type RegistryDecision = Decision<RegistryState, RegistryEffect>;

/**
 * The returned decision already holds the `readRegistry` step, and `running` is set to it, so
 * nothing goes on until the end of that step is reported.
 */
export function openRegistry(): RegistryDecision {
  return proceed({
    checkouts: [],
    running: undefined,
    isReadDue: true,
    operations: [],
    leases: [],
    retirements: new Map(),
  });
}

/**
 * Events first go into the state, then `proceed` picks the work. The end of a step clears
 * `running`, so the next one starts in the same decision.
 */
export function decideRegistry(state: RegistryState, event: RegistryEvent): RegistryDecision {
  const { state: next, effects } = react(state, event);
  if (next.running) return { state: next, effects };
  const proceeded = proceed(next);
  return { state: proceeded.state, effects: [...effects, ...proceeded.effects] };
}

const stay = (state: RegistryState, ...effects: readonly RegistryEffect[]): RegistryDecision => ({
  state,
  effects,
});
const tell = (fact: RegistryFact): RegistryEffect => ({ type: 'tell', fact });
const announce = ({ checkouts }: RegistryState) => tell({ type: 'registryChanged', checkouts });

function react(state: RegistryState, event: RegistryEvent): RegistryDecision {
  switch (event.type) {
    case 'operation':
      return stay({ ...state, operations: [...state.operations, event.operation] });
    case 'leaseWritten': {
      const { key, checkoutId } = event;
      return stay({ ...state, leases: [...state.leases, { key, checkoutId }] });
    }
    case 'turnEnded': {
      const retirements = new Map(state.retirements).set(event.key.runId, event.key);
      return stay({ ...state, retirements });
    }
    case 'open':
      return stay({ ...state, isReadDue: true });
    case 'failed':
      return fail({ ...state, running: undefined }, event);
    case 'done':
      return finish({ ...state, running: undefined }, event);
  }
}

/** Does what needs no waiting, and starts the next thing that does. */
function proceed(state: RegistryState): RegistryDecision {
  if (state.isReadDue) {
    // The mark goes when the read starts, not when it ends, so an `open` that comes during the
    // read brings another one. A failed read is not repeated until the next `open`.
    const reading = { ...state, isReadDue: false, running: 'readRegistry' } as const;
    return stay(reading, { type: 'run', step: 'readRegistry', input: undefined });
  }
  // Leases must land before ends are looked at. Otherwise the end of a run whose lease still waits
  // would be dropped as not held, and the lease would then land with nothing left to free it.
  if (state.leases.length > 0) return then(landLeases(state));
  const [runId] = state.retirements.keys();
  if (runId !== undefined) {
    const key = state.retirements.get(runId)!;
    const isHeld = state.checkouts.some(({ leaseRunIds }) => leaseRunIds.includes(runId));
    // No checkout holds the run, so there is nothing to retire. Each such call takes one entry off
    // the map, which ends the recursion.
    if (!isHeld) return proceed(withoutRetirement(state, runId));
    return stay(
      { ...state, running: 'retireLease' },
      { type: 'run', step: 'retireLease', input: { key } },
    );
  }
  const [operation] = state.operations;
  if (!operation) return stay(state);
  return operation.kind === 'add' ? beginAdding(state, operation) : beginRemoving(state, operation);
}

/**
 * For work that ends at once, without a step. The caller must have taken that work out of the
 * state, or `proceed` would find it again without end.
 */
function then({ state, effects }: RegistryDecision): RegistryDecision {
  const next = proceed(state);
  return { state: next.state, effects: [...effects, ...next.effects] };
}

/** A turn may have ended before its lease was noted. Then neither of them has happened. */
function landLeases(state: RegistryState): RegistryDecision {
  const retirements = new Map(state.retirements);
  // After an end of attempt 1, a lease of attempt 1 is dropped, as 1 < 1 is false, while one of
  // attempt 2 lands. Either way the end is used up.
  const landing = state.leases.filter(({ key }) => {
    const ended = retirements.get(key.runId);
    retirements.delete(key.runId); // that of an earlier attempt says nothing of this one
    return !ended || ended.attempt < key.attempt;
  });
  const checkouts = state.checkouts.map((checkout) => {
    const here = landing.filter(({ checkoutId }) => checkoutId === checkout.id);
    const runIds = here.map(({ key }) => key.runId);
    const chatIds = here.map(({ key }) => key.chatId);
    const leaseRunIds = [...new Set([...checkout.leaseRunIds, ...runIds])];
    const leaseChatIds = [...new Set([...checkout.leaseChatIds, ...chatIds])];
    // As long as run ids are listed without duplicates, an equal length means no new run. The same
    // object is then kept, which the comparison by identity below relies on.
    return leaseRunIds.length === checkout.leaseRunIds.length
      ? checkout
      : { ...checkout, leaseRunIds, leaseChatIds };
  });
  const isNews = checkouts.some((checkout, index) => checkout !== state.checkouts[index]);
  const landed = {
    ...state,
    leases: [],
    retirements,
    checkouts: isNews ? checkouts : state.checkouts,
  };
  return isNews ? stay(landed, announce(landed)) : stay(landed);
}

function withoutRetirement(state: RegistryState, runId: string): RegistryState {
  const retirements = new Map(state.retirements);
  retirements.delete(runId);
  return { ...state, retirements };
}

type Add = Extract<CheckoutOperation, { readonly kind: 'add' }>;
type Remove = Extract<CheckoutOperation, { readonly kind: 'remove' }>;

function beginAdding(state: RegistryState, { branch, from, requestId }: Add): RegistryDecision {
  // The project folder may have left the branch by now, which the step finds out.
  const checkout = state.checkouts.find((one) => one.kind === 'linked' && one.branch === branch);
  if (checkout) {
    // Whoever asks for a branch's folder is served by the one that it has.
    const fact = { type: 'checkoutAdded', requestId: requestId ?? '', checkout } as const;
    return then(stay(withoutOperation(state), tell(fact)));
  }
  // An empty `from` counts as none.
  const input = { branch, from: from || undefined };
  return stay({ ...state, running: 'addCheckout' }, { type: 'run', step: 'addCheckout', input });
}

function beginRemoving(state: RegistryState, { id, requestId }: Remove): RegistryDecision {
  const checkout = state.checkouts.find((one) => one.id === id);
  if (!checkout) {
    // Somebody else had it removed just before.
    const fact = { type: 'checkoutRemoved', requestId: requestId ?? '', checkoutId: id } as const;
    return then(stay(withoutOperation(state), tell(fact)));
  }
  // This is looked at when the removal's turn comes, after waiting leases have landed and ended
  // runs are retired. So it counts runs that began while the removal waited, and not those that
  // ended.
  if (checkout.leaseRunIds.length === 0) {
    return stay(
      { ...state, running: 'removeCheckout' },
      { type: 'run', step: 'removeCheckout', input: { id } },
    );
  }
  const reason = `An agent is working in ${checkout.branch ?? 'this branch'}.`;
  const fact = { type: 'checkoutFailed', operation: 'remove', requestId, reason } as const;
  return then(stay(withoutOperation(state), tell(fact)));
}

function withoutOperation(state: RegistryState): RegistryState {
  return { ...state, operations: state.operations.slice(1) };
}

function finish(state: RegistryState, event: StepDone<RegistryEffects>): RegistryDecision {
  // For `addCheckout` and `removeCheckout` this is the operation that started the step. For the
  // other steps it may be one that still waits, or none, so they leave it alone.
  const [operation] = state.operations;
  const requestId = operation?.requestId ?? '';
  switch (event.step) {
    case 'readRegistry': {
      const read = { ...state, checkouts: event.output.checkouts };
      return stay(read, announce(read));
    }
    case 'addCheckout': {
      const { checkout } = event.output;
      // A folder that is listed already is replaced in place, so that its id is not listed twice.
      const isKnown = state.checkouts.some(({ id }) => id === checkout.id);
      const checkouts = isKnown
        ? state.checkouts.map((one) => (one.id === checkout.id ? checkout : one))
        : [...state.checkouts, checkout];
      const added = { ...withoutOperation(state), checkouts };
      return stay(added, announce(added), tell({ type: 'checkoutAdded', requestId, checkout }));
    }
    case 'removeCheckout': {
      // The cast holds because only `beginRemoving` starts this step, with the removal still first
      // in the queue.
      const { id } = operation as Remove;
      const checkouts = state.checkouts.filter((checkout) => checkout.id !== id);
      const removed = { ...withoutOperation(state), checkouts };
      return stay(
        removed,
        announce(removed),
        tell({ type: 'checkoutRemoved', requestId, checkoutId: id }),
      );
    }
    case 'retireLease':
      return retire(state);
  }
}

/** Frees the checkout, also when the lease could not be removed. */
function retire(state: RegistryState): RegistryDecision {
  // The run whose step has just ended is still the first key: ends of other runs go behind it, and
  // leases don't touch the map while a step runs.
  const [runId = ''] = state.retirements.keys();
  const checkouts = state.checkouts.map((checkout) => {
    const leaseRunIds = checkout.leaseRunIds.filter((id) => id !== runId);
    if (leaseRunIds.length === checkout.leaseRunIds.length) return checkout;
    // Chat ids don't say which run they came from, so they stay until the last run is gone. With
    // runs r1 and r2, the end of r1 keeps the chats of both, and that of r2 clears them.
    return { ...checkout, leaseRunIds, ...(leaseRunIds.length === 0 && { leaseChatIds: [] }) };
  });
  const retired = { ...withoutRetirement(state, runId), checkouts };
  return stay(retired, announce(retired));
}

function fail(
  state: RegistryState,
  { step, reason, code }: StepFailed<RegistryEffects>,
): RegistryDecision {
  const [operation] = state.operations;
  if (step === 'retireLease') {
    const failed = tell({ type: 'checkoutFailed', operation: 'retire', reason, code });
    // The retirement is taken off even so. Left in the map, it would be started again at once, and
    // again after each failure.
    const { state: retired, effects } = retire(state);
    return stay(retired, failed, ...effects);
  }
  if (step === 'readRegistry') {
    return stay(state, tell({ type: 'checkoutFailed', operation: 'add', reason, code }));
  }
  const kind = step === 'addCheckout' ? 'add' : 'remove';
  const fact = {
    type: 'checkoutFailed',
    operation: kind,
    requestId: operation?.requestId,
    reason,
    code,
  };
  // The failed operation leaves the queue, so it is not tried again and the next one can start.
  return stay(withoutOperation(state), tell(fact as RegistryFact));
}
