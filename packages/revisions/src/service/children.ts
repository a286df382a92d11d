import { createCheckoutEffects } from '../actors/checkouts.ts';
import { createRegistryEffects } from '../actors/registry.ts';
import { decideCheckout, openCheckout } from '../workflows/checkout.ts';
import { decideRegistry, openRegistry } from '../workflows/checkouts.ts';
import { runMachine } from '../workflows/machine.ts';
import type { ProjectChildren } from '../workflows/run-project.ts';
import type { RevisionActors } from './actors.ts';

/** The machines that a project has, each with its effects. */
export function openChildren(actors: RevisionActors): ProjectChildren {
  const checkoutEffects = createCheckoutEffects(actors);
  const registryEffects = createRegistryEffects(actors);
  return {
    checkouts: (tell) =>
      runMachine({
        opening: openRegistry(),
        decide: decideRegistry,
        steps: registryEffects,
        perform: ({ fact }) => tell(fact),
      }),
    checkout: (tell, { checkoutId }) =>
      runMachine({
        opening: openCheckout(checkoutId),
        decide: decideCheckout,
        steps: checkoutEffects,
        perform: ({ fact }) => tell(fact),
      }),
  };
}
