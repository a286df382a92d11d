// Which checkout the person looks at.

import { liveCheckoutId } from '../git/checkouts.ts';
import type { CheckoutRecord } from './facts.ts';
import { heldByAgent } from './project-cuts.ts';
import { emit, send, stay, type ProjectDecision, type ProjectState } from './project-state.ts';

/** The checkout's record with what it told last laid over it. */
export function viewOf(state: ProjectState, checkout: CheckoutRecord): CheckoutRecord {
  const report = state.reports.get(checkout.id);
  if (!report) return checkout;
  const { branch, headRevisionId, headTreeId } = report;
  return { ...checkout, branch, headRevisionId, headTreeId };
}

/** Until the checkouts are known, the person looks at the project folder. */
export function shownCheckoutIdOf({
  selectedCheckoutId = liveCheckoutId,
}: Pick<ProjectState, 'selectedCheckoutId'>): string {
  return selectedCheckoutId;
}

export function selectedViewOf(state: ProjectState): CheckoutRecord | undefined {
  const checkout = state.checkouts.find(({ id }) => id === state.selectedCheckoutId);
  return checkout && viewOf(state, checkout);
}

export function pinTo(state: ProjectState, checkoutId: string): ProjectDecision {
  const isKnown = state.checkouts.some(({ id }) => id === checkoutId);
  if (state.registrySettled && !isKnown) return stay(state);
  return stay({ ...state, selectedCheckoutId: checkoutId, follow: 'pinned' });
}

/** Looks at the branch's own folder, or has the project folder take its files. */
export function switchTo(
  state: ProjectState,
  { requestId, branch }: { readonly requestId: string; readonly branch: string },
): ProjectDecision {
  const from = selectedViewOf(state)?.branch;
  const resolved = { type: 'switchResolved', requestId, branch, from } as const;
  const there = state.checkouts.find((checkout) => viewOf(state, checkout).branch === branch);
  if (there?.kind === 'linked' && there.leaseRunIds.length > 0) {
    // The person only looks at what the agent does, and their own files stay selected.
    return stay(state, emit({ ...resolved, mode: 'reroot', checkoutId: there.id }));
  }
  if (there) {
    const { id: checkoutId } = there;
    return stay(pinTo(state, checkoutId).state, emit({ ...resolved, mode: 'reroot', checkoutId }));
  }

  const live = state.checkouts.find(({ kind }) => kind === 'live');
  if (!live || live.leaseRunIds.length > 0) {
    const reason = live ? heldByAgent : 'This project has no files open to move.';
    return stay(state, emit({ type: 'switchRefused', requestId, branch, reason }));
  }
  const { id: checkoutId } = live;
  return stay(
    pinTo(state, checkoutId).state,
    emit({ ...resolved, mode: 'applyToLive', checkoutId }),
    send('branch', { type: 'switch', requestId, branch, checkoutId, from }),
  );
}
