// The way of the agent host to a project's revisions. It places each attempt of a turn on a checkout, takes the files
// away from the agent when it has ended, and tells how they were saved until that is written into the chat.

import { CodedError, messageOf } from '@zorlen/core';
import type {
  HeldTurn,
  PlacementAnswer,
  PlacementRefusal,
  TurnKey,
  TurnPlacementPort,
} from '@zorlen/types';
import type { EndStep, FileStep } from '../actors/agent-steps.ts';
import type { ChatSharing } from '../actors/chat-sharing.ts';
import type { NotedSteps, TurnExecutions } from '../actors/executions.ts';
import type { Leases } from '../actors/leases.ts';
import type { RunMarks } from '../actors/run-marks.ts';
import type { TurnAdmission, TurnFact } from '../workflows/facts.ts';
import type { EmittedFact, ProjectEvent } from '../workflows/project-state.ts';
import { askToRemoveCheckout } from '../workflows/remove-checkout.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import { attemptIdOf } from '../workflows/turn-keys.ts';
import { admitCodeOf, admitMessage, type PlaceIntent } from './admission.ts';
import { createHolderWatches } from './holder-watches.ts';
import { createSettlementFeed } from './settlement-feed.ts';
import type { SettlementRowOptions } from './settlements.ts';
import { createWorkplaces, type TurnWorkplaces, type WorkplacesOptions } from './workplaces.ts';

/** Somebody may switch branches just then, and just as a folder is made for this one. */
const longestSearch = 5; // places

export interface TurnPlacementPortOptions<Tools> extends SettlementRowOptions {
  readonly project: Pick<RunningProject, 'ask' | 'state' | 'send' | 'facts'>;
  readonly leases: Leases;
  readonly marks: Pick<RunMarks, 'isFree'>;
  readonly executions: Pick<TurnExecutions, 'close'> & NotedSteps;
  readonly agentsEdits: WorkplacesOptions<Tools>['agentsEdits'];
  readonly placeIntent: PlaceIntent;
  readonly sharing: ChatSharing;
  readonly workplaces: TurnWorkplaces<Tools>;
  /** Tells what a tool does in a checkout from what the person does there. */
  readonly beginStep: (checkoutId: string, step?: FileStep) => Promise<EndStep>;
  /** No operation is answered any more once it aborts. */
  readonly signal: AbortSignal;
}

/**
 * What is particular to a refusal; the request's id and the status are added in one place, by
 * answer.
 */
type Refusal = Omit<PlacementRefusal, 'requestId' | 'status'>;

/**
 * Given once the signal has aborted, whatever the request was.
 */
const fenced: Refusal = {
  code: 'SESSION_FENCED',
  message:
    'This placement session was replaced by a newer one; send requests to the newer session.',
};
const heldElsewhere: Refusal = {
  code: 'TURN_ALREADY_LEASED',
  message:
    'This run still holds another attempt; this attempt can be placed once that one settles.',
};

export function createTurnPlacementPort<Tools>(
  options: TurnPlacementPortOptions<Tools>,
): TurnPlacementPort<Tools> {
  const { project, leases, marks, executions, sharing, signal } = options;
  const feed = createSettlementFeed(options);
  // Tells the feed of changes in a checkout, so that listeners hear of them beside the
  // settlements.
  const workplaces = createWorkplaces({
    ...options,
    changed: (key, checkoutId) => feed.announce({ kind: 'changed', key, checkoutId }),
  });
  // Turns are kept by attempt, not by run: a second attempt of the same run isn't found under the
  // first.
  const turnOf = (key: TurnKey) => project.state.turns.get(attemptIdOf(key));
  const watchHolder = createHolderWatches({
    leases,
    marks,
    signal,
    // The holder has died without settling, so the host is told of the lease and can complete the
    // turn here.
    left: ({ chatId, turnId, runId, attempt, checkoutId }) =>
      feed.announce({ kind: 'leaseHeld', key: { chatId, turnId, runId, attempt }, checkoutId }),
    // The holder has finished properly. Only this project's registry still has to forget the turn.
    retired: ({ chatId, turnId, runId, attempt }) =>
      project.send({ type: 'acknowledge', key: { chatId, turnId, runId, attempt } }),
  });

  /** Sends the event, and settles with the first of these facts about the attempt. */
  const ask = async <Type extends TurnFact['type']>(
    event: ProjectEvent & { readonly key: TurnKey },
    ...types: readonly Type[]
  ): Promise<Extract<TurnFact, { readonly type: Type }>> => {
    // Facts about other attempts pass by as well, so both the type and the attempt must fit.
    const id = attemptIdOf(event.key);
    const pick = (fact: EmittedFact) => {
      const isIt = (types as readonly string[]).includes(fact.type);
      const answer = fact as Extract<TurnFact, { readonly type: Type }>;
      return isIt && attemptIdOf(answer.key) === id ? answer : undefined;
    };
    const answer = await project.ask(event, pick, { signal });
    // No fact came before the signal ended the wait. answer turns this error into a refusal, as
    // the signal has aborted by then.
    if (!answer) throw new CodedError(fenced.code, fenced.message);
    return answer;
  };

  const leaseOf = async (runId: string) =>
    (await leases.readLeases()).find((lease) => lease.runId === runId);

  // A known turn needs no place, a run without a lease goes where its chat wants, and a run with
  // one is either taken over or refused.
  const findPlace = async (
    key: TurnKey,
    asked: string | undefined,
  ): Promise<Omit<TurnAdmission, 'key'> | { readonly refusal: Refusal }> => {
    if (turnOf(key)) return {}; // it has its place
    const lease = await leaseOf(key.runId);
    if (!lease) return options.placeIntent(key, asked);
    // Taken over only if it is the same attempt and its holder has gone. With a lease for attempt
    // 1, attempt 2 is refused even if the holder is dead: attempt 1 has to settle first. The
    // numbers are compared first, which spares looking at the lock.
    const isSame = lease.attempt === key.attempt && (await marks.isFree(lease.holder));
    return isSame ? { checkoutId: lease.checkoutId, isAdopted: true } : { refusal: heldElsewhere };
  };

  // Takes back a turn that was admitted but can't be given a folder. It is settled and then
  // acknowledged, in this order, because a turn that hasn't settled can't be retired. The id of a
  // revision made on the way is returned, so that it can be told.
  const unplace = async (key: TurnKey): Promise<string | undefined> => {
    const { announcement } = await ask({ type: 'turnAbandoned', key }, 'turnSettled');
    await ask({ type: 'acknowledge', key }, 'turnRetired', 'acknowledgeRefused');
    return announcement.type === 'turnReleased' ? announcement.revisionId : undefined;
  };

  /** Returns a failure that tells a refusal, and lets all others through: then nobody knows what was done. */
  const answer = async <Result extends object>(
    requestId: string,
    operate: () => Promise<Result | 'replayed' | { readonly refusal: Refusal }>,
  ): Promise<PlacementAnswer<Result>> => {
    const refused = (refusal: Refusal) => ({ requestId, status: 'refused', ...refusal }) as const;
    // Asked before anything is done, so a replaced session starts no work.
    if (signal.aborted) return refused(fenced);
    try {
      const result = await operate();
      if (result === 'replayed') {
        return { requestId, status: 'replayed' } as PlacementAnswer<Result>;
      }
      if ('refusal' in result) return refused(result.refusal as Refusal);
      return { requestId, status: 'applied', ...result };
    } catch (error) {
      // A failure after the abort most likely comes from it, and the host should turn to the newer
      // session. Any other error may have struck halfway and is thrown.
      if (signal.aborted) return refused(fenced);
      throw error;
    }
  };

  return {
    admit: ({ requestId, key, checkoutId: asked, request, isOutside }) =>
      answer(requestId, async () => {
        // Kept in a variable that changes, as each further try may find another place and the
        // refusal below must name the last one.
        let place = await findPlace(key, asked);
        if ('refusal' in place) return place;
        const admit = (admission: TurnAdmission) =>
          ask({ type: 'admitTurn', ...admission }, 'turnPlaced', 'turnRefused');
        let placed = await admit({ key, request, isOutside, ...place });
        // The first try is made above, so with a limit of 5 this loop adds four at most.
        for (let tries = 1; tries < longestSearch; tries += 1) {
          const code = placed.type === 'turnRefused' ? placed.code : undefined;
          // Only an id that was really handed in can be removed from the registry. CHECKOUT_LEFT
          // needs no removal, just a new search; any other answer ends the loop.
          const isGone = code === 'CHECKOUT_UNKNOWN' && place.checkoutId !== undefined;
          if (!isGone && code !== 'CHECKOUT_LEFT') break;
          // Somebody has deleted the folder of its branch, and the registry doesn't know yet.
          if (isGone) await askToRemoveCheckout(project, { checkoutId: place.checkoutId! });
          place = await findPlace(key, asked);
          if ('refusal' in place) return place;
          placed = await admit({ key, request, isOutside, ...place });
        }
        // The cause from the registry is put into a code the host knows, and kept in the details
        // if there is one.
        if (placed.type === 'turnRefused') {
          const { code: cause, reason } = placed;
          const { checkoutId } = place;
          const code = admitCodeOf(cause);
          const message = admitMessage(code, checkoutId, reason);
          return { refusal: { code, message, ...(cause && { details: { cause } }) } };
        }
        // The checkout may have been removed between the fact and this line. The turn would then
        // hold a place that doesn't exist, so it is taken back.
        const checkout = project.state.checkouts.find(({ id }) => id === placed.checkoutId);
        if (checkout) return { placement: workplaces.grant(key, checkout, placed) };
        const revisionId = await unplace(key);
        const code = 'CHECKOUT_UNKNOWN';
        const message = admitMessage(code, placed.checkoutId, '');
        return { refusal: { code, message, ...(revisionId && { details: { revisionId } }) } };
      }),

    // Ends an attempt, with its files saved if "cut" is set and given up otherwise. Applied means
    // that it has settled; what was saved isn't part of this answer.
    complete: ({ requestId, key, cut }) =>
      answer(requestId, async () => {
        // Comes first, so that the agent can't write through its tools while its files are being
        // saved. It stays so even if the request is refused further down.
        await workplaces.viewOf(key)?.revoke();
        // Already settled, so a repeated request must not save again.
        if (turnOf(key)?.announcement) return 'replayed';
        if (!turnOf(key)) {
          // It worked here before a restart.
          const lease = await leaseOf(key.runId);
          // A lease with attempt 0 fits every attempt; any other must have the same number.
          if (!lease || (lease.attempt !== 0 && lease.attempt !== key.attempt)) {
            const message = `No lease holds attempt ${key.attempt} of run ${key.runId}, so nothing was saved for it.`;
            return { refusal: { code: 'TURN_UNKNOWN', message } };
          }
          // Its holder still runs and will settle the turn itself.
          if (!(await marks.isFree(lease.holder))) return { refusal: heldElsewhere };
          const { checkoutId } = lease;
          // Sent without waiting for the outcome. Should the registry refuse, the wait for the
          // settlement below gets that as turnRefused.
          project.send({ type: 'admitTurn', key, checkoutId, isAdopted: true });
        }
        // Commands of the turn must have stopped before the cut, or they could change files after
        // these were read. Unless all are closed nothing is saved, and the host can ask again.
        const commands = await executions.close(key);
        if (commands !== 'closed') return { refusal: notClosed[commands] };
        // The same request may have come twice, and the first one is done by now.
        if (!turnOf(key) || turnOf(key)?.announcement) return 'replayed';
        const settled = await ask(
          { type: cut ? 'turnCompleted' : 'turnAbandoned', key },
          'turnSettled',
          'turnCutRefused',
          'turnRefused',
        );
        if (settled.type === 'turnSettled') return {};
        if (settled.type === 'turnRefused') {
          return { refusal: { code: 'TURN_UNKNOWN', message: settled.reason } };
        }
        // The turn isn't settled here, so the request can be repeated; the failures go along to
        // tell what stood in the way.
        const { code: cause, reason, cutFailures } = settled;
        return {
          refusal: {
            code: 'CUT_FAILED',
            message: `Saving this turn's checkout failed: ${reason}`,
            details: { cutFailures, ...(cause !== undefined && { cause }) },
          },
        };
      }),

    // Takes away the tools and nothing else. The turn stays in the registry until complete settles
    // it.
    abandon: ({ requestId, key }) =>
      answer(requestId, async () => {
        const view = workplaces.viewOf(key);
        if (!view) {
          const message = `Attempt ${key.attempt} of run ${key.runId} holds no tools.`;
          // No view but a known turn means there is nothing left to take away, so it counts as
          // done.
          return turnOf(key) ? 'replayed' : { refusal: { code: 'TURN_UNKNOWN', message } };
        }
        if (view.isRevoked) return 'replayed';
        await view.revoke();
        return {};
      }),

    // Called once the settlement is written into the chat. From then on neither lease nor registry
    // needs to remember the turn.
    acknowledge: ({ requestId, key }) =>
      answer(requestId, async () => {
        if (!turnOf(key)) {
          const lease = await leaseOf(key.runId);
          // Asked before the attempt is compared: as long as a living program holds the run,
          // nothing of it is touched here.
          if (lease && !(await marks.isFree(lease.holder))) return { refusal: heldElsewhere };
          const isOwn = lease && (lease.attempt === 0 || lease.attempt === key.attempt);
          // No lease, or one of another attempt: this one was retired before, and the other's
          // lease must stay.
          if (!isOwn) return 'replayed';
          await leases.retireLease(key);
          project.send({ type: 'acknowledge', key }); // the registry forgets it too
          return {};
        }
        const answered = await ask(
          { type: 'acknowledge', key },
          'turnRetired',
          'acknowledgeRefused',
        );
        if (answered.type === 'turnRetired') {
          // Only after the turn has retired, since until then its workplace may still be needed.
          workplaces.leave(key);
          return {};
        }
        const message = `Attempt ${key.attempt} has not settled yet; acknowledge it after its settlement arrives. ${answered.reason}`;
        return { refusal: { code: 'REVISIONS_BUSY', message } };
      }),

    // Lists the turns that still have to be settled, for one chat or for all.
    reconcile: ({ requestId, chatId }) =>
      answer<{ readonly held: readonly HeldTurn[] }>(requestId, async () => {
        try {
          // Kept by attempt, so a turn found both as a lease and in the registry is listed once,
          // with the registry's checkout.
          const held = new Map<string, HeldTurn>();
          const add = (key: TurnKey, checkoutId: string) => {
            // This is the chat asked for; the loop below has a chatId of its own for each lease.
            if (chatId !== undefined && key.chatId !== chatId) return;
            held.set(attemptIdOf(key), { key, checkoutId });
          };
          for (const lease of await leases.readLeases()) {
            const { chatId, turnId, runId, attempt, checkoutId, holder } = lease;
            // A lease whose holder lives isn't listed, because the host must not settle it. The
            // watch reports it later, when the holder has gone or retired it.
            if (await marks.isFree(holder)) add({ chatId, turnId, runId, attempt }, checkoutId);
            else watchHolder(lease); // which settles it, unless it is killed
          }
          for (const { key, checkoutId } of project.state.turns.values()) {
            // A turn without a checkout has no place yet, so there is nothing to hold.
            if (checkoutId !== undefined) add(key, checkoutId);
          }
          return { held: [...held.values()] };
        } catch (error) {
          // Nothing has been changed by looking, so here a failure can be told as a refusal and
          // not thrown.
          const message = `The project's revision store could not list its turn leases: ${messageOf(error)}`;
          return { refusal: { code: 'REVISIONS_UNAVAILABLE', message } };
        }
      }),

    // Ends with the listener's own signal, not just with the project's.
    settlements: ({ signal: left }) => feed.listen(left, workplaces.hasChanged),

    pull: ({ requestId, chatId }) =>
      answer(requestId, async () => {
        if (await sharing.pull(chatId)) return {};
        const message = 'This device does not pull this project’s chats.';
        return { refusal: { code: 'CHAT_NOT_SHARED', message } };
      }),

    publish: ({ requestId, chatId }) =>
      answer(requestId, async () => {
        if (await sharing.publish(chatId)) return {};
        const message = 'This project does not share its chats.';
        return { refusal: { code: 'CHAT_NOT_SHARED', message } };
      }),
  };
}

/**
 * One refusal for each way in which closing the commands can fail. Both share a code, and only the
 * cause tells them apart.
 */
const notClosed: Readonly<Record<'held' | 'unavailable', Refusal>> = {
  held: {
    code: 'CUT_FAILED',
    message:
      'A command this turn started has not been confirmed stopped, so the turn cannot be saved yet.',
    details: { cause: 'EXECUTION_HELD' },
  },
  unavailable: {
    code: 'CUT_FAILED',
    message: "The turn's run record could not be read, so the turn cannot be saved yet.",
    details: { cause: 'REVISIONS_UNAVAILABLE' },
  },
};
