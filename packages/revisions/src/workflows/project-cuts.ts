// Which checkout saves, and who hears what became of it.

import type { CutAnswer, CutRequest } from './facts.ts';
import { emit, send, type ProjectEffect, type ProjectState } from './project-state.ts';
import { attemptIdOf } from './turn-keys.ts';

export const heldByAgent = 'An agent is working in these files. Wait until it is done, or stop it.';

export function routeCut(state: ProjectState, request: CutRequest): readonly ProjectEffect[] {
  const { checkoutId = '', trigger, requestId, turn } = request;
  const answer = { type: 'cutFailed', checkoutId, trigger, requestId, turn } as const;
  const checkout = state.checkouts.find(({ id }) => id === checkoutId);
  if (!checkout) {
    const reason = `This project has no checkout ${checkoutId || '(none named)'}.`;
    return answerCut({ ...answer, reason, code: 'CHECKOUT_UNKNOWN' });
  }
  const isHeld = !turn && checkout.leaseRunIds.length > 0;
  // The turn saves what is there. Asking again and again would only read the files for nothing.
  if (isHeld && trigger === 'idle') return answerCut({ ...answer, type: 'nothingToSave' });
  if (isHeld && trigger === 'restore') {
    return [send('restore', { ...answer, reason: heldByAgent, code: 'LEASE_UNAVAILABLE' })];
  }
  const message = turn ? { ...request, leaseIds: checkout.leaseRunIds } : request;
  return [{ type: 'send', to: 'checkout', id: checkoutId, message }];
}

/** Everybody who may have asked hears it, and knows by the id whether it is theirs. */
export function answerCut(answer: CutAnswer): readonly ProjectEffect[] {
  const { turn } = answer;
  const effects: ProjectEffect[] = turn
    ? [{ type: 'send', to: 'turn', id: attemptIdOf(turn.key), message: answer }]
    : [send('branch', answer), send('restore', answer)];
  if (!turn || answer.type === 'revisionMinted') effects.push(emit(answer), send('sync', answer));
  return effects;
}
