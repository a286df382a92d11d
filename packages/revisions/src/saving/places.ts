import { RevisionPortError } from '../contract/errors.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';

export async function placeOf(
  port: Pick<RevisionPort, 'listWorktrees'>,
  checkoutId: string,
): Promise<CheckoutPlace> {
  const place = (await port.listWorktrees()).find(({ id }) => id === checkoutId);
  if (place) return place;
  throw new RevisionPortError('CHECKOUT_CONFLICT', `No checkout is registered as ${checkoutId}.`);
}

/** How Git's commands are told the checkout: the project folder goes without saying. */
export function rootOf({ kind, root }: Pick<CheckoutPlace, 'kind' | 'root'>): string | undefined {
  return kind === 'live' ? undefined : root;
}
