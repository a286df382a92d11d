// Keeps a project and its backup alike. One thing at a time: what the backup has is fetched and taken into our branches,
// with our own files saved first, then its chats and other records, and then it gets what it lacks. A save alone is only
// pushed. What fails stays owed, and is tried again.

import type { Decision, RunStep, StepDone, StepEvent, StepFailed, Wait } from '@zorlen/core';
import type { RewrittenBranch, SyncFacet } from '../channel/status.ts';
import type { SyncQueueEntry } from '../records/sync-queue.ts';
import type { PushedRefs, SyncEffects } from './effects.ts';
import type {
  CutAnswer,
  PushOutcome,
  RevisionFact,
  RewriteAnswer,
  SyncEvent,
  Tell,
} from './facts.ts';
import {
  failureOf,
  retryAfter,
  wordsOfLargeFiles,
  type LargeFilesLeft,
  type SyncFailure,
} from './sync-failures.ts';

export type SyncMessage =
  | SyncEvent
  | CutAnswer
  | {
      readonly type: 'remoteConnected';
      readonly name: string;
      /** Saves go there by themselves, and records too. */
      readonly automaticPush: boolean;
      /** It tells when another device has moved something. All others are asked now and then. */
      readonly hasFeed: boolean;
    }
  | { readonly type: 'remoteDisconnected' }
  /** An agent has left its files. */
  | { readonly type: 'checkoutFreed' }
  | { readonly type: 'conflictResolved' };

export type SyncMachineEvent =
  | SyncMessage
  | StepEvent<SyncEffects>
  | { readonly type: 'waited'; readonly wait: number };

export type SyncEffect = Tell<RevisionFact> | RunStep<SyncEffects> | Wait<SyncMachineEvent>;

type Activity =
  | { readonly type: 'idle' }
  | { readonly type: 'fetching' }
  /** The person's files are saved before others come. */
  | { readonly type: 'saving'; readonly requestId: string }
  | { readonly type: 'following' }
  | { readonly type: 'takingRecords' }
  | {
      readonly type: 'pushing';
      readonly remote: string;
      readonly serves: readonly PushRequest[];
    };

/** What went wrong, and how often in a row. */
interface Trouble extends SyncFailure {
  readonly tries: number;
}

interface PushRequest {
  readonly pushId: string;
  /** Absent: the connected remote. */
  readonly remote?: string | undefined;
  readonly repositoryUrl?: string | undefined;
}

export interface SyncState {
  readonly remote:
    | { readonly name: string; readonly automaticPush: boolean; readonly hasFeed: boolean }
    | undefined;
  /** The project folder. */
  readonly live: { readonly checkoutId: string; readonly branch: string } | undefined;
  readonly activity: Activity;
  readonly isPullDue: boolean;
  readonly isPushDue: boolean;
  /** Those who wait for the next push. */
  readonly requests: readonly PushRequest[];
  /** Branches whose fetched copies are still to be taken in. */
  readonly behind: readonly string[];
  /** How often in a row they were saved and had changed again by then. */
  readonly saves: number;
  readonly cuts: number;
  /** Branches that a person has to decide about first. */
  readonly conflicted: readonly string[];
  /** All branches that stay apart from their copies for now. */
  readonly left: readonly string[];
  /** Why the changes of another device can't be taken over, if so. */
  readonly untaken: string | undefined;
  /** Branches of which one side has taken out what both had. */
  readonly rewritten: readonly RewrittenBranch[];
  /** What the person has said about them. */
  readonly answers: readonly RewriteAnswer[];
  /** An agent works in the files that are to change. */
  readonly isHeld: boolean;
  readonly owed: readonly Pick<SyncQueueEntry, 'ref' | 'reason' | 'recordedAt'>[];
  readonly largeFilesLeft: LargeFilesLeft | undefined;
  /** What the remote lets nobody change, in words. */
  readonly declined: string | undefined;
  /** Each stays until its own way has worked again: what comes from the remote, and what goes there. */
  readonly pullTrouble: Trouble | undefined;
  readonly pushTrouble: Trouble | undefined;
  /** How often in a row another device was faster. */
  readonly races: number;
  /** The person waits for the next answer of the remote. */
  readonly isAsked: boolean;
  /** The last wait. Those before it end for nothing. */
  readonly wait: number;
  readonly isWaiting: boolean;
  readonly hasAppliedRemote: boolean;
  readonly chats: SyncFacet['chats'];
  /** The remote has no room for some files. */
  readonly isOverQuota: boolean;
  readonly isClosing: boolean;
}

export type SyncDecision = Decision<SyncState, SyncEffect>;

/** How often remotes are asked that don't tell by themselves. */
const pollMilliseconds = 60_000;

/** Somebody may write into the files just then. */
const longestTrial = 3;

export function openSync(): SyncDecision {
  return stay({
    remote: undefined,
    live: undefined,
    activity: idle,
    isPullDue: false,
    isPushDue: false,
    requests: [],
    behind: [],
    saves: 0,
    cuts: 0,
    conflicted: [],
    left: [],
    untaken: undefined,
    rewritten: [],
    answers: [],
    isHeld: false,
    owed: [],
    largeFilesLeft: undefined,
    declined: undefined,
    pullTrouble: undefined,
    pushTrouble: undefined,
    races: 0,
    isAsked: false,
    wait: 0,
    isWaiting: false,
    hasAppliedRemote: false,
    chats: 'ready',
    isOverQuota: false,
    isClosing: false,
  });
}

export function decideSync(state: SyncState, event: SyncMachineEvent): SyncDecision {
  const decision = react(state, event);
  const isFree = decision.state.activity.type === 'idle';
  const next = isFree ? proceed(decision.state) : stay(decision.state);
  const effects = [...decision.effects, ...next.effects];
  const value = syncFacetOf(next.state);
  if (JSON.stringify(value) !== JSON.stringify(syncFacetOf(state))) {
    effects.push(tell({ type: 'facetChanged', facet: 'sync', value }));
  }
  return { state: next.state, effects };
}

export function syncFacetOf(state: SyncState): SyncFacet {
  const { activity, owed, conflicted, hasAppliedRemote, chats } = state;
  const [conflictedBranch] = conflicted;
  const since = owed.map(({ recordedAt }) => recordedAt ?? Infinity);
  const owedSince = Math.min(...since);
  return {
    state: stateNameOf(state),
    pullPhase: phases[activity.type] ?? 'idle',
    hasAppliedRemote,
    chats,
    online: troubleOf(state)?.reason !== 'offline',
    ...(conflictedBranch !== undefined && { conflictRef: `refs/heads/${conflictedBranch}` }),
    pendingCount: owed.length,
    ...(state.rewritten[0] && { rewritten: state.rewritten[0] }),
    ...(Number.isFinite(owedSince) && { owedSince }),
    ...reasonOf(state),
  };
}

const troubleOf = ({ pullTrouble, pushTrouble }: SyncState) => pushTrouble ?? pullTrouble;

/** Why the backup isn't up to date, the most pressing reason first. */
function reasonOf(state: SyncState): Pick<SyncFacet, 'error' | 'reason'> {
  const trouble = troubleOf(state);
  const { conflicted, rewritten, untaken, left, owed, largeFilesLeft, declined } = state;
  if (trouble) return { error: trouble.message, reason: trouble.reason };
  if (conflicted.length > 0) return { error: changedOnBothSides };
  if (rewritten[0]) return { error: rewriteWords[rewritten[0].missing], reason: 'rewritten' };
  if (untaken !== undefined) {
    const error = `Changes of another device can’t be taken over. ${untaken}`;
    return { error, reason: 'unknown' };
  }
  if (left.length > 0) return { error: writtenJustNow, reason: 'busy' };
  if (declined !== undefined) return { error: declined, reason: 'access' };
  if (owed[0]) return { error: owed[0].reason, reason: 'unknown' };
  if (largeFilesLeft) return { error: wordsOfLargeFiles(largeFilesLeft), reason: 'largeFiles' };
  return {};
}

const rewriteWords = {
  here: 'The backup still has what was taken out here. Choose which of them counts.',
  there: 'The backup no longer has all that it had. Choose which of them counts.',
} as const;

const changedOnBothSides =
  'This project changed here and somewhere else. Choose what to keep, then it is backed up again.';
const writtenJustNow = 'Changes of another device wait until nobody writes these files.';

const phases: Partial<Record<Activity['type'], SyncFacet['pullPhase']>> = {
  fetching: 'fetching',
  saving: 'applying',
  following: 'applying',
  takingRecords: 'records',
};

function stateNameOf(state: SyncState): SyncFacet['state'] {
  const { remote, activity, conflicted, owed, left, largeFilesLeft, declined } = state;
  const trouble = troubleOf(state);
  if (!remote) return 'noRemote';
  if (activity.type === 'fetching') return 'checking';
  if (activity.type !== 'idle') return 'pending';
  if (trouble) return trouble.needsPerson ? 'failed' : 'queued';
  if (conflicted.length > 0) return 'conflicted';
  if (state.rewritten.length > 0 || declined !== undefined) return 'failed';
  if (!remote.automaticPush) return 'manual';
  return left.length > 0 || owed.length > 0 || largeFilesLeft ? 'queued' : 'backedUp';
}

const idle = { type: 'idle' } as const;
const stay = (state: SyncState, ...effects: readonly SyncEffect[]): SyncDecision => ({
  state,
  effects,
});
const tell = (fact: RevisionFact): SyncEffect => ({ type: 'tell', fact });
const settle = (requests: readonly PushRequest[], outcome: PushOutcome): SyncEffect[] =>
  requests.map(({ pushId }) => tell({ type: 'pushSettled', pushId, outcome }));

function react(state: SyncState, event: SyncMachineEvent): SyncDecision {
  const { activity, remote } = state;
  switch (event.type) {
    case 'remoteConnected': {
      const { name, automaticPush, hasFeed } = event;
      const { state: fresh } = openSync();
      const { live, wait, cuts, requests, isClosing } = state;
      const due = { isPullDue: true, isPushDue: true };
      const connected = { name, automaticPush, hasFeed };
      return stay({
        ...fresh,
        ...due,
        live,
        wait,
        cuts,
        requests,
        isClosing,
        activity,
        remote: connected,
      });
    }
    case 'remoteDisconnected': {
      const { state: fresh } = openSync();
      const { live, wait, cuts, requests, isClosing } = state;
      return stay(
        { ...fresh, live, wait, cuts, isClosing, activity },
        ...settle(requests, 'failed'),
      );
    }
    case 'branchChanged': {
      const { checkoutId, branch } = event;
      if (branch === state.live?.branch) return stay(state);
      const live = { checkoutId, branch };
      return stay({ ...state, live, hasAppliedRemote: false, isPullDue: true });
    }
    case 'revisionMinted':
      return activity.type === 'saving' && activity.requestId === event.requestId
        ? follow(state)
        : stay({ ...state, isPushDue: true });
    case 'nothingToSave':
    case 'casLost':
    case 'cutFailed':
    case 'cutCancelled':
      return activity.type === 'saving' && activity.requestId === event.requestId
        ? follow(state) // which refuses where files are unsaved
        : stay(state);
    case 'recordsChanged':
      return stay({ ...state, isPushDue: true });
    case 'conflictResolved':
      return stay({ ...state, conflicted: [], left: [], isPullDue: true, isPushDue: true });
    case 'checkoutFreed': {
      const mayHaveHeld = state.isHeld || activity.type === 'following'; // which is still to be told
      return mayHaveHeld ? stay({ ...state, isHeld: false, isPullDue: true }) : stay(state);
    }
    case 'remoteMoved':
      return stay({ ...state, isPullDue: true });
    case 'settleRewrite': {
      const { branch, keep } = event;
      const answers = [...state.answers, { branch, keep }];
      return stay({ ...state, ...untroubled, answers, isAsked: true, isPullDue: true });
    }
    case 'sessionChanged':
    case 'retry':
      return stay({ ...state, ...untroubled, isAsked: true, isPullDue: true, isPushDue: true });
    case 'remoteRefused':
      // It is asked as other remotes are, which also tells what is wrong.
      if (!remote) return stay(state);
      return stay({ ...state, remote: { ...remote, hasFeed: false }, isPullDue: true });
    case 'syncNow': {
      const { pushId, remote: name } = event;
      if (pushId === undefined) return stay({ ...state, isPushDue: true });
      const request = { pushId, remote: name };
      if (!remote && name === undefined) return stay(state, ...settle([request], 'failed'));
      return stay(withRequest(state, request));
    }
    case 'pushNow': {
      const { pushId, repositoryUrl } = event;
      if (!remote) return stay(state, ...settle([event], 'failed'));
      return stay(withRequest(state, { pushId, repositoryUrl }));
    }
    case 'closing': {
      // Chats wait for the next look at the backup. Whoever couldn't reach it just now doesn't have to wait for it again.
      const isReached = !state.pullTrouble && !state.pushTrouble;
      return stay({ ...state, isClosing: true, isPushDue: state.isPushDue || isReached });
    }
    case 'waited':
      if (event.wait !== state.wait || !state.isWaiting) return stay(state);
      return stay({ ...state, isWaiting: false, isPullDue: true, isPushDue: true });
    case 'done':
      return finish(state, event);
    case 'failed':
      return fail(state, event);
  }
}

/** Whoever asks for a push wants it tried now, whatever went wrong before. */
function withRequest(state: SyncState, request: PushRequest): SyncState {
  return { ...state, ...untroubled, requests: [...state.requests, request] };
}

const untroubled = { pullTrouble: undefined, pushTrouble: undefined, isWaiting: false };

/** Starts what is due next. */
function proceed(state: SyncState): SyncDecision {
  const { remote, requests, isClosing, isAsked, pullTrouble, pushTrouble } = state;
  const [request] = requests;
  if (!remote && request?.remote === undefined) return stay(state);
  const isPaused = (pullTrouble?.pause ?? pushTrouble?.pause) !== undefined;
  if (state.isWaiting && isPaused && !request) return stay(state);
  if (remote && state.isPullDue && !isClosing) {
    const { answers } = state;
    const input = { remote: remote.name, isAsked, ...(answers.length > 0 && { answers }) };
    return stay(
      { ...state, isPullDue: false, answers: [], activity: { type: 'fetching' } },
      { type: 'run', step: 'fetchRemote', input },
    );
  }
  if (request || (state.isPushDue && remote?.automaticPush)) return push(state);
  if (state.isWaiting || !remote?.automaticPush || isClosing) return stay(state);
  const isTold = remote.hasFeed && state.left.length === 0 && !state.largeFilesLeft;
  return isTold ? stay(state) : waitFor(state, pollMilliseconds);
}

function waitFor(state: SyncState, milliseconds: number): SyncDecision {
  const wait = state.wait + 1;
  return stay(
    { ...state, wait, isWaiting: true },
    { type: 'wait', milliseconds, event: { type: 'waited', wait } },
  );
}

function push(state: SyncState): SyncDecision {
  const [first] = state.requests;
  const name = first?.remote ?? state.remote?.name ?? '';
  const isServed = (request: PushRequest) =>
    (request.remote ?? state.remote?.name) === name &&
    request.repositoryUrl === first?.repositoryUrl;
  const serves = state.requests.filter(isServed);
  const requests = state.requests.filter((request) => !isServed(request));
  const isBackup = name === state.remote?.name && state.remote.automaticPush;
  const input = {
    remote: name,
    repositoryUrl: first?.repositoryUrl,
    // Chats are nobody's business where code is published.
    withRecords: isBackup && first?.repositoryUrl === undefined,
    left: [...state.left, ...state.rewritten.map(({ branch }) => branch)],
    isAsked: state.isAsked || first?.repositoryUrl !== undefined,
  };
  const activity = { type: 'pushing', remote: name, serves } as const;
  return stay(
    { ...state, requests, activity, isPushDue: false, isAsked: false },
    { type: 'run', step: 'pushOwed', input },
  );
}

function finish(state: SyncState, event: StepDone<SyncEffects>): SyncDecision {
  const { remote, activity } = state;
  switch (event.step) {
    case 'fetchRemote': {
      if (!remote) return stay({ ...state, activity: idle });
      const { behind, rewritten = [] } = event.output;
      const fetched: SyncState = {
        ...state,
        behind,
        rewritten,
        saves: 0,
        conflicted: [],
        left: [],
        untaken: undefined,
        isWaiting: false, // for a look like this one
        // Where the person pushes, nothing else tries that again.
        pushTrouble: remote.automaticPush ? state.pushTrouble : undefined,
      };
      const listed = tell({ type: 'conflictsChanged' });
      const next = behind.length > 0 ? saveFirst(fetched) : takeRecords(fetched);
      return stay(next.state, listed, ...next.effects);
    }
    case 'followRemote':
      return followed(state, event.output);
    case 'takeRecords': {
      const { hasFailed } = event.output;
      const chats = hasFailed ? 'failed' : 'ready';
      return stay({ ...state, activity: idle, chats, pullTrouble: undefined, isPushDue: true });
    }
    case 'pushOwed': {
      if (activity.type !== 'pushing') return stay(state);
      const { serves } = activity;
      const { output } = event;
      const isOwn = activity.remote === remote?.name;
      const { owed, largeFilesLeft, declined } = isOwn ? output : state;
      return pushed({ ...state, owed, largeFilesLeft, declined, activity: idle }, serves, output);
    }
  }
}

function saveFirst(state: SyncState): SyncDecision {
  const { live } = state;
  if (!live) return follow(state);
  const cuts = state.cuts + 1;
  const requestId = `sync-${cuts}`;
  return stay(
    { ...state, cuts, saves: state.saves + 1, activity: { type: 'saving', requestId } },
    tell({ type: 'cut', requestId, trigger: 'merge', checkoutId: live.checkoutId, leaseIds: [] }),
  );
}

function follow(state: SyncState): SyncDecision {
  const { remote, behind } = state;
  if (!remote) return stay({ ...state, activity: idle });
  const input = { remote: remote.name, branches: behind };
  return stay(
    { ...state, activity: { type: 'following' } },
    { type: 'run', step: 'followRemote', input },
  );
}

function followed(
  state: SyncState,
  { moved, merged, conflicted, held, changed, failed }: Output<'followRemote'>,
): SyncDecision {
  const facts = [
    ...moved.map((head) => tell({ type: 'checkoutChanged', ...head })),
    ...(merged.length > 0 || conflicted.length > 0 ? [tell({ type: 'conflictsChanged' })] : []),
  ];
  const next: SyncState = {
    ...state,
    conflicted,
    isHeld: held.length > 0,
    left: [...conflicted, ...held, ...changed, ...failed.map(({ branch }) => branch)],
    untaken: failed[0]?.reason,
    hasAppliedRemote: state.hasAppliedRemote || merged.includes(state.live?.branch ?? ''),
    behind: changed,
  };
  const again =
    changed.length > 0 && state.saves < longestTrial ? saveFirst(next) : takeRecords(next);
  return stay(again.state, ...facts, ...again.effects);
}

function takeRecords(state: SyncState): SyncDecision {
  const { remote } = state;
  if (!remote?.automaticPush) {
    return stay({ ...state, activity: idle, pullTrouble: undefined, isAsked: false });
  }
  return stay(
    { ...state, activity: { type: 'takingRecords' }, chats: 'loading' },
    { type: 'run', step: 'takeRecords', input: { remote: remote.name } },
  );
}

type Output<Name extends keyof SyncEffects> = Awaited<ReturnType<SyncEffects[Name]>>;

function pushed(
  state: SyncState,
  serves: readonly PushRequest[],
  { owed, hasMoved, hasTaken = false, hasRecordsLeft = false, refusal, largeFilesLeft }: PushedRefs,
): SyncDecision {
  const paths = (refusal?.error as { readonly paths?: readonly string[] } | undefined)?.paths;
  const isOverQuota = paths !== undefined;
  const noted = { ...state, isOverQuota };
  if (refusal) {
    const { state: next, effects } = failed(noted, serves, 'pushTrouble', failureOf(refusal));
    const quota = { type: 'quotaRefused', paths: paths ?? [], message: refusal.reason } as const;
    return stay(next, ...(isOverQuota ? [tell(quota)] : []), ...effects);
  }
  // Another device was faster.
  if (hasMoved && state.races < longestTrial) {
    const requests = [...serves, ...state.requests];
    const races = state.races + 1;
    return stay({ ...noted, requests, races, isPullDue: true, isPushDue: true });
  }
  // Nothing else asks again for the branches left out, or for what other devices have sent, so a save doesn't put that off.
  const isUntold = state.left.length > 0 || state.remote?.hasFeed === false;
  const isLookDue = isUntold && state.pushTrouble === undefined;
  // The network is back, which may have been away for long. The next look would come up to five minutes later.
  const isBack = hasTaken && state.pullTrouble?.reason === 'offline';
  const isThere = owed.length === 0 && !largeFilesLeft;
  const outcome = isThere ? 'backedUp' : state.conflicted.length > 0 ? 'conflicted' : 'failed';
  const settled: SyncState = {
    ...noted,
    isPullDue: state.isPullDue || isBack,
    pushTrouble: undefined,
    races: 0,
    isWaiting: state.isWaiting && (isLookDue || state.pullTrouble !== undefined),
    chats: hasRecordsLeft ? 'failed' : state.chats,
  };
  const hasRoom = state.isOverQuota ? [tell({ type: 'quotaRefused', paths: [] })] : [];
  return stay(settled, ...hasRoom, ...settle(serves, outcome));
}

function fail(state: SyncState, failure: StepFailed<SyncEffects>): SyncDecision {
  const { activity, remote } = state;
  const serves = activity.type === 'pushing' ? activity.serves : [];
  const ended = { ...state, activity: idle, chats: 'ready' } as const;
  if (!remote) return stay(ended, ...settle(serves, 'failed'));
  const way = failure.step === 'pushOwed' ? 'pushTrouble' : 'pullTrouble';
  return failed(ended, serves, way, failureOf(failure));
}

function failed(
  state: SyncState,
  serves: readonly PushRequest[],
  way: 'pullTrouble' | 'pushTrouble',
  failure: SyncFailure,
): SyncDecision {
  const tries = (state[way]?.tries ?? 0) + 1;
  // Whatever became due meanwhile waits too. A remote that takes minutes to fail would be asked without a pause.
  const due = { isPullDue: false, isPushDue: way === 'pullTrouble' && state.isPushDue };
  const { state: waiting, effects } = waitFor(
    { ...state, ...due, [way]: { ...failure, tries }, isAsked: false },
    failure.pause ?? retryAfter(tries),
  );
  return stay(waiting, ...settle(serves, 'failed'), ...effects);
}
