// Saves one checkout: one cut at a time, one answer for each asker, and the word on whether its files are saved.

import type { Decision, RunStep, StepDone, StepEvent, StepFailed, Wait } from '@zorlen/core';
import type { GitOperationInProgress } from '../contract/port.ts';
import {
  answersTo,
  cancelCut,
  isLeavingCut,
  partImpatient,
  queueCut,
  queuedCutOf,
  type CutOutcome,
  type QueuedCut,
} from './cut-queue.ts';
import type { CapturedPlace, CheckoutEffects, CheckoutHead } from './effects.ts';
import type {
  CheckoutStatus,
  CheckoutStatusChanged,
  CutAnswer,
  CutRequest,
  Tell,
} from './facts.ts';

export type CheckoutEvent =
  | CutRequest
  | { readonly type: 'cancelCut'; readonly requestId: string }
  /** Files were written. Without paths, any of them may have been. */
  | { readonly type: 'changed'; readonly paths?: readonly string[]; readonly generation: number }
  /** Somebody else moved the head or the branch. */
  | { readonly type: 'headMoved'; readonly head?: CheckoutHead }
  | { readonly type: 'waited' }
  /** Its folder was deleted. This is the last event. */
  | { readonly type: 'gone' }
  | StepEvent<CheckoutEffects>;

export type CheckoutEffect =
  | Tell<CutAnswer | CheckoutStatusChanged>
  | Wait<CheckoutEvent>
  | RunStep<CheckoutEffects>;

/** A cut that runs, with what is known of it so far. */
interface RunningCut {
  readonly cut: QueuedCut;
  /** The last reported change when its files were captured. */
  readonly generation: number;
  readonly paths: readonly string[] | undefined;
  readonly cutId?: string;
  readonly treeId?: string;
  readonly revisionId?: string;
  /** The revision has only what the person has changed beside an agent, and this tree. */
  readonly personsTreeId?: string | undefined;
  /** The revision lacks what other agents have changed, and has this tree. */
  readonly turnsTreeId?: string | undefined;
}

type Activity =
  | { readonly type: 'idle' | 'rereading' | 'checking' | 'holding' }
  | { readonly type: 'comparing'; readonly generation: number }
  | ({ readonly type: 'cutting' } & RunningCut);

export interface CheckoutState {
  readonly checkoutId: string;
  readonly head: CheckoutHead;
  readonly activity: Activity;
  readonly queue: readonly QueuedCut[];
  /** Whether the files equal the head, as far as is known. */
  readonly files: 'clean' | 'dirty' | 'stale' | 'failed';
  /** Whether the files were compared with the head since the start. Until then, nobody knows anything of them. */
  readonly isCompared: boolean;
  /** Whether the files have to be compared with the head. */
  readonly isComparisonDue: boolean;
  /** The paths that may differ from the head. Absent: any path may. */
  readonly changedPaths: readonly string[] | undefined;
  /** The last reported change. */
  readonly generation: number;
  readonly hasMoved: boolean;
  readonly waitFor: GitOperationInProgress | undefined;
  /** Why the last step failed, while the files are "failed". */
  readonly reason?: string | undefined;
  /** How often it was looked in vain whether the files can be saved again. */
  readonly looks: number;
}

export type CheckoutDecision = Decision<CheckoutState, CheckoutEffect>;

/** Looks later whether the operation that the checkout waits for has ended. */
const lookAgain = { type: 'wait', milliseconds: 1000, event: { type: 'waited' } } as const;

/** After so many looks, restores and changes of branches give up. A person may take days for a rebase. */
const longestHold = 30; // looks

/** A checkout begins by reading its head. */
export function openCheckout(checkoutId: string): CheckoutDecision {
  return proceed({
    checkoutId,
    head: {},
    activity: { type: 'idle' },
    queue: [],
    files: 'dirty',
    isCompared: false,
    isComparisonDue: true,
    changedPaths: undefined,
    generation: 0,
    hasMoved: true,
    waitFor: undefined,
    looks: 0,
  });
}

export function decideCheckout(state: CheckoutState, event: CheckoutEvent): CheckoutDecision {
  const decision = react(state, event);
  if (event.type === 'gone') return decision; // nobody is to hear of it any more
  const next = decision.state.activity.type === 'idle' ? proceed(decision.state) : decision;
  const effects = next === decision ? decision.effects : [...decision.effects, ...next.effects];
  const before = statusOf(state);
  const after = statusOf(next.state);
  const isNews = JSON.stringify(before) !== JSON.stringify(after);
  return {
    state: next.state,
    effects: isNews ? [...effects, { type: 'tell', fact: after }] : effects,
  };
}

/** What pages are to know of the checkout. */
export function statusOf(state: CheckoutState): CheckoutStatusChanged {
  const { checkoutId, head, waitFor, reason } = state;
  const status = statusNameOf(state);
  return {
    type: 'checkoutStatusChanged',
    checkoutId,
    status,
    branch: head.branch,
    headRevisionId: head.revisionId,
    headTreeId: head.treeId,
    ...(state.isCompared && { isCompared: true }),
    waitFor: status === 'waiting' ? waitFor : undefined,
    reason: status === 'failed' ? reason : undefined,
  };
}

function statusNameOf({ activity, files, waitFor }: CheckoutState): CheckoutStatus {
  if (waitFor) return 'waiting';
  return activity.type === 'cutting' ? 'minting' : files;
}

const stay = (state: CheckoutState, effects: readonly CheckoutEffect[] = []): CheckoutDecision => ({
  state,
  effects,
});

const idle = { type: 'idle' } as const;

function react(state: CheckoutState, event: CheckoutEvent): CheckoutDecision {
  switch (event.type) {
    case 'cut':
      return accept(state, queuedCutOf(event));
    case 'cancelCut':
      return cancel(state, event.requestId);
    case 'changed':
      return stay({
        ...state,
        files: state.files === 'clean' ? 'dirty' : state.files,
        isComparisonDue: true,
        changedPaths: union(state.changedPaths, event.paths),
        generation: event.generation,
      });
    case 'headMoved':
      return stay(withHead({ ...state, hasMoved: true }, { ...state.head, ...event.head }));
    case 'waited':
      return state.activity.type === 'holding' ? look(state) : stay(state);
    case 'gone': {
      const { activity, queue } = state;
      const cuts = activity.type === 'cutting' ? [activity.cut, ...queue] : queue;
      const reason = 'The folder of this branch was deleted.';
      return refuse({ ...state, activity: idle, queue: [] }, cuts, reason, 'CHECKOUT_UNKNOWN');
    }
    case 'failed':
      return fail(state, event);
    case 'done':
      return finish(state, event);
  }
}

/** Starts what is due next. */
function proceed(state: CheckoutState): CheckoutDecision {
  const { checkoutId, head, queue, generation, changedPaths } = state;
  if (state.waitFor)
    return stay({ ...state, activity: { type: 'checking' } }, [checkOperation(state)]);
  if (state.hasMoved) {
    const reading = { ...state, hasMoved: false, activity: { type: 'rereading' } } as const;
    return stay(reading, [{ type: 'run', step: 'readHead', input: { checkoutId } }]);
  }
  const [cut, ...rest] = queue;
  if (cut) {
    // The watch may not have told of the latest edits yet. Only a save that nobody asked for may miss them.
    const paths = cut.trigger === 'idle' ? changedPaths : undefined;
    const activity = { type: 'cutting', cut, generation, paths } as const;
    const input = { checkoutId, generation, changedPaths: paths };
    return stay({ ...state, activity, queue: rest, changedPaths: [] }, [
      { type: 'run', step: 'prepareCut', input },
    ]);
  }
  if (state.isComparisonDue && head.treeId !== undefined) {
    const activity = { type: 'comparing', generation } as const;
    const input = { checkoutId, generation, changedPaths };
    return stay({ ...state, activity, isComparisonDue: false }, [
      { type: 'run', step: 'compareCheckout', input },
    ]);
  }
  return stay(state);
}

function checkOperation({ checkoutId }: CheckoutState): CheckoutEffect {
  return { type: 'run', step: 'checkOperation', input: { checkoutId } };
}

/** All others wait for as long as it takes. */
function look(state: CheckoutState): CheckoutDecision {
  const looks = state.looks + 1;
  const checking = { ...state, looks, activity: { type: 'checking' } } as const;
  if (looks < longestHold) return stay(checking, [checkOperation(state)]);
  const { impatient, patient: queue } = partImpatient(state.queue);
  const reason = 'This project did not answer in time.';
  const { state: next, effects } = refuse({ ...checking, queue }, impatient, reason);
  return stay(next, [...effects, checkOperation(state)]);
}

function refuse(
  state: CheckoutState,
  cuts: readonly QueuedCut[],
  reason: string,
  code?: string,
): CheckoutDecision {
  const outcome = { type: 'cutFailed', reason, ...(code !== undefined && { code }) } as const;
  return stay(
    state,
    cuts.flatMap((cut) => answer(state, cut, outcome).effects),
  );
}

function accept(state: CheckoutState, cut: QueuedCut): CheckoutDecision {
  const { waitFor } = state;
  if (waitFor && isLeavingCut(cut)) return answer(state, cut, { type: 'nothingToSave', waitFor });
  const queue = queueCut(state.queue, cut);
  return queue
    ? stay({ ...state, queue })
    : answer(state, cut, { type: 'cutFailed', reason: 'queue-full' });
}

function cancel(state: CheckoutState, requestId: string): CheckoutDecision {
  const cancelled = cancelCut(state.queue, requestId);
  if (!cancelled) return stay(state);
  const { checkoutId } = state;
  const { turn } = cancelled.cut;
  const fact = { type: 'cutCancelled', checkoutId, requestId, ...(turn && { turn }) } as const;
  return stay({ ...state, queue: cancelled.queue }, [{ type: 'tell', fact }]);
}

function answer(state: CheckoutState, cut: QueuedCut, outcome: CutOutcome): CheckoutDecision {
  const answers = answersTo(cut, state.checkoutId, outcome);
  return stay(
    state,
    answers.map((fact) => ({ type: 'tell', fact })),
  );
}

function finish(state: CheckoutState, event: StepDone<CheckoutEffects>): CheckoutDecision {
  switch (event.step) {
    case 'readHead':
      return stay(withHead({ ...state, activity: idle, isComparisonDue: true }, event.output));
    case 'compareCheckout':
      return compared(state, event.output);
    case 'checkOperation':
      return checked(state, event.output);
    default:
      return state.activity.type === 'cutting'
        ? advanceCut(state, state.activity, event)
        : stay(state);
  }
}

/** At another revision, every path may differ. */
function withHead(
  state: CheckoutState,
  { branch, revisionId, treeId }: CheckoutHead,
): CheckoutState {
  const head = { branch, revisionId, treeId };
  return revisionId === state.head.revisionId
    ? { ...state, head }
    : { ...state, head, changedPaths: undefined };
}

function isElsewhere({ head }: CheckoutState, place: CapturedPlace = head): boolean {
  return place.branch !== head.branch || place.revisionId !== head.revisionId;
}

/** The head is read again before anything else, and then any path may differ from it. */
function elsewhere(state: CheckoutState): CheckoutState {
  return { ...state, activity: idle, files: 'dirty', changedPaths: undefined, hasMoved: true };
}

function compared(
  state: CheckoutState,
  { treeId, place }: OutputOf<'compareCheckout'>,
): CheckoutDecision {
  const { activity, generation, head } = state;
  if (isElsewhere(state, place)) return stay(elsewhere(state));
  const isCurrent = activity.type === 'comparing' && activity.generation === generation;
  if (!isCurrent) return stay({ ...state, activity: idle, isComparisonDue: true });
  return treeId === head.treeId
    ? stay({ ...state, activity: idle, isCompared: true, files: 'clean', changedPaths: [] })
    : stay({ ...state, activity: idle, isCompared: true, files: 'dirty' });
}

function checked(state: CheckoutState, found: OutputOf<'checkOperation'>): CheckoutDecision {
  const { waitFor } = found;
  if (!waitFor) {
    const free = { ...state, activity: idle, waitFor: undefined, looks: 0, isComparisonDue: true };
    return stay(withHead(free, found));
  }
  // A rebase leads past many revisions. But who has left the branch is to be seen on none.
  const known = waitFor.kind === 'detached' ? withHead(state, found) : state;
  const holding = { ...known, waitFor, activity: { type: 'holding' } } as const;
  return stay(holding, [lookAgain]);
}

type OutputOf<Name extends keyof CheckoutEffects> = Awaited<ReturnType<CheckoutEffects[Name]>>;
type CutStep = StepDone<Pick<CheckoutEffects, 'prepareCut' | 'writeCut' | 'publishHead'>>;

function advanceCut(state: CheckoutState, running: RunningCut, event: CutStep): CheckoutDecision {
  const { checkoutId, head } = state;
  const { cut } = running;
  switch (event.step) {
    case 'prepareCut': {
      const { waitFor, cutId, treeId, nothingToSave, place, hasTyped } = event.output;
      if (waitFor) return holdCut(state, running, waitFor);
      if (isElsewhere(state, place)) {
        // The files belong to another line than the cut began on.
        const queue = [cut, ...state.queue];
        return stay({ ...elsewhere(state), queue });
      }
      if (nothingToSave || (treeId === head.treeId && !hasTyped)) {
        return endCut(state, running, { type: 'nothingToSave' }, true);
      }
      const { trigger, leaseIds, turn } = cut;
      const parents = head.revisionId === undefined ? [] : [head.revisionId];
      const input = { cutId, treeId, checkoutId, trigger, leaseIds, parents, turn };
      const activity = { ...running, type: 'cutting', cutId, treeId } as const;
      return stay({ ...state, activity }, [{ type: 'run', step: 'writeCut', input }]);
    }
    case 'writeCut': {
      const { output } = event;
      if (output.status === 'unchanged') {
        return endCut(state, running, { type: 'nothingToSave' }, true);
      }
      if (output.status === 'held') {
        return endCut(state, running, { type: 'nothingToSave', heldBy: output.heldBy }, false);
      }
      const { revisionId, personsTreeId, turnsTreeId } = output;
      const input = {
        checkoutId,
        branch: head.branch ?? '',
        expectedHead: head.revisionId,
        revisionId,
      };
      const written = { revisionId, personsTreeId, turnsTreeId };
      const activity = { ...running, type: 'cutting', ...written } as const;
      return stay({ ...state, activity }, [{ type: 'run', step: 'publishHead', input }]);
    }
    case 'publishHead': {
      if (event.output.status === 'conflicted') {
        const ended = endCut(state, running, { type: 'casLost' }, false);
        return stay({ ...ended.state, files: 'stale', hasMoved: true }, ended.effects);
      }
      const { revisionId = '', treeId, personsTreeId, turnsTreeId } = running;
      const savedTreeId = personsTreeId ?? turnsTreeId ?? treeId;
      const { branch = '' } = head;
      const saved = { ...state, head: { branch, revisionId, treeId: savedTreeId } };
      // An agent that has changed nothing has no revision.
      const isTurnsOwn = !cut.turn || personsTreeId === undefined;
      const outcome: CutOutcome = isTurnsOwn
        ? { type: 'revisionMinted', revisionId, branch }
        : { type: 'nothingToSave' };
      return endCut(saved, running, outcome, savedTreeId === treeId);
    }
  }
}

/** The cut goes back to the head of the queue. Those who are leaving don't wait with it. */
function holdCut(
  state: CheckoutState,
  { cut, paths }: RunningCut,
  waitFor: GitOperationInProgress,
): CheckoutDecision {
  const queue = [cut, ...state.queue];
  const leaving = queue.filter(isLeavingCut);
  const holding: CheckoutState = {
    ...state,
    waitFor,
    queue: queue.filter((one) => !isLeavingCut(one)),
    changedPaths: union(paths, state.changedPaths),
    activity: { type: 'holding' },
  };
  const answers = leaving.flatMap(
    (one) => answer(state, one, { type: 'nothingToSave', waitFor }).effects,
  );
  return stay(holding, [...answers, lookAgain]);
}

function endCut(
  state: CheckoutState,
  { cut, generation, paths }: RunningCut,
  outcome: CutOutcome,
  equalsHead: boolean,
): CheckoutDecision {
  // What was written while the cut ran may be in the revision or not.
  const isClean = equalsHead && generation === state.generation;
  const ended: CheckoutState = {
    ...state,
    activity: idle,
    isCompared: true,
    files: isClean ? 'clean' : 'dirty',
    isComparisonDue: !isClean,
    changedPaths: equalsHead ? state.changedPaths : union(paths, state.changedPaths),
  };
  return answer(ended, cut, outcome);
}

function fail(
  state: CheckoutState,
  { step, reason, code }: StepFailed<CheckoutEffects>,
): CheckoutDecision {
  if (step === 'checkOperation' || step === 'readHead') {
    // Without the head nothing can be saved, so it is looked for again. Those who are leaving don't wait for that.
    const queue = state.queue.filter((cut) => !isLeavingCut(cut));
    const activity = { type: 'holding' } as const;
    const holding = { ...state, queue, files: 'failed', reason, activity } as const;
    const { effects } = refuse(state, state.queue.filter(isLeavingCut), reason, code);
    return stay(holding, [...effects, lookAgain]);
  }
  const failed = { ...state, activity: idle, files: 'failed', reason } as const;
  if (state.activity.type !== 'cutting') return stay({ ...failed, isComparisonDue: false });
  const ended = endCut(state, state.activity, { type: 'cutFailed', reason, code }, false);
  return stay({ ...ended.state, files: 'failed', reason, isComparisonDue: false }, ended.effects);
}

/** Joins lists of paths, where `undefined` stands for all paths. */
function union(
  one: readonly string[] | undefined,
  other: readonly string[] | undefined,
): readonly string[] | undefined {
  return one && other && [...new Set([...one, ...other])];
}
