// What Grok tells outside the protocol's updates: retries, compaction and sub-agents.

import type { PlainRecord } from '@zorlen/core';

/**
 * There is one activity at a time: a newer one takes the place of the last, whatever its kind.
 */
export interface GrokActivity {
  readonly kind: 'retry' | 'compaction';
  readonly status: 'running' | 'completed' | 'failed' | 'cancelled';
  readonly label: string;
  readonly detail?: string;
}

export interface GrokSubagent {
  /** The id of its session. */
  readonly id: string;
  /**
   * Tells repeated runs of the same child session apart; left out when Grok sends no string.
   */
  readonly attemptId?: string;
  /** "unobserved" when the turn ended first. */
  readonly status: string;
  readonly title?: string;
  readonly detail?: string;
}

export interface GrokPresentation {
  readonly activity?: GrokActivity;
  readonly subagents: readonly GrokSubagent[];
  /** The model that answered. */
  readonly servedModel?: string;
}

/**
 * Joins what is shown with the memory needed to ignore stale news. It is replaced, not altered, so
 * comparing references is enough to detect a change.
 */
export interface GrokPresentationState {
  readonly presentation: GrokPresentation;
  /**
   * Keys of attempts that a newer spawn has replaced; late news of them is dropped.
   */
  readonly retiredAttempts: readonly string[];
  /**
   * Only events that changed something are listed here, each once.
   */
  readonly eventIds: readonly string[];
}

export interface GrokNotification {
  readonly sessionId: string;
  readonly update: PlainRecord;
  readonly _meta?: PlainRecord;
}

/**
 * Without a prompt id, news of any prompt in the session is accepted.
 */
interface Owner {
  readonly sessionId: string;
  readonly promptId?: string;
}

/**
 * Bounds both memories; an entry pushed out by 256 newer ones would no longer be recognised.
 */
const REMEMBERED = 256;
const childBound = 50; // nobody reads more lines

export const emptyGrokState: GrokPresentationState = {
  presentation: { subagents: [] },
  retiredAttempts: [],
  eventIds: [],
};

/** The very same state when the notification changes nothing. */
export function grokNotificationAfter(
  state: GrokPresentationState,
  notification: GrokNotification,
  owner: Owner,
): GrokPresentationState {
  const { update, _meta: { eventId } = {} } = notification;
  const isKnown = typeof eventId === 'string' && state.eventIds.includes(eventId);
  // All three checks come before any change is worked out, so foreign, replayed or repeated news
  // leaves the state as it is.
  if (!isOfPrompt(notification, owner) || isKnown || !ownsChildUpdate(update, owner)) return state;
  const after = childrenAfter(state, update);
  const activity = activityOf(update);
  const servedModel =
    update.sessionUpdate === 'served_model' && typeof update.display_name === 'string'
      ? update.display_name
      : undefined;
  // An ignored update doesn't enter its event id either, which keeps the state object the same.
  if (after === state && !activity && servedModel === undefined) return state;
  return {
    ...after,
    eventIds: typeof eventId === 'string' ? lastOf(state.eventIds, eventId) : state.eventIds,
    presentation: {
      ...after.presentation,
      ...(activity && { activity }),
      ...(servedModel !== undefined && { servedModel }),
    },
  };
}

/** Whether the notification is news of the owner's prompt. */
export function isOfPrompt(
  { sessionId, _meta: { promptId, isReplay } = {} }: GrokNotification,
  owner: Owner,
): boolean {
  // A prompt counts as another only when both ids are known and differ, so news without a prompt
  // id is taken as the owner's.
  const isOther =
    typeof promptId === 'string' && owner.promptId !== undefined && promptId !== owner.promptId;
  return sessionId === owner.sessionId && isReplay !== true && !isOther;
}

export function activityOf(update: PlainRecord): GrokActivity | undefined {
  const { sessionUpdate, type, reason, error, message } = update;
  const line = (
    [kind, status, label]: readonly [GrokActivity['kind'], GrokActivity['status'], string],
    detail?: unknown,
  ): GrokActivity => ({
    kind,
    status,
    label,
    ...(typeof detail === 'string' && { detail }),
  });
  switch (sessionUpdate) {
    case 'retry_state':
      // Every type but `retrying` counts as the end of the attempts. A `failed` update explains
      // itself in `message`, the others in `reason`.
      return type === 'retrying'
        ? line(['retry', 'running', 'Retrying'], reason)
        : line(['retry', 'failed', 'Unable to continue'], type === 'failed' ? message : reason);
    case 'auto_recovery_started':
      return line(['retry', 'running', 'Retrying'], error);
    case 'auto_recovery_exhausted':
      return line(['retry', 'failed', 'Unable to continue'], error);
    case 'auto_compact_started':
      return line(['compaction', 'running', 'Compacting context'], reason);
    case 'auto_compact_completed':
      return line(['compaction', 'completed', 'Context compacted']);
    case 'auto_compact_failed':
      return line(['compaction', 'failed', 'Context compaction failed'], error);
    case 'auto_compact_cancelled':
      return line(['compaction', 'cancelled', 'Context compaction cancelled']);
    default:
      return undefined;
  }
}

/**
 * Checks the parent only for spawn and progress. An end passes here and is matched in
 * `childrenAfter` against a known running child.
 */
export function ownsChildUpdate(update: PlainRecord, { sessionId, promptId }: Owner): boolean {
  const { sessionUpdate, parent_session_id: parent, parent_prompt_id: parentPrompt } = update;
  const isSpawned = sessionUpdate === 'subagent_spawned';
  if (!isSpawned && sessionUpdate !== 'subagent_progress') return true;
  if (parent !== sessionId) return false;
  // A spawn that names no parent prompt is taken as the owner's: for owner `p`, a missing name
  // passes, `p` passes and `q` doesn't.
  return !isSpawned || promptId === undefined || (parentPrompt ?? promptId) === promptId;
}

/**
 * Applies one piece of sub-agent news and returns the same state if it is stale, repeated or about
 * an unknown child. A child keeps its place in the list across attempts.
 */
export function childrenAfter(
  state: GrokPresentationState,
  update: PlainRecord,
): GrokPresentationState {
  const { sessionUpdate, child_session_id: id, attempt_id: attempt } = update;
  const isSpawned = sessionUpdate === 'subagent_spawned';
  const isKnownKind =
    isSpawned || sessionUpdate === 'subagent_progress' || sessionUpdate === 'subagent_finished';
  if (!isKnownKind || typeof id !== 'string') return state;
  const attemptId = typeof attempt === 'string' ? attempt : undefined;
  // Must come before the spawn branch, or a late spawn of a replaced attempt would push out the
  // newer one.
  if (state.retiredAttempts.includes(attemptKey(id, attemptId))) return state;

  const { subagents } = state.presentation;
  const known = subagents.find((one) => one.id === id);
  let { retiredAttempts } = state;
  // A spawn adds a child or starts a new attempt of a known one. Progress and end count only for a
  // running child in the same attempt, so nothing changes after its end.
  if (isSpawned) {
    if (known && known.attemptId === attemptId) return state;
    if (known) retiredAttempts = lastOf(retiredAttempts, attemptKey(id, known.attemptId));
  } else if (known?.status !== 'running' || known.attemptId !== attemptId) return state;

  // The assertion holds because the branch above has returned unless a running child was found.
  const child = isSpawned ? spawnedChildOf(id, attemptId, update) : childProgressOf(known!, update);
  const others = subagents.filter((one) => one.id !== id);
  let bounded = subagents;
  // The list holds at most 50, so a known child has at most 49 others and only a new one gets
  // here. It takes the place of the oldest child that is no longer running; if all 50 run, it is
  // left out.
  if (others.length >= childBound) {
    const oldest = others.find(({ status }) => status !== 'running');
    if (!oldest) return state;
    bounded = subagents.filter((one) => one !== oldest);
  }
  return {
    ...state,
    retiredAttempts,
    presentation: {
      ...state.presentation,
      subagents: known ? bounded.map((one) => (one.id === id ? child : one)) : [...bounded, child],
    },
  };
}

/** What stays once the turn has ended. */
export function finishGrokPresentation(presentation: GrokPresentation): GrokPresentation {
  // Takes the activity out first, so one that is still running doesn't come back with the rest; a
  // finished one is added again.
  const { activity, ...rest } = presentation;
  return {
    ...rest,
    ...(activity && activity.status !== 'running' && { activity }),
    subagents: presentation.subagents.map((one) =>
      one.status === 'running' ? { ...one, status: 'unobserved' } : one,
    ),
  };
}

/**
 * Encoding the pair as JSON keeps ids from running together and sets a missing attempt,
 * `["c",null]`, apart from `["c","1"]`.
 */
function attemptKey(id: string, attemptId: string | undefined): string {
  return JSON.stringify([id, attemptId ?? null]);
}

function spawnedChildOf(
  id: string,
  attemptId: string | undefined,
  update: PlainRecord,
): GrokSubagent {
  const title = update.title ?? update.description ?? update.agent_name;
  return {
    id,
    ...(attemptId !== undefined && { attemptId }),
    status: 'running',
    ...(typeof title === 'string' && { title }),
  };
}

/**
 * Builds on the known child, so the title stays, and so does the last detail if this update brings
 * none. An end without a status counts as `completed`.
 */
function childProgressOf(known: GrokSubagent, update: PlainRecord): GrokSubagent {
  const { sessionUpdate, status, message, summary } = update;
  const detail = message ?? summary;
  const isFinished = sessionUpdate === 'subagent_finished';
  return {
    ...known,
    ...(isFinished && { status: typeof status === 'string' ? status : 'completed' }),
    ...(typeof detail === 'string' && { detail }),
  };
}

function lastOf(items: readonly string[], item: string): string[] {
  return [...items, item].slice(-REMEMBERED);
}
