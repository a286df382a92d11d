// Who waits for the files of a checkout to be saved. Saves that nobody's work depends on are taken together.

import type { CutTrigger } from '../contract/provenance.ts';
import type { CutAnswer, CutOfTurn, CutRequest } from './facts.ts';

interface Requester {
  readonly trigger: CutTrigger;
  readonly requestId: string;
  readonly isAwaited: boolean;
}

export interface QueuedCut {
  readonly trigger: CutTrigger;
  /** Everybody who gets an answer. Whoever gave no id gets none of their own. */
  readonly requesters: readonly Requester[];
  readonly leaseIds: readonly string[];
  readonly turn?: CutOfTurn | undefined;
}

const MAX_QUEUED = 16;

/** From the least to the most that a person would want to know of. */
const ambientTriggers: readonly CutTrigger[] = ['idle', 'hidden', 'close', 'save'];

function isAmbientCut({ trigger, turn }: QueuedCut): boolean {
  return !turn && ambientTriggers.includes(trigger);
}

/** Whoever leaves a checkout doesn't wait for what is under way in a terminal. */
export function isLeavingCut({ trigger }: Pick<QueuedCut, 'trigger'>): boolean {
  return trigger === 'close' || trigger === 'hidden' || trigger === 'switch';
}

export function queuedCutOf(request: Omit<CutRequest, 'type' | 'checkoutId'>): QueuedCut {
  const { trigger, requestId, leaseIds, turn, isAwaited = trigger === 'restore' } = request;
  const requesters = requestId === undefined ? [] : [{ trigger, requestId, isAwaited }];
  return { trigger, requesters, leaseIds, turn };
}

/** Returns nothing when there is no more room. */
export function queueCut(
  queue: readonly QueuedCut[],
  cut: QueuedCut,
): readonly QueuedCut[] | undefined {
  const last = queue.at(-1);
  if (last && isAmbientCut(last) && isAmbientCut(cut)) {
    const rank = ({ trigger }: QueuedCut) => ambientTriggers.indexOf(trigger);
    const { trigger } = rank(cut) >= rank(last) ? cut : last;
    const requesters = [...last.requesters, ...cut.requesters];
    return [...queue.slice(0, -1), { trigger, requesters, leaseIds: cut.leaseIds }];
  }
  return queue.length < MAX_QUEUED ? [...queue, cut] : undefined;
}

/** Returns nothing when the request isn't waiting any more. */
export function cancelCut(queue: readonly QueuedCut[], requestId: string) {
  const isAsker = (requester: { readonly requestId: string }) => requester.requestId === requestId;
  const cut = queue.find(({ requesters }) => requesters.some(isAsker));
  if (!cut) return undefined;
  const requesters = cut.requesters.filter((requester) => !isAsker(requester));
  const rest = requesters.length > 0 ? [{ ...cut, requesters }] : [];
  return { cut, queue: queue.flatMap((one) => (one === cut ? rest : [one])) };
}

/** Parts those who give up waiting from those who wait for as long as it takes. */
export function partImpatient(queue: readonly QueuedCut[]) {
  const impatient: QueuedCut[] = [];
  const patient = queue.flatMap((cut) => {
    const leaving = cut.requesters.filter(({ isAwaited }) => isAwaited);
    if (leaving.length === 0) return cut;
    impatient.push({ ...cut, requesters: leaving });
    const requesters = cut.requesters.filter(({ isAwaited }) => !isAwaited);
    return requesters.length > 0 ? { ...cut, requesters } : [];
  });
  return { impatient, patient };
}

type Distribute<Answer> = Answer extends CutAnswer
  ? Omit<Answer, 'checkoutId' | 'trigger' | 'requestId' | 'turn'>
  : never;

export type CutOutcome = Distribute<Exclude<CutAnswer, { readonly type: 'cutCancelled' }>>;

/** One answer for each asker, in the order they asked. */
export function answersTo(cut: QueuedCut, checkoutId: string, outcome: CutOutcome): CutAnswer[] {
  const { turn } = cut;
  const askers: readonly Partial<Requester>[] = cut.requesters.length > 0 ? cut.requesters : [{}];
  return askers.map(({ trigger = cut.trigger, requestId }) => ({
    ...outcome,
    checkoutId,
    trigger,
    ...(requestId !== undefined && { requestId }),
    ...(turn && { turn }),
  }));
}
