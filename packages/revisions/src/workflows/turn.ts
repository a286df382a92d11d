// One attempt of an agent's turn, and its hold on a checkout. What the person had changed there is saved apart first,
// and then what the agent has made, as one revision. Each attempt ends once: saved, in conflict or released.

import type { Decision, RunStep, StepDone, StepEvent, StepFailed } from '@zorlen/core';
import type { TurnKey } from '@zorlen/types';
import type { TurnCut } from '../contract/provenance.ts';
import type { TurnEffects } from './effects.ts';
import type {
  CutAnswer,
  CutRequest,
  Tell,
  TurnAdmission,
  TurnAnnouncement,
  TurnCommand,
  TurnFact,
} from './facts.ts';
import { attemptIdOf } from './turn-keys.ts';

/**
 * Commands arrive here by their type alone, since the key and all else that a decision needs are
 * in the state already.
 */
export type TurnEvent = Pick<TurnCommand, 'type'> | CutAnswer | StepEvent<TurnEffects>;

export type TurnEffect = Tell<TurnFact | CutRequest> | RunStep<TurnEffects>;

/**
 * A fresh turn goes taking, savingBase, held, checking, savingResult, settled, retiring, over. An
 * adopted one starts at recovering and joins at held. A lost result save detours through
 * confirming, and a turn that fails before the agent starts goes through refusing to over, without
 * settling.
 */
type Activity =
  | 'taking'
  | 'savingBase'
  | 'recovering'
  /** The agent works. */
  | 'held'
  | 'checking'
  | 'savingResult'
  /** Looks whether a save that seemed lost has reached the branch. */
  | 'confirming'
  | 'refusing'
  | 'settled'
  | 'retiring'
  | 'over';

export interface TurnState {
  readonly key: TurnKey;
  readonly activity: Activity;
  /** Absent until the checkout is taken, where the project chooses it. */
  readonly checkoutId: string | undefined;
  /**
   * Sent along with the result's save and not with the base's. An adopted turn that was opened
   * without one takes it from the records.
   */
  readonly request: string | undefined;
  readonly branch: string | undefined;
  /** What the agent began with. */
  readonly baseRevisionId: string | undefined;
  /** What the person had changed, if that had to be saved. */
  readonly savedBaseId: string | undefined;
  /** Saved before a restart. */
  readonly foundResultId: string | undefined;
  /** Asked for while something was under way. */
  readonly wish: 'complete' | 'release' | undefined;
  /**
   * Lost saves in a row. The base and the result share this count, so it goes back to 0 once the
   * turn is placed or a result save is refused.
   */
  readonly retries: number;
  /**
   * Unlike the retries, this is never reset, so each refusal reports how often the result has
   * failed in all.
   */
  readonly cutFailures: number;
  /** How many saves it has asked for. */
  readonly cuts: number;
  /**
   * Kept while the lease is being retired, because the reason is told only after that step has
   * ended.
   */
  readonly refusal: { readonly reason: string; readonly code?: string | undefined } | undefined;
}

export type TurnDecision = Decision<TurnState, TurnEffect>;

/** Each retry begins from the head that was in the way. More in a row mean that something else is wrong. */
const maximumRetries = 5;

const movedElsewhere = 'Something else changed this project first.';
const folderGone =
  'The folder that the agent worked in was deleted, so there was nothing left to save.';

/**
 * An adopted turn may have saved something already, so it reads the records instead of taking the
 * checkout again.
 */
export function openTurn(admission: TurnAdmission): TurnDecision {
  const { key, checkoutId, request, isAdopted = false } = admission;
  const state: TurnState = {
    key,
    activity: isAdopted ? 'recovering' : 'taking',
    checkoutId,
    request,
    branch: undefined,
    baseRevisionId: undefined,
    savedBaseId: undefined,
    foundResultId: undefined,
    wish: undefined,
    retries: 0,
    cutFailures: 0,
    cuts: 0,
    refusal: undefined,
  };
  return stay(state, isAdopted ? lookUp(state) : run('takeCheckout', admission));
}

/**
 * The remaining events, after the commands and the step results, are answers to a cut, which the
 * default case takes.
 */
export function decideTurn(state: TurnState, event: TurnEvent): TurnDecision {
  switch (event.type) {
    case 'turnCompleted':
      if (state.activity === 'held') return complete(state);
      // An earlier wish stays, so a completion that comes after an abandonment can't turn the
      // release back into a save.
      return stay({ ...state, wish: state.wish ?? 'complete' });
    case 'turnAbandoned':
      // Abandoning does overwrite an earlier wish to complete. Outside of held it is only noted,
      // and read when the step under way reports back.
      return state.activity === 'held' ? release(state) : stay({ ...state, wish: 'release' });
    case 'acknowledge':
      return acknowledge(state);
    case 'done':
      return finish(state, event);
    case 'failed':
      return fail(state, event);
    default:
      return takeAnswer(state, event);
  }
}

const stay = (state: TurnState, ...effects: readonly TurnEffect[]): TurnDecision => ({
  state,
  effects,
});
const tell = (fact: TurnFact | CutRequest): TurnEffect => ({ type: 'tell', fact });
/**
 * The type parameter ties the input to the chosen step. The cast is needed because the compiler
 * can't match a generic pair to one member of the union.
 */
const run = <Step extends keyof TurnEffects>(
  step: Step,
  input: Parameters<TurnEffects[Step]>[0],
): TurnEffect => ({ type: 'run', step, input }) as TurnEffect;
/**
 * Both recovering and confirming use this lookup, so whoever takes its result must look at the
 * activity to know what was asked.
 */
const lookUp = ({ key, checkoutId = '' }: TurnState) => run('findRecorded', { key, checkoutId });

function finish(state: TurnState, event: StepDone<TurnEffects>): TurnDecision {
  const { key } = state;
  switch (event.step) {
    case 'takeCheckout': {
      const taken = { ...state, ...event.output };
      const { checkoutId } = event.output;
      // The lease is announced before whatever follows, even where the turn is released at once.
      const written = tell({ type: 'leaseWritten', key, checkoutId });
      return then(written, state.wish === 'release' ? release(taken) : cut(taken, 'base'));
    }
    case 'findRecorded': {
      const { result, base, request, branch = state.branch } = event.output;
      // A result in the records means that the save did reach the branch, so the turn ends with it
      // and no second revision is made. This holds even if a release was wished for meanwhile.
      if (state.activity === 'confirming') {
        return result === undefined ? retryResult(state) : finalize({ ...state, branch }, result);
      }
      // What was found is put into the state before hold runs, because a waiting completion then
      // finalizes with that result straight away.
      return hold({
        ...state,
        branch,
        foundResultId: result,
        savedBaseId: base,
        request: state.request ?? request,
      });
    }
    case 'checkResult': {
      const { status, conflictRevisionId: revisionId } = event.output;
      // A conflict ends the turn before the wish is looked at, so it is reported even where a
      // release was asked for.
      if (status === 'conflicted') return settle(state, { type: 'turnConflicted', revisionId });
      if (status === 'gone') return release(state, folderGone);
      return state.wish === 'release' ? release(state) : cut(state, 'result');
    }
    case 'retireLease':
      return retired(state);
  }
}

function fail(state: TurnState, { step, reason, code }: StepFailed<TurnEffects>): TurnDecision {
  switch (step) {
    case 'takeCheckout':
      return refuse(state, { reason, code });
    case 'findRecorded':
      // A lookup that fails counts as one that found nothing: the save is tried again, or the
      // recovered turn goes on as held.
      return state.activity === 'confirming' ? retryResult(state) : hold(state);
    case 'checkResult':
      return refuseCut(state, reason, code);
    case 'retireLease': {
      // A refused turn ends here even if its lease couldn't be retired. Any other goes back to
      // settled, from where it can be acknowledged again.
      if (state.activity === 'refusing') return retired(state);
      const { key } = state;
      return stay(
        { ...state, activity: 'settled' },
        tell({ type: 'acknowledgeRefused', key, reason }),
      );
    }
  }
}

function takeAnswer(state: TurnState, answer: CutAnswer): TurnDecision {
  // The id holds the number of the latest cut, so a late answer to an earlier one changes nothing.
  if (answer.requestId !== cutIdOf(state)) return stay(state);
  switch (state.activity) {
    case 'savingBase':
      return takeBaseAnswer(state, answer);
    case 'savingResult':
      return takeResultAnswer(state, answer);
    default:
      return stay(state);
  }
}

function takeBaseAnswer(state: TurnState, answer: CutAnswer): TurnDecision {
  switch (answer.type) {
    case 'revisionMinted': {
      const { revisionId, branch } = answer;
      // The revision is both where the agent begins and what a release will name as the person's
      // saved work.
      return place({ ...state, baseRevisionId: revisionId, savedBaseId: revisionId, branch });
    }
    case 'nothingToSave':
      return place(state);
    case 'casLost':
      if (state.wish === 'release') return release(state);
      // With a limit of 5, the first save and five retries may lose; the sixth loss in a row
      // refuses the turn.
      return state.retries < maximumRetries
        ? cut({ ...state, retries: state.retries + 1 }, 'base')
        : refuse(state, { reason: movedElsewhere, code: 'BASE_CUT_FAILED' });
    default: {
      if (state.wish === 'release') return release(state);
      return refuse(state, { reason: reasonOf(answer), code: 'BASE_CUT_FAILED' });
    }
  }
}

function takeResultAnswer(state: TurnState, answer: CutAnswer): TurnDecision {
  switch (answer.type) {
    case 'revisionMinted':
      return finalize({ ...state, branch: answer.branch }, answer.revisionId);
    case 'nothingToSave':
      // The agent changed nothing, so the turn is finalized without a revision.
      return finalize(state);
    case 'casLost':
      // The save may have landed although it was reported as lost. The records are read first,
      // since saving again blindly could store the same work twice.
      return stay({ ...state, activity: 'confirming' }, lookUp(state));
    default: {
      const code = answer.type === 'cutFailed' ? answer.code : undefined;
      return state.wish === 'release' ? release(state) : refuseCut(state, reasonOf(answer), code);
    }
  }
}

function reasonOf(answer: CutAnswer): string {
  return answer.type === 'cutFailed' ? answer.reason : 'The save was called off.';
}

/**
 * For cuts = 2 the id ends in ":2". It is worked out from the state each time, so a request and
 * the check of its answer agree as long as the count hasn't moved.
 */
const cutIdOf = ({ key, cuts }: TurnState) => `turn:${attemptIdOf(key)}:${cuts}`;

function cut(before: TurnState, turnCut: TurnCut): TurnDecision {
  const state: TurnState = {
    ...before,
    activity: turnCut === 'base' ? 'savingBase' : 'savingResult',
    cuts: before.cuts + 1,
  };
  const { key, checkoutId, request } = state;
  const turn = { key, turnCut, request: turnCut === 'result' ? request : undefined };
  // Taken from the new state: with the count from before, the id would repeat that of the previous
  // cut.
  const requestId = cutIdOf(state);
  return stay(
    state,
    tell({ type: 'cut', requestId, trigger: 'turn', checkoutId, leaseIds: [], turn }),
  );
}

function place(state: TurnState): TurnDecision {
  // A turn that is to be released is never announced as placed.
  if (state.wish === 'release') return release(state);
  const { key, checkoutId = '', branch, baseRevisionId } = state;
  const placed = tell({ type: 'turnPlaced', key, checkoutId, branch, baseRevisionId });
  // Retries spent on the base must not shorten those of the result. The placing is told before any
  // effect that hold adds.
  return then(placed, hold({ ...state, retries: 0 }));
}

/** The agent works from here on, unless its end was asked for meanwhile. */
function hold(state: TurnState): TurnDecision {
  if (state.wish === 'release') return release(state);
  return state.wish === 'complete' ? complete(state) : stay({ ...state, activity: 'held' });
}

function complete(state: TurnState): TurnDecision {
  const { foundResultId, checkoutId = '' } = state;
  // The result was saved before the restart, so neither a check nor another cut is needed.
  if (foundResultId !== undefined) return finalize(state, foundResultId);
  // The wish is being served now, so it is cleared. One that is set from here on came during the
  // check or the save.
  const checking = { ...state, activity: 'checking', wish: undefined } as const;
  return stay(checking, run('checkResult', { checkoutId }));
}

function retryResult(state: TurnState): TurnDecision {
  if (state.wish === 'release') return release(state);
  return state.retries < maximumRetries
    ? cut({ ...state, retries: state.retries + 1 }, 'result')
    : refuseCut(state, movedElsewhere, 'CAS_LOST');
}

/** The agent's work is still there, and can be saved later. */
function refuseCut(before: TurnState, reason: string, code?: string): TurnDecision {
  // Going back to held lets a later completion start over, with a full set of retries.
  const cutFailures = before.cutFailures + 1;
  const { key } = before;
  return stay(
    { ...before, activity: 'held', wish: undefined, retries: 0, cutFailures },
    tell({ type: 'turnCutRefused', key, reason, code, cutFailures }),
  );
}

/** It never began to work. Its lease may be written already. */
function refuse(state: TurnState, refusal: NonNullable<TurnState['refusal']>): TurnDecision {
  const { key } = state;
  // This skips settled, so no acknowledgement is awaited; the refusal is told once the lease step
  // ends, whether it succeeds or not.
  return stay({ ...state, activity: 'refusing', refusal }, run('retireLease', { key }));
}

/**
 * Being conditional, the type applies to each announcement by itself. A plain Omit on the union
 * would keep only the fields that all of them share.
 */
type Outcome<Announcement> = Announcement extends TurnAnnouncement
  ? Omit<Announcement, keyof TurnKey | 'checkoutId'>
  : never;

function finalize(state: TurnState, revisionId?: string): TurnDecision {
  const { branch, key } = state;
  return settle(state, { type: 'turnFinalized', revisionId, branch, runIds: [key.runId] });
}

function release(state: TurnState, reason?: string): TurnDecision {
  // The revision named here is the person's saved base, not work of the agent. It is undefined
  // where none had to be saved.
  return settle(state, { type: 'turnReleased', revisionId: state.savedBaseId, reason });
}

function settle(state: TurnState, outcome: Outcome<TurnAnnouncement>): TurnDecision {
  const { key, checkoutId = '' } = state;
  const announcement = { ...key, checkoutId, ...outcome };
  return stay({ ...state, activity: 'settled' }, tell({ type: 'turnSettled', key, announcement }));
}

/**
 * The lease is kept until the outcome has been acknowledged, so retiring starts from settled
 * alone.
 */
function acknowledge(state: TurnState): TurnDecision {
  const { key, activity } = state;
  if (activity === 'settled') {
    return stay({ ...state, activity: 'retiring' }, run('retireLease', { key }));
  }
  // A repeated acknowledgement is ignored while the lease is being retired, so the step doesn't
  // run twice.
  if (activity === 'retiring') return stay(state);
  const reason = 'Its files are not saved yet.';
  return stay(state, tell({ type: 'acknowledgeRefused', key, reason }));
}

function retired(state: TurnState): TurnDecision {
  const { key, refusal } = state;
  const fact: TurnFact = refusal
    ? { type: 'turnRefused', key, ...refusal }
    : { type: 'turnRetired', key };
  return stay({ ...state, activity: 'over' }, tell(fact));
}

/**
 * Puts the effect in front, so it comes before those that the decision already holds.
 */
function then(effect: TurnEffect, { state, effects }: TurnDecision): TurnDecision {
  return { state, effects: [effect, ...effects] };
}
