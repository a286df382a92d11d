/*
 * Builds the state machines of a project, with one starter for each kind of work. The effects are
 * made once, up front, and a starter hands them to runMachine together with a fresh opening state
 * and the decide function of its workflow. Machines of one kind thus share their effects but not
 * their opening state. What a machine performs carries a fact, and the starter passes that fact to
 * the tell function it was given.
 */
import { runMachine } from '@zorlen/core';
import { createBackupEffects } from '../actors/backup.ts';
import { createBranchEffects, createMerge } from '../actors/branches.ts';
import { createCheckoutEffects } from '../actors/checkouts.ts';
import { createResolutionEffects } from '../actors/choices.ts';
import { withReasons } from '../actors/failures.ts';
import { createRegistryEffects } from '../actors/registry.ts';
import { createPublishEffects, createRemoteEffects } from '../actors/remotes.ts';
import { createRestoreEffects } from '../actors/restores.ts';
import { createTurnEffects } from '../actors/turns.ts';
import { decideBranch, openBranch } from '../workflows/branch.ts';
import { decideCheckout, openCheckout } from '../workflows/checkout.ts';
import { decideRegistry, openRegistry } from '../workflows/checkouts.ts';
import { decidePublish, openPublish } from '../workflows/publish.ts';
import { decideRemote, openRemote } from '../workflows/remote.ts';
import { decideResolution, openResolution } from '../workflows/resolution.ts';
import { decideRestore, openRestore } from '../workflows/restore.ts';
import { decideSync, openSync } from '../workflows/sync.ts';
import { decideTurn, openTurn } from '../workflows/turn.ts';
import type { ProjectChildren } from '../workflows/run-project.ts';
import type { RunMarks } from '../actors/run-marks.ts';
import type { RevisionActors } from './actors.ts';
import type { SyncAttempts } from './sync-attempts.ts';

/** The machines that a project has, each with its effects. */
export function openChildren(
  actors: RevisionActors & { readonly syncAttempts: SyncAttempts },
  { mark }: RunMarks,
): ProjectChildren {
  // Only these effects are wrapped in withReasons here, which also gets the project's warn.
  const checkoutEffects = withReasons(createCheckoutEffects(actors), actors.warn);
  const registryEffects = createRegistryEffects(actors);
  const branchEffects = createBranchEffects(actors);
  const restoreEffects = createRestoreEffects(actors);
  const resolutionEffects = createResolutionEffects(actors);
  // The mark arrives beside the actors as an argument of its own, so it is added to them under the
  // name that the turn effects read.
  const turnEffects = createTurnEffects({ ...actors, runMark: mark });
  // The backup effects get a merge built from the same actors, so a sync can merge without going
  // through the branch machine. The machine below runs what observe returns, which is how
  // syncAttempts gets to follow it.
  const syncEffects = actors.syncAttempts.observe(
    createBackupEffects({ ...actors, merge: createMerge(actors) }),
  );
  const remoteEffects = createRemoteEffects(actors);
  const publishEffects = createPublishEffects(actors);
  return {
    // The opening state is made inside the starter, so a second call begins anew and not where the
    // first machine stands.
    sync: (tell) =>
      runMachine({
        opening: openSync(),
        decide: decideSync,
        steps: syncEffects,
        // The fact is unwrapped here, so the project hears the plain fact and not the object
        // around it. The other starters do the same.
        perform: ({ fact }) => tell(fact),
      }),
    remote: (tell) =>
      runMachine({
        opening: openRemote(),
        decide: decideRemote,
        steps: remoteEffects,
        perform: ({ fact }) => tell(fact),
      }),
    publish: (tell) =>
      runMachine({
        opening: openPublish(),
        decide: decidePublish,
        steps: publishEffects,
        perform: ({ fact }) => tell(fact),
      }),
    checkouts: (tell) =>
      runMachine({
        opening: openRegistry(),
        decide: decideRegistry,
        steps: registryEffects,
        perform: ({ fact }) => tell(fact),
      }),
    // The id goes into the opening state and not into the effects, so machines for several
    // checkouts can use the same checkoutEffects.
    checkout: (tell, { checkoutId }) =>
      runMachine({
        opening: openCheckout(checkoutId),
        decide: decideCheckout,
        steps: checkoutEffects,
        perform: ({ fact }) => tell(fact),
      }),
    branch: (tell) =>
      runMachine({
        opening: openBranch(),
        decide: decideBranch,
        steps: branchEffects,
        perform: ({ fact }) => tell(fact),
      }),
    restore: (tell) =>
      runMachine({
        opening: openRestore(),
        decide: decideRestore,
        steps: restoreEffects,
        perform: ({ fact }) => tell(fact),
      }),
    // The conflict is there from the opening state on, so decideResolution needs no first event to
    // learn of it.
    resolution: (tell, conflict) =>
      runMachine({
        opening: openResolution(conflict),
        decide: decideResolution,
        steps: resolutionEffects,
        perform: ({ fact }) => tell(fact),
      }),
    // The admission belongs to one turn and enters through its opening state, while the run mark
    // sits in the effects that turns share.
    turn: (tell, admission) =>
      runMachine({
        opening: openTurn(admission),
        decide: decideTurn,
        steps: turnEffects,
        perform: ({ fact }) => tell(fact),
      }),
  };
}
