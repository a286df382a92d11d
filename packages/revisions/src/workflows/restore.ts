// Returns the files of the selected checkout to earlier ones. They are saved before, so nothing is lost, and what they
// become is a revision again, so a branch only ever gains some. Nobody is asked whether they are sure: a restore can be
// taken back.

import type { Decision, RunStep, StepEvent, StepFailed } from '@zorlen/core';
import type { RestoreFacet } from '../channel/status.ts';
import type { MovedCheckout, RestoreEffects } from './effects.ts';
import type { CutAnswer, CutRequest, RevisionFact, Tell } from './facts.ts';
import type { RestoreMessage, RestoreVerb } from './project-children.ts';

export type RestoreEvent = RestoreMessage | StepEvent<RestoreEffects>;

export type RestoreEffect = Tell<RevisionFact> | RunStep<RestoreEffects>;

interface Place {
  readonly checkoutId?: string | undefined;
  readonly branch?: string | undefined;
}

/**
 * A restore goes through a cut, then planRestore, then applyRestore. cutId is set during the cut
 * only, and revisionId and revisionNumber come with the plan.
 */
interface RunningRestore {
  readonly mode: RestoreVerb['type'];
  /** Where it acts, wherever the person looks meanwhile. */
  readonly place: Place;
  readonly target?: string | undefined;
  /**
   * Set by undoMerge only, and handed on to the plan as it is.
   */
  readonly expectHead?: string | undefined;
  readonly paths?: readonly string[] | undefined;
  /** The cut that it waits for. */
  readonly cutId?: string | undefined;
  /** The revision that the files return to, and its number on the branch. */
  readonly revisionId?: string | undefined;
  readonly revisionNumber?: number | undefined;
}

export interface RestoreState {
  readonly place: Place;
  /**
   * Goes up with each cut and never down, so no two cuts asked for from this state share a request
   * ID.
   */
  readonly cutCount: number;
  readonly running?: RunningRestore | undefined;
  /** The last restore, as long as nothing came after it. */
  readonly restored?: { readonly revisionId: string; readonly place: Place } | undefined;
  /**
   * Set when a running restore fails, and emptied when the next one begins. A refused request
   * leaves it as it is.
   */
  readonly failure: Pick<RestoreFacet, 'error' | 'code'>;
}

export type RestoreDecision = Decision<RestoreState, RestoreEffect>;

export function openRestore(): RestoreDecision {
  return stay({ place: {}, cutCount: 0, failure: {} });
}

export function decideRestore(state: RestoreState, event: RestoreEvent): RestoreDecision {
  const { state: next, effects } = react(state, event);
  const value = restoreFacetOf(next);
  // A selection alone can change the facet: after a restore on main, a look at another branch
  // turns canUndoRestore off.
  if (JSON.stringify(value) === JSON.stringify(restoreFacetOf(state))) {
    return { state: next, effects };
  }
  return stay(next, ...effects, tell({ type: 'facetChanged', facet: 'restore', value }));
}

function restoreFacetOf(state: RestoreState): RestoreFacet {
  const { running, failure } = state;
  return {
    busy: running !== undefined,
    mode: running?.mode ?? 'restore',
    canUndoRestore: restoredHere(state) !== undefined,
    ...failure,
  };
}

/** The restore that "Undo restore" takes back: the last one, where the person looks now. */
function restoredHere({ restored, place }: RestoreState): string | undefined {
  // With nothing restored and nothing selected, both sides are undefined and count as equal. The
  // result is undefined all the same, as there is no revisionId to give.
  const isHere =
    restored?.place.checkoutId === place.checkoutId && restored?.place.branch === place.branch;
  return isHere ? restored?.revisionId : undefined;
}

const stay = (state: RestoreState, ...effects: readonly RestoreEffect[]): RestoreDecision => ({
  state,
  effects,
});
const tell = (fact: RevisionFact): RestoreEffect => ({ type: 'tell', fact });

function react(state: RestoreState, event: RestoreEvent): RestoreDecision {
  const { running, restored } = state;
  switch (event.type) {
    case 'selected': {
      const { checkoutId, branch } = event;
      return stay({ ...state, place: { checkoutId, branch } });
    }
    // Another revision ends the chance to undo the restore. The restore's own doesn't, nor does
    // one that comes while a restore runs, since finish settles then what restored becomes.
    case 'lineMinted':
      // Taking the restore back would take this one back too.
      return running || restored?.revisionId === event.revisionId
        ? stay(state)
        : stay({ ...state, restored: undefined });
    // All four verbs share one place in the state, so a second one is refused and not queued. The
    // running restore goes on untouched.
    case 'restore':
    case 'undoRestore':
    case 'undo':
    case 'undoMerge':
      return running
        ? stay(state, refusal({ reason: 'Another restore is still under way.' }))
        : begin(state, event);
    case 'nothingToSave':
    case 'revisionMinted':
    case 'casLost':
    case 'cutFailed':
    case 'cutCancelled':
      // An answer to another cut is passed over. proceed clears cutId, so a second answer to the
      // same cut does nothing either.
      return running?.cutId === undefined || running.cutId !== event.requestId
        ? stay(state)
        : proceed(state, running, event);
    case 'failed':
      return running ? fail(state, event) : stay(state);
    case 'done': {
      if (!running) return stay(state);
      if (event.step === 'applyRestore') return finish(state, running, event.output.moved);
      // What is left here is a finished planRestore. Its planId goes straight into applyRestore,
      // while the revision and its number are kept for the toast in finish.
      const { planId, revisionId, revisionNumber } = event.output;
      const planned = { ...running, revisionId, revisionNumber };
      const step = { type: 'run', step: 'applyRestore', input: { planId } } as const;
      return stay({ ...state, running: planned }, step);
    }
  }
}

function begin(state: RestoreState, verb: RestoreVerb): RestoreDecision {
  const { type: mode } = verb;
  const fresh = { ...state, failure: {} };
  // The place is fixed here, so finish notes the restore where it began, even if another checkout
  // is selected by then.
  const running = { mode, place: state.place };
  switch (verb.type) {
    case 'restore':
      return cut(fresh, { ...running, target: verb.target, paths: verb.paths });
    case 'undoMerge':
      return cut(fresh, { ...running, target: verb.target, expectHead: verb.expectHead });
    case 'undo':
      // This one has no target; planOf asks for an undo instead.
      return cut(fresh, running);
    case 'undoRestore': {
      // The target is the revision that the restore itself made, and planOf adds firstParent to
      // it.
      const target = restoredHere(state);
      if (target !== undefined) return cut(fresh, { ...running, target });
      const reason = 'There is no restore on this line to undo.';
      // Returns state and not fresh, as nothing begins: an earlier failure stays shown.
      return stay(state, refusal({ reason, code: 'UNDO_UNAVAILABLE' }));
    }
  }
}

/** Saves the files before they are replaced. */
function cut(state: RestoreState, running: RunningRestore): RestoreDecision {
  const cutCount = state.cutCount + 1;
  // The first cut is restore-1. Its answer has to bring this ID back, or react passes it over.
  const requestId = `restore-${cutCount}`;
  const { place } = running;
  const request: CutRequest = {
    type: 'cut',
    requestId,
    trigger: 'restore',
    checkoutId: place.checkoutId,
    leaseIds: [],
  };
  // No file is replaced yet. The restore rests here, with cutId set, until an answer arrives.
  return stay({ ...state, cutCount, running: { ...running, cutId: requestId } }, tell(request));
}

/**
 * Goes on to the plan if the files were saved or there was nothing to save. The other answers end
 * the restore before a plan is made.
 */
function proceed(state: RestoreState, running: RunningRestore, answer: CutAnswer): RestoreDecision {
  switch (answer.type) {
    case 'cutFailed':
      return fail(state, answer);
    case 'casLost':
    case 'cutCancelled': {
      const reason = 'Something else changed this project first. Try again.';
      return fail(state, { reason, code: 'CAS_LOST' });
    }
    case 'nothingToSave':
    case 'revisionMinted':
  }
  const minted = answer.type === 'revisionMinted' ? answer.revisionId : undefined;
  return stay(
    { ...state, running: { ...running, cutId: undefined } },
    { type: 'run', step: 'planRestore', input: planOf(running, minted) },
  );
}

/**
 * An undo names no target, only the revision that the cut has just made, as the one to skip; with
 * nothing to save that is undefined. The other modes send their target, and firstParent is set for
 * undoRestore alone.
 */
function planOf(running: RunningRestore, skip: string | undefined) {
  const { mode, place, target, expectHead, paths } = running;
  const { checkoutId = '' } = place;
  if (mode === 'undo') return { checkoutId, undo: true, skip } as const;
  const firstParent = mode === 'undoRestore';
  return {
    checkoutId,
    target: target ?? '',
    ...(firstParent && { firstParent }),
    expectHead,
    paths,
  };
}

function finish(
  state: RestoreState,
  running: RunningRestore,
  moved: MovedCheckout | undefined,
): RestoreDecision {
  const { mode, place, revisionId = '', revisionNumber, paths } = running;
  // Without moved no revision was made, so there is no new restore to note.
  const restored = moved && { revisionId: moved.revisionId, place };
  const facts: readonly RevisionFact[] = moved
    ? [
        { type: 'checkoutChanged', ...moved },
        { type: 'sync', event: { type: 'recordsChanged' } },
      ]
    : [];
  // Only a plain restore can be taken back afterwards, so the other modes empty restored. A
  // restore that made no revision keeps the earlier one: after restore A and then an unchanged B,
  // the undo still means A.
  return stay(
    {
      ...state,
      running: undefined,
      restored: mode === 'restore' ? (restored ?? state.restored) : undefined,
    },
    ...facts.map(tell),
    tell(
      mode === 'undo'
        ? { type: 'toast.undone', revisionId, revisionNumber, undoneBy: moved?.revisionId }
        : {
            type: 'toast.restored',
            mode,
            revisionId,
            revisionNumber,
            paths,
            isUnchanged: !moved, // no revision was made
          },
    ),
  );
}

type Failure = Pick<StepFailed<RestoreEffects>, 'reason' | 'code'> & { readonly error?: unknown };

/**
 * Ends the running restore and leaves restored as it was. The failure goes two ways: into the
 * facet, where it stays, and into a toast.
 */
function fail(state: RestoreState, failure: Failure): RestoreDecision {
  const { reason, code } = failure;
  // An empty reason gets the general words too, hence || and not ??.
  const shown = { error: reason || 'Restore failed.', ...(code !== undefined && { code }) };
  return stay({ ...state, running: undefined, failure: shown }, refusal(failure));
}

/**
 * Makes the toast only. When a restore can't even begin, this is all that happens.
 */
function refusal({ reason, code, error }: Failure): RestoreEffect {
  // error may be absent or of any shape, so the number is used only if it is one, and only with
  // the code UNDO_CONFLICT.
  const number = (error as { readonly revisionNumber?: unknown } | undefined)?.revisionNumber;
  const place = code === 'UNDO_CONFLICT' && typeof number === 'number';
  return tell({
    type: 'toast.error',
    message: reason || 'Restore failed.',
    ...(code !== undefined && { code }),
    ...(place && { revisionNumber: number }),
  });
}
