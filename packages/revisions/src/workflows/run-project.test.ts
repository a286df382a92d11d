/*
 * Checks that stopping a project settles whoever still waits for an answer, with a time limit or
 * without.
 */
import { expect, test } from 'vitest';
import type { ProjectEffects } from './effects.ts';
import { askToRemoveCheckout } from './remove-checkout.ts';
import { runProject } from './run-project.ts';

test('a project that stops leaves nobody waiting', async () => {
  // The proxy gives a function for whatever step is looked up, so no step has to be named here.
  const effects = new Proxy({}, { get: () => () => new Promise(() => undefined) }); // nothing ever ends
  const project = runProject('p', effects as ProjectEffects, {});
  const waiting = [
    askToRemoveCheckout(project, { checkoutId: 'branch' }),
    project.ask({ type: 'conflictsChanged' }, () => undefined, { within: 60_000 }),
  ];
  project.stop();
  expect(await Promise.all(waiting)).toEqual(['The project was closed.', undefined]);
  expect(project.facts.size).toBe(0);
});
