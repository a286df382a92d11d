// Connects a project with one backup: a folder, a Git host or the maker's cloud. What goes there is the sync machine's.

import type { Decision, RunStep, StepDone, StepEvent, StepFailed } from '@zorlen/core';
import type { RemoteFacet, RemoteProposal } from '../channel/status.ts';
import type { RevisionRemote } from '../contract/port.ts';
import type { RemoteEffects, RemoteWish } from './effects.ts';
import type { PushOutcome, RevisionFact, Tell } from './facts.ts';
import { failureOf, type SyncFailure } from './sync-failures.ts';

export type RemoteMessage =
  | ({ readonly type: 'connect' } & RemoteWish)
  | { readonly type: 'disconnect' }
  /** The first push after connecting is over. */
  | { readonly type: 'pushSettled'; readonly pushId: string; readonly outcome: PushOutcome }
  | { readonly type: 'quotaRefused'; readonly paths: readonly string[]; readonly message?: string };

export type RemoteEvent = RemoteMessage | StepEvent<RemoteEffects>;
export type RemoteEffect = Tell<RevisionFact> | RunStep<RemoteEffects>;

/**
 * A connected remote stays in place while another is being connected, so remote and wish can both
 * be set. The facet then shows the old one with the phase 'connecting'.
 */
export interface RemoteState {
  readonly activity: 'reading' | 'connecting' | 'disconnecting' | 'idle';
  readonly remote: RevisionRemote | undefined;
  /** What the folder calls its backup. Only the person can say whether it is. */
  readonly proposed?: RevisionRemote | undefined;
  /** What is being connected. */
  readonly wish: RemoteWish | undefined;
  /** What could not be connected last. */
  readonly refusedWish?: RemoteWish | undefined;
  /**
   * Counts successful connections and gives the first push after each its own id. It survives
   * disconnecting, so an id isn't used twice.
   */
  readonly connections: number;
  /** How often another remote was refused in place of the connected one, and why the last time. */
  readonly refusals: number;
  /**
   * The attempt number makes a repeated refusal with the same message a different facet. Without
   * it, decideRemote would see no change and tell nothing the second time.
   */
  readonly refusedReplacement?: { readonly attempt: number; readonly message: string } | undefined;
  readonly overQuota: readonly string[];
  readonly quota?: string | undefined;
  readonly error?: string | undefined;
  /** What the person can do about it. */
  readonly reason?: SyncFailure['reason'] | undefined;
}

export type RemoteDecision = Decision<RemoteState, RemoteEffect>;

/**
 * Begins as 'reading', and a connect is refused as busy until that read has ended.
 */
export function openRemote(): RemoteDecision {
  return stay(
    {
      activity: 'reading',
      remote: undefined,
      wish: undefined,
      connections: 0,
      refusals: 0,
      overQuota: [],
    },
    { type: 'run', step: 'readRemote', input: undefined },
  );
}

/**
 * Works like decidePublish: a facet goes out only if its JSON text differs, and after the other
 * effects.
 */
export function decideRemote(state: RemoteState, event: RemoteEvent): RemoteDecision {
  const { state: next, effects } = react(state, event);
  const value = remoteFacetOf(next);
  if (JSON.stringify(value) === JSON.stringify(remoteFacetOf(state))) {
    return { state: next, effects };
  }
  return stay(next, ...effects, tell({ type: 'facetChanged', facet: 'remote', value }));
}

export function remoteFacetOf(state: RemoteState): RemoteFacet {
  const { activity, remote, wish, overQuota, quota, error, reason, refusedReplacement } = state;
  // A proposal matters only as long as nothing is connected.
  const proposed = remote ? undefined : state.proposed;
  // The connected remote gives the kind, else the one being connected. A reason is shown only
  // beside an error, since connecting again clears the error but leaves the old reason in the
  // state.
  return {
    kind: remote?.kind ?? wish?.kind ?? 'none',
    ...(remote && { url: remote.url }),
    phase: phaseOf(state),
    overQuota,
    ...(quota !== undefined && { quota }),
    ...(error !== undefined && { error }),
    ...(error !== undefined && reason !== undefined && { reason }),
    fetchOnly: remote?.fetchOnly === true,
    ...(remote?.provider && { provider: remote.provider }),
    ...(remote?.repositoryId !== undefined && { repositoryId: remote.repositoryId }),
    ...(refusedReplacement && { refusedReplacement }),
    ...(proposed && { proposed: proposalOf(proposed) }),
    ...refusedIn(state),
    ...(activity === 'reading' && { reading: true }),
  };
}

/**
 * Gives pages what was tried, so that it can be shown again after a failed connection. It is
 * limited to Git remotes and disappears as soon as the error is cleared or something is connected.
 */
function refusedIn({ remote, error, refusedWish }: RemoteState): Pick<RemoteFacet, 'refused'> {
  if (remote || error === undefined || refusedWish?.kind !== 'git') return {};
  return { refused: proposalOf({ ...refusedWish, kind: 'git' }) };
}

function proposalOf(
  remote: Omit<RemoteWish, 'kind'> & Pick<RevisionRemote, 'kind'>,
): RemoteProposal {
  const { kind, url = '', provider, repositoryId, fetchOnly } = remote;
  return {
    kind,
    url,
    ...(provider && { provider }),
    ...(repositoryId !== undefined && { repositoryId }),
    ...(fetchOnly && { fetchOnly }),
  };
}

/**
 * The order counts: a change under way comes before the connection, and a connection before an
 * error. A failed disconnect thus still shows 'connected', with the error beside it.
 */
function phaseOf({ activity, remote, error }: RemoteState): RemoteFacet['phase'] {
  if (activity === 'connecting' || activity === 'disconnecting') return activity;
  if (remote) return 'connected';
  return error === undefined ? 'none' : 'failed';
}

const stay = (state: RemoteState, ...effects: readonly RemoteEffect[]): RemoteDecision => ({
  state,
  effects,
});
const tell = (fact: RevisionFact): RemoteEffect => ({ type: 'tell', fact });
const say = (message: string) => tell({ type: 'toast.remote', tone: 'info', message });

function react(state: RemoteState, event: RemoteEvent): RemoteDecision {
  switch (event.type) {
    case 'connect': {
      if (state.activity !== 'idle') return stay(state, busy);
      const { type: _, ...wish } = event;
      // The old error goes at once, so the facet doesn't show it during the new attempt.
      const connecting = { ...state, activity: 'connecting', wish, error: undefined } as const;
      return stay(connecting, { type: 'run', step: 'connectRemote', input: wish });
    }
    case 'disconnect': {
      // A proposed backup can be disconnected too, although it was never connected here.
      const remote = state.remote ?? state.proposed;
      // With nothing to remove, this just clears an error, even while another activity runs.
      if (!remote) return stay({ ...state, error: undefined });
      if (state.activity !== 'idle') return stay(state, busy);
      const input = { remote: remote.name };
      return stay(
        { ...state, activity: 'disconnecting' },
        { type: 'run', step: 'disconnectRemote', input },
      );
    }
    // Only the first push of the current connection is announced. After the second connection that
    // is 'connect-2'; a late 'connect-1' or an ordinary push says nothing.
    case 'pushSettled':
      // Why it failed stands beside the backup.
      return event.pushId === firstPushOf(state) && event.outcome === 'backedUp'
        ? stay(state, say('This project is backed up.'))
        : stay(state);
    case 'quotaRefused':
      // Paths and message are replaced together, so a refusal without a message removes the
      // earlier text.
      return stay({ ...state, overQuota: event.paths, quota: event.message });
    case 'done':
      return finish({ ...state, activity: 'idle' }, event);
    case 'failed': {
      // The wish is set only while connecting. A failed read or disconnect therefore also empties
      // the refused wish, and pages aren't offered an old one beside a new error.
      const { wish: refusedWish } = state;
      return fail({ ...state, activity: 'idle', wish: undefined, refusedWish }, event);
    }
  }
}

const busy = tell({
  type: 'toast.error',
  message: 'The backup of this project is just being changed. Try again in a moment.',
});

const firstPushOf = ({ connections }: RemoteState) => `connect-${connections}`;

/**
 * The activity is already 'idle' here, as react sets it before the call.
 */
function finish(state: RemoteState, event: StepDone<RemoteEffects>): RemoteDecision {
  switch (event.step) {
    case 'readRemote': {
      const { remote, proposed } = event.output;
      // A remote that was connected before is told like a new one, so the sync machine learns of
      // it after each start. A proposal only goes into the facet.
      return remote ? stay({ ...state, remote }, connected(remote)) : stay({ ...state, proposed });
    }
    case 'connectRemote': {
      const { remote, arrived } = event.output;
      // Replaces the old remote in one go, together with everything that was said about it:
      // proposal, quota and refused replacement.
      const next: RemoteState = {
        ...state,
        remote,
        proposed: undefined,
        wish: undefined,
        connections: state.connections + 1,
        refusedReplacement: undefined,
        overQuota: [],
        quota: undefined,
      };
      if (arrived) {
        // Pages open it anew, and then it is connected as the project that it is now.
        const message = 'Your project is here now.';
        return stay(
          next,
          tell({ type: 'checkoutChanged', ...arrived }),
          tell({ type: 'toast.projectArrived', message }),
        );
      }
      if (remote.fetchOnly) {
        return stay(next, connected(remote), say('This project is linked read-only.'));
      }
      // Read-only remotes are already handled, so this is the case of a provider where the person
      // decides when to push.
      if (!pushesBySelf(remote))
        return stay(next, connected(remote), say('This project is linked.'));
      // The id comes from the next state, whose count is already raised. From 0 connections it is
      // 'connect-1', which pushSettled then compares with the same count; taken from the old
      // state, it wouldn't match. The connection is told first, so the sync machine knows the
      // remote before it has to push there.
      const push = { type: 'syncNow', pushId: firstPushOf(next), remote: remote.name } as const;
      return stay(next, connected(remote), tell(push));
    }
    case 'disconnectRemote': {
      const { connections } = state;
      // Takes the opening state without its effects, so nothing is read again and activity has to
      // be set to 'idle' by hand.
      const none = { ...openRemote().state, activity: 'idle', connections } as const;
      return stay(none, tell({ type: 'remoteDisconnected' }));
    }
  }
}

/**
 * Used after reading and after connecting, so the sync machine gets the same facts about automatic
 * pushes either way.
 */
function connected(remote: RevisionRemote): RemoteEffect {
  const { kind, url, name } = remote;
  return tell({ type: 'remoteConnected', kind, url, name, automaticPush: pushesBySelf(remote) });
}

/** Where code is published, the person decides when. */
export function pushesBySelf({
  provider,
  fetchOnly,
}: Pick<RevisionRemote, 'provider' | 'fetchOnly'>): boolean {
  return provider !== 'github' && !fetchOnly;
}

function fail(state: RemoteState, failure: StepFailed<RemoteEffects>): RemoteDecision {
  const { step, reason } = failure;
  // A refused replacement leaves the working backup as it is. It counts as a refusal, not as an
  // error, so the connection doesn't look broken.
  if (step === 'connectRemote' && state.remote) {
    const refusals = state.refusals + 1;
    const refusedReplacement = { attempt: refusals, message: reason };
    return stay({ ...state, refusals, refusedReplacement }, refused(reason));
  }
  // The failure's own reason is the text to show; what failureOf returns under the same name is
  // the remedy, and it is stored as the state's reason.
  const { reason: remedy } = failureOf(failure);
  const failed = { ...state, error: reason, reason: remedy };
  // Where the person can sign in, they are asked in the place where they wanted to connect it.
  const isTold = step !== 'readRemote' && remedy !== 'signIn';
  // A failed read at the start stays quiet as well: nobody asked for it, and the facet carries the
  // error.
  return stay(failed, ...(isTold ? [refused(reason)] : []));
}

const refused = (message: string) => tell({ type: 'toast.error', message });
