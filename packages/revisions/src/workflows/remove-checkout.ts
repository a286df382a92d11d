/*
 * Asks a project to remove a checkout and waits for the fact that carries the same request ID:
 * undefined means it was removed, a string is the reason why not.
 */
import { randomUuid } from '@zorlen/core';
import type { RunningProject } from './run-project.ts';

export interface CheckoutRemoval {
  readonly checkoutId: string;
  readonly requestId?: string;
}

/** Puts the folder of a branch away. Gives the reason if that can't be done. */
export async function askToRemoveCheckout(
  project: Pick<RunningProject, 'ask'>,
  { checkoutId, requestId = randomUuid() }: CheckoutRemoval,
): Promise<string | undefined> {
  const answer = await project.ask({ type: 'removeCheckout', requestId, checkoutId }, (fact) => {
    const isAnswer = fact.type === 'checkoutRemoved' || fact.type === 'checkoutFailed';
    // Other removals may be answered meanwhile, so their facts are passed over.
    return isAnswer && fact.requestId === requestId ? fact : undefined;
  });
  if (!answer) return 'The project was closed.';
  return answer.type === 'checkoutFailed' ? answer.reason : undefined;
}
