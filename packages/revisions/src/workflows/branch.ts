// Does what a person asks of branches, one thing at a time. Before files are replaced, those that are there are saved.

import type { Decision, RunStep, StepDone, StepEvent, StepFailed } from '@zorlen/core';
import type { BranchVerbFacet } from '../channel/status.ts';
import type { BranchEffects } from './effects.ts';
import type { CutAnswer, CutRequest, RevisionFact, Tell } from './facts.ts';
import type { BranchMessage, BranchVerb } from './project-children.ts';

/**
 * What a person asks, the answers to cuts and the results of steps arrive through this one type,
 * and `react` sorts them out.
 */
export type BranchEvent = BranchMessage | StepEvent<BranchEffects>;

/**
 * Effects are plain data: a fact to tell or a step to run. Deciding does neither itself, so the
 * caller has to carry them out in order.
 */
export type BranchEffect = Tell<RevisionFact> | RunStep<BranchEffects>;

/**
 * Kept from the request until the verb ends. A new attempt copies it with a higher `attempt`, so
 * `verb` and `saved` survive.
 */
interface RunningVerb {
  readonly verb: BranchVerb;
  /** The cut that it waits for. */
  readonly cutId?: string | undefined;
  /** The files were saved for it. */
  readonly saved: boolean;
  /** How often it was begun. */
  readonly attempt: number;
}

export interface BranchState {
  /**
   * Numbers the cuts so that each attempt has its own id. If branch-1 is lost, the verb waits for
   * branch-2, and a late answer to branch-1 no longer matches.
   */
  readonly cutCount: number;
  readonly running?: RunningVerb | undefined;
  /** How the last verb ended, as far as it is still to be seen. */
  readonly outcome: Omit<BranchVerbFacet, 'busy'>;
}

export type BranchDecision = Decision<BranchState, BranchEffect>;

/** Somebody may write into the files just then. Programs that never stop are told of instead. */
const longestTrial = 3;

export function openBranch(): BranchDecision {
  return stay({ cutCount: 0, outcome: {} });
}

/**
 * Compares the facet before and after as JSON and tells of it only if it differs, after the other
 * effects. A switch that is begun again has the same operation and branch, so nothing but its new
 * cut goes out.
 */
export function decideBranch(state: BranchState, event: BranchEvent): BranchDecision {
  const { state: next, effects } = react(state, event);
  const value = branchFacetOf(next);
  if (JSON.stringify(value) === JSON.stringify(branchFacetOf(state))) {
    return { state: next, effects };
  }
  return stay(next, ...effects, tell({ type: 'facetChanged', facet: 'branchVerb', value }));
}

/**
 * A running verb hides the last outcome, which stays in the state until that verb ends and
 * replaces or clears it.
 */
function branchFacetOf({ running, outcome }: BranchState): BranchVerbFacet {
  if (!running) return { busy: false, ...outcome };
  return { busy: true, operation: running.verb.type, branch: running.verb.branch };
}

const stay = (state: BranchState, ...effects: readonly BranchEffect[]): BranchDecision => ({
  state,
  effects,
});
const tell = (fact: RevisionFact): BranchEffect => ({ type: 'tell', fact });

function react(state: BranchState, event: BranchEvent): BranchDecision {
  const { running } = state;
  switch (event.type) {
    case 'create':
    case 'merge':
    case 'discard':
    case 'rename':
    case 'switch':
      if (!running) return begin(state, { verb: event, saved: false, attempt: 1 });
      // The state stays as it is, so the running verb goes on undisturbed. The refusal carries the
      // id of the new request, not that of the running one.
      return stay(state, refusal(event, 'Another change of branches is still under way.'));
    case 'nothingToSave':
    case 'revisionMinted':
    case 'casLost':
    case 'cutFailed':
    case 'cutCancelled':
      // Answers to cuts of other askers may pass here too. A verb whose step already runs has no
      // `cutId`, so it takes no cut answer at all.
      return running?.cutId === undefined || running.cutId !== event.requestId
        ? stay(state)
        : proceed(state, running, event);
    case 'operationFailed':
      return running && running.verb.requestId === event.requestId
        ? fail(state, running, event)
        : stay(state);
    // Results of steps carry no id that is compared here. They are taken for the running verb's,
    // which holds because one verb runs at a time and starts one step per attempt.
    case 'done':
      return running ? finish(state, running, event) : stay(state);
    case 'failed':
      return running ? failStep(state, running, event) : stay(state);
    default:
      return stay(state);
  }
}

/** Branches that only get another name, or go, need no files. */
function begin(state: BranchState, running: RunningVerb): BranchDecision {
  const { verb } = running;
  // A branch made from a detached head is not preceded by a cut either, unlike any other create.
  if (verb.type === 'create' && verb.isDetached) {
    const { branch } = verb;
    return run(state, running, { type: 'run', step: 'leaveDetachedHead', input: { branch } });
  }
  if (verb.type === 'rename') {
    const { branch, name } = verb;
    return run(state, running, { type: 'run', step: 'renameBranch', input: { branch, name } });
  }
  if (verb.type === 'discard') {
    const { branch } = verb;
    return run(state, running, { type: 'run', step: 'discardBranch', input: { branch } });
  }
  // Creating, merging and switching first ask for a cut, and `proceed` starts the step once it is
  // answered.
  const cutCount = state.cutCount + 1;
  const requestId = `branch-${cutCount}`;
  // The trigger matters while a rebase is under way: the checkout answers a switch with
  // nothingToSave at once, whereas a save waits. Being awaited, that save fails after a while
  // instead of waiting for ever.
  const cut: CutRequest = {
    type: 'cut',
    requestId,
    trigger: verb.type === 'switch' ? 'switch' : 'save',
    checkoutId: verb.checkoutId,
    leaseIds: [],
    isAwaited: true,
  };
  return stay({ ...state, cutCount, running: { ...running, cutId: requestId } }, tell(cut));
}

function run(
  state: BranchState,
  running: RunningVerb,
  step: RunStep<BranchEffects>,
): BranchDecision {
  // Dropping the `cutId` marks the cut as answered, so a repeated or late answer can't start the
  // step twice.
  return stay({ ...state, running: { ...running, cutId: undefined } }, step);
}

function proceed(state: BranchState, running: RunningVerb, answer: CutAnswer): BranchDecision {
  switch (answer.type) {
    // Attempts 1 and 2 begin again with a fresh cut, and a loss at attempt 3 is told as a failure.
    // `failStep` counts with the same number, so both causes share the three attempts.
    case 'casLost':
      return running.attempt < longestTrial
        ? begin(state, { ...running, attempt: running.attempt + 1 })
        : fail(state, running, { reason: changedFirst });
    case 'cutFailed':
      return fail(state, running, answer);
    case 'cutCancelled':
      return fail(state, running, { reason: 'Saving the files was called off.' });
    case 'nothingToSave':
    case 'revisionMinted':
  }
  // Stays true over attempts. If the first cut minted a revision and the step then met a conflict,
  // the second cut may find nothing to save, yet the files were saved for this verb.
  const next = { ...running, saved: running.saved || answer.type === 'revisionMinted' };
  const { verb } = running;
  switch (verb.type) {
    case 'create': {
      const { branch, checkoutId } = verb;
      const input = { branch, checkoutId };
      return run(state, next, { type: 'run', step: 'createBranch', input });
    }
    case 'merge': {
      const { branch, into = '', checkoutId } = verb;
      const input = { branch, into, checkoutId };
      return run(state, next, { type: 'run', step: 'mergeBranch', input });
    }
    case 'switch': {
      const { branch, checkoutId } = verb;
      const input = { branch, checkoutId };
      return run(state, next, { type: 'run', step: 'switchBranch', input });
    }
    case 'rename':
    case 'discard':
      return stay(state); // they wait for no cut
  }
}

/** Also said on a very busy machine if somebody changes branches about twice a second. Nothing is lost. */
const changedFirst = 'Something else changed this project first. Try again.';

function finish(
  state: BranchState,
  running: RunningVerb,
  event: StepDone<BranchEffects>,
): BranchDecision {
  const { verb } = running;
  // The step decides here, not the verb, so fields that only some verbs have are checked for again
  // in the cases below.
  switch (event.step) {
    case 'mergeBranch': {
      const { output } = event;
      const { branch } = verb;
      const into = (verb.type === 'merge' && verb.into) || '';
      // Ends as a failure with a code of its own, by which a listener can tell it from real
      // errors. Nothing changed, so no recordsChanged is sent.
      if (output.status === 'upToDate') {
        const reason = `${branch} is already in ${into}.`;
        return fail(state, running, { reason, code: 'MERGE_UP_TO_DATE' });
      }
      // Neither a success nor an error: the verb ends, the paths stay visible in the outcome, and
      // mergeConflicted is told without a toast.
      if (output.status === 'conflicted') {
        const { paths } = output;
        const outcome = { operation: verb.type, branch, conflicts: paths };
        const fact = { type: 'mergeConflicted', branch, into, paths } as const;
        return stay({ ...state, running: undefined, outcome }, tell(fact));
      }
      const { revisionId, treeId, before } = output;
      const checkoutId = (verb.type === 'merge' && verb.checkoutId) || '';
      // If the head is where it was before, the toast names no revision.
      return apply(state, running, before === revisionId ? {} : { revisionId, before }, [
        { type: 'branchMerged', branch, into, revisionId },
        { type: 'checkoutChanged', checkoutId, revisionId, treeId, branch: into },
      ]);
    }
    case 'switchBranch': {
      const from = verb.type === 'switch' ? verb.from : undefined;
      // `saved` is left out instead of being false, so the toast has that key only when files were
      // saved.
      const facts = { from, ...(running.saved && { saved: true }) };
      return apply(state, running, facts, [{ type: 'checkoutChanged', ...event.output }]);
    }
    case 'leaveDetachedHead':
      return apply(state, running, { isOpen: true }, [
        { type: 'checkoutChanged', ...event.output },
      ]);
    case 'renameBranch': {
      const { branch, checkoutId } = event.output;
      // The checkout is told of the new name only if the step's output names one. The toast gets
      // the output's branch in place of the one asked for.
      const moved = { type: 'checkoutChanged', checkoutId: checkoutId ?? '', branch } as const;
      return apply(state, running, { branch }, checkoutId === undefined ? [] : [moved]);
    }
    case 'createBranch':
    case 'discardBranch':
      return apply(state, running, {}, []);
  }
}

/**
 * Ends a verb that succeeded and clears the last outcome. The facts go out before the toast, and
 * the sync hears last that records changed. `details` is spread after `branch` and so can replace
 * it.
 */
function apply(
  state: BranchState,
  { verb }: RunningVerb,
  details: Readonly<Record<string, unknown>>,
  facts: readonly RevisionFact[],
): BranchDecision {
  const { requestId, type: operation, branch } = verb;
  return stay(
    { ...state, running: undefined, outcome: {} },
    ...facts.map(tell),
    tell({ type: 'toast.branch', requestId, operation, branch, ...details }),
    tell({ type: 'sync', event: { type: 'recordsChanged' } }),
  );
}

function failStep(
  state: BranchState,
  running: RunningVerb,
  failure: StepFailed<BranchEffects>,
): BranchDecision {
  const { attempt, verb } = running;
  // A conflict means that files changed after the cut, so trying the step alone would meet it
  // again. `begin` saves them with a new cut first. Other codes, and the other verbs, fail at
  // once.
  const isTakenAgain =
    failure.code === 'CHECKOUT_CONFLICT' &&
    attempt < longestTrial &&
    (verb.type === 'switch' || verb.type === 'merge');
  return isTakenAgain
    ? begin(state, { ...running, attempt: attempt + 1 })
    : fail(state, running, failure);
}

function fail(
  state: BranchState,
  { verb }: RunningVerb,
  { reason, code }: Pick<StepFailed<BranchEffects>, 'reason' | 'code'>,
): BranchDecision {
  const { type: operation, branch } = verb;
  // The facet keeps the reason until another verb ends, while the toast from `refusal` tells it
  // once, under the request's id.
  const outcome = { operation, branch, error: reason, ...(code !== undefined && { code }) };
  return stay({ ...state, running: undefined, outcome }, refusal(verb, reason, code));
}

function refusal(verb: BranchVerb, reason: string, code?: string): BranchEffect {
  const { requestId, type: operation, branch } = verb;
  // An empty reason is replaced as well, so the message is never blank. The outcome in the state
  // keeps the reason as it came.
  const message = reason || 'That branch change failed.';
  const why = code === undefined ? {} : { code };
  return tell({ type: 'toast.error', requestId, operation, branch, message, ...why });
}
