// The agents' turns that hold checkouts of the project.

import type { TurnKey } from '@zorlen/types';
import type {
  CheckoutRecord,
  TurnAdmission,
  TurnAnnouncement,
  TurnCommand,
  TurnFact,
} from './facts.ts';
import {
  emit,
  send,
  stay,
  type ProjectDecision,
  type ProjectEffect,
  type ProjectState,
} from './project-state.ts';
import { attemptIdOf } from './turn-keys.ts';

/** What is known of an attempt that isn't over. */
export interface ProjectTurn {
  readonly key: TurnKey;
  readonly checkoutId?: string | undefined;
  readonly isPlaced: boolean;
  /** It waits for the end of a restore, and has no machine yet. */
  readonly heldBack?: TurnAdmission | undefined;
  /** How it ended. It stays until that is acknowledged. */
  readonly announcement?: TurnAnnouncement;
}

/**
 * Admitting an attempt again opens no second machine, and repeats `turnPlaced` only if the attempt
 * was placed already. While one attempt of a run is in the map, another attempt of that run is
 * refused and leaves the state as it was.
 */
export function admitTurn(state: ProjectState, admission: TurnAdmission): ProjectDecision {
  const { key, checkoutId, isAdopted = false } = admission;
  const id = attemptIdOf(key);
  const known = state.turns.get(id);
  if (known) return stay(state, ...(known.isPlaced ? [placed(known)] : []));
  if (state.turns.values().some((turn) => turn.key.runId === key.runId)) {
    const reason = 'Another attempt of this run already holds its lease.';
    return stay(state, emit({ type: 'turnRefused', key, code: 'TURN_ALREADY_LEASED', reason }));
  }
  // An adopted turn counts as placed from the start, so it skips the wait for a restore and is
  // announced right after its machine opens.
  const turn = { key, checkoutId, isPlaced: isAdopted };
  // Otherwise the agent would find the files half as they were, or be in the restore's way.
  const isHeldBack = !isAdopted && isRestoring(state, checkoutId);
  if (isHeldBack) return stay(withTurn(state, { ...turn, heldBack: admission }));
  return stay(
    withTurn(state, turn),
    { type: 'open', child: 'turn', id, subject: admission },
    ...(isAdopted ? [placed(turn)] : []),
  );
}

function isRestoring(state: ProjectState, checkoutId: string | undefined): boolean {
  // A turn that names no checkout is matched against the project folder, so a restore there holds
  // it back, while a turn in another checkout begins at once.
  const isIt = ({ id, kind }: CheckoutRecord) =>
    checkoutId === undefined ? kind === 'live' : id === checkoutId;
  const checkout = state.checkouts.find(isIt);
  return state.facets.restore.busy && checkout?.id === state.restoringCheckoutId;
}

/** Once a restore is over, the agents that waited for it begin, in their order. */
export function admitHeldBack(state: ProjectState): ProjectDecision {
  if (state.facets.restore.busy) return stay(state);
  const waiting = [...state.turns.values()].filter(({ heldBack }) => heldBack);
  // Clearing `heldBack` marks the machine as opened, so that `passToTurn` sends later commands to
  // it. `waiting` still has the old entries, whose admissions become the subjects below.
  const turns = new Map(state.turns);
  for (const turn of waiting) turns.set(attemptIdOf(turn.key), { ...turn, heldBack: undefined });
  return stay(
    waiting.length > 0 ? { ...state, turns } : state,
    ...waiting.map(({ key, heldBack }) => {
      const id = attemptIdOf(key);
      return { type: 'open', child: 'turn', id, subject: heldBack! } as const;
    }),
  );
}

function placed({ key, checkoutId = '' }: ProjectTurn): ProjectEffect {
  return emit({ type: 'turnPlaced', key, checkoutId });
}

/**
 * Only the type goes on, since the id already picks the attempt's machine. A held-back attempt has
 * no machine to tell, so it is removed and refused here.
 */
export function passToTurn(state: ProjectState, { type, key }: TurnCommand): ProjectDecision {
  const id = attemptIdOf(key);
  // Its machine ended with an earlier host.
  const isGone = type === 'acknowledge' && !state.turns.has(id);
  if (isGone) return stay(state, send('checkouts', { type: 'turnEnded', key }));
  if (state.turns.get(id)?.heldBack) {
    const reason = 'The turn was abandoned before it was placed.';
    return stay(withoutTurn(state, id), emit({ type: 'turnRefused', key, reason }));
  }
  return stay(state, { type: 'send', to: 'turn', id, message: { type } });
}

/**
 * Keeps the map in step with what the turns' machines tell. A fact about an attempt that isn't in
 * the map is dropped, so nothing more is emitted once an attempt was refused or retired.
 */
export function noteTurn(state: ProjectState, fact: TurnFact): ProjectDecision {
  const { key } = fact;
  const id = attemptIdOf(key);
  const turn = state.turns.get(id);
  if (!turn) return stay(state);
  switch (fact.type) {
    // The checkout may become known only here, if the admission named none. It is kept for a
    // repeated `turnPlaced`.
    case 'leaseWritten': {
      const { checkoutId } = fact;
      const message = { type: 'leaseWritten', key, checkoutId } as const;
      return stay(withTurn(state, { ...turn, checkoutId }), send('checkouts', message));
    }
    case 'turnPlaced':
      // From now on, admitting the attempt again is answered with `turnPlaced`.
      return stay(withTurn(state, { ...turn, isPlaced: true }), emit(fact));
    case 'turnSettled': {
      const { announcement } = fact;
      // The attempt stays in the map, so another attempt of the same run is still refused.
      return stay(withTurn(state, { ...turn, announcement }), emit(fact));
    }
    case 'turnRefused':
    case 'turnRetired': {
      // With the attempt out of the map, its run can be admitted again.
      return stay(
        withoutTurn(state, id),
        { type: 'close', child: 'turn', id },
        send('checkouts', { type: 'turnEnded', key }),
        emit(fact),
      );
    }
    case 'turnCutRefused':
    case 'acknowledgeRefused':
      return stay(state, emit(fact));
  }
}

function withoutTurn(state: ProjectState, id: string): ProjectState {
  const turns = new Map(state.turns);
  turns.delete(id);
  return { ...state, turns };
}

/**
 * Copies the map, so that earlier states stay as they were. An attempt already there keeps its
 * place, and `admitHeldBack` opens the machines in that order.
 */
function withTurn(state: ProjectState, turn: ProjectTurn): ProjectState {
  return { ...state, turns: new Map(state.turns).set(attemptIdOf(turn.key), turn) };
}
