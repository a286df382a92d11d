/*
 * Gives an agent's run a checkout to work in, judges the state it leaves, finds the revisions
 * recorded for it and ends its hold. A lease ties the run to the checkout: taking one writes it,
 * the lookup of recorded revisions reads the request back from it, and retiring removes it.
 * Several runs may hold leases on the same checkout, so the tracking of agent steps begins with
 * the first of them and is dropped with the last. Facts about the files come from the port at each
 * call, and nothing is remembered here between calls.
 */
import { CodedError } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';
import type { GitOperationInProgress, RevisionPort } from '../contract/port.ts';
import type { RevisionProvenance, TurnCut } from '../contract/provenance.ts';
import { placeOf, rootOf } from '../saving/places.ts';
import type { TurnEffects } from '../workflows/effects.ts';
import type { AgentSteps } from './agent-steps.ts';
import type { AgentsEdits } from './agents-edits.ts';
import type { Fences } from './fences.ts';
import type { Leases } from './leases.ts';

export interface TurnEffectsOptions {
  readonly port: Pick<RevisionPort, 'listWorktrees' | 'gitOperation' | 'readRevision' | 'log'>;
  readonly leases: Leases;
  readonly withFence: Fences;
  readonly agentSteps: Pick<AgentSteps, 'begin' | 'forget' | 'joinOutside'>;
  readonly agentsEdits: Pick<AgentsEdits, 'forget'>;
  /** Names this host as the owner of the leases that it writes. */
  readonly runMark: string;
}

/** How far back a turn's revisions are looked for. People rarely save more often while an agent works. */
const maximumRevisionsSince = 500;

/** Gives checkouts to the turns of agents. */
export function createTurnEffects(options: TurnEffectsOptions): TurnEffects {
  const { port, leases, withFence, agentSteps, agentsEdits, runMark } = options;
  return {
    async takeCheckout({ key, checkoutId, branch: wanted, request, isOutside }) {
      // Without a checkout id the live checkout is meant. With one, only that checkout will do,
      // and there is no falling back to the live one.
      const find = async () => {
        const place = (await port.listWorktrees()).find(({ id, kind }) =>
          checkoutId === undefined ? kind === 'live' : id === checkoutId,
        );
        if (place) return place;
        const reason = 'That chat is working in files this project does not have open.';
        throw new CodedError('CHECKOUT_UNKNOWN', reason);
      };
      // Whoever replaces the files of a checkout has this fence too, and looks for leases.
      return withFence((await find()).id, async () => {
        // Looked up again because the wait for the fence may have been long: the checkout can have
        // been closed, switched to another branch or moved to a new head. The first lookup serves
        // only to name the fence.
        const place = await find();
        const { id, branch, baseRevisionId } = place;
        // A caller that names no branch takes whichever is open, even none.
        if (wanted !== undefined && branch !== wanted) {
          const reason = `The files of ${wanted} are no longer open here.`;
          throw new CodedError('CHECKOUT_LEFT', reason);
        }
        const operation = await port.gitOperation(rootOf(place));
        // A locked checkout is let through, while every other operation in progress refuses the
        // turn before anything is written.
        if (operation && operation.kind !== 'locked') throw underWay(operation);
        // The run's own lease doesn't count, so a later attempt with the same run id isn't taken
        // for a second run.
        const isShared = (await leases.readLeases()).some(
          (lease) => lease.checkoutId === id && lease.runId !== key.runId,
        );
        if (!isShared) await agentSteps.begin(id, isOutside);
        else if (isOutside) agentSteps.joinOutside(id);
        // Written after all the checks, so a refused turn leaves no lease behind. The head noted
        // here is the one found under the fence.
        await leases.writeLease({
          ...key,
          checkoutId: id,
          startedAt: Date.now(),
          holder: runMark,
          ...(baseRevisionId !== undefined && { headRevisionId: baseRevisionId }),
          ...(request !== undefined && { request }),
          ...(isOutside && { isWide: true }),
        });
        return { checkoutId: id, branch, baseRevisionId };
      });
    },

    // A checkout that is no longer listed is an answer here, not an error. One without a head, or
    // whose head can't be read, counts as ready, because only a receipt marked as conflicted says
    // otherwise.
    async checkResult({ checkoutId }) {
      const place = (await port.listWorktrees()).find(({ id }) => id === checkoutId);
      if (!place) return { status: 'gone' };
      const { baseRevisionId } = place;
      const head =
        baseRevisionId === undefined ? undefined : await port.readRevision(baseRevisionId);
      return head?.receipt.conflicted
        ? { status: 'conflicted', conflictRevisionId: head.id }
        : { status: 'ready' };
    },

    // Searches back from the present head for what this very attempt has recorded. A missing lease
    // costs only the request, and a checkout without a head gives no revisions. Each field is left
    // out when there is nothing to put in it.
    async findRecorded({ key, checkoutId }) {
      const lease = (await leases.readLeases()).find(({ runId }) => runId === key.runId);
      const { baseRevisionId, branch } = await placeOf(port, checkoutId);
      const revisions =
        baseRevisionId === undefined
          ? []
          : await port.log({ heads: [baseRevisionId], limit: maximumRevisionsSince });
      const recorded = (turnCut: TurnCut) =>
        revisions.find(({ provenance }) => {
          const of = provenance as Partial<RevisionProvenance>;
          // The attempt must match as well as the run: with attempt 2 asked for, a result of
          // attempt 1 isn't found.
          return of.runId === key.runId && of.attempt === key.attempt && of.turnCut === turnCut;
        })?.id;
      const result = recorded('result');
      const base = recorded('base');
      return {
        ...(result !== undefined && { result }),
        ...(base !== undefined && { base }),
        ...(branch !== undefined && { branch }),
        ...(lease?.request !== undefined && { request: lease.request }),
      };
    },

    async retireLease({ key }) {
      // Read before the lease is retired, since afterwards nothing would tell which checkout the
      // run had.
      const before = await leases.readLeases();
      await leases.retireLease(key);
      agentsEdits.forget(key.runId);
      const ended = before.find(({ runId }) => runId === key.runId)?.checkoutId;
      // With runs r1 and r2 on one checkout, retiring r1 finds r2 and keeps the steps. Retiring r2
      // later finds no other run and forgets them.
      const isFree = !before.some((one) => one.checkoutId === ended && one.runId !== key.runId);
      if (ended !== undefined && isFree) await agentSteps.forget(ended);
    },
  };
}

/**
 * The type asks for a reason for each kind, so a new kind won't compile without one. That is why
 * "locked" has an entry although takeCheckout lets it pass.
 */
const reasons: Readonly<Record<GitOperationInProgress['kind'], string>> = {
  rebase: 'A rebase is under way in Git.',
  merge: 'A merge is under way in Git.',
  cherryPick: 'A cherry-pick is under way in Git.',
  revert: 'A revert is under way in Git.',
  detached: 'Git has these files on no branch.',
  locked: 'Git has these files on no branch.',
  sparse: 'Only a part of the files is checked out. Run “git sparse-checkout disable” first.',
};

function underWay({ kind }: GitOperationInProgress): RevisionPortError {
  return new RevisionPortError('CHECKOUT_CONFLICT', reasons[kind]);
}
