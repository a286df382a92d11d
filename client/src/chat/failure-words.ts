import type { CommandAnswer, FailureDetail } from '@zorlen/agent-host/contract';
import { getOwn } from '@zorlen/core';
import { reasonOf } from '../reason-of.ts';

/** What happened, and what to do about it. The chat's log keeps the words of those who failed. */
const words: Readonly<Record<string, string>> = {
  HOST_CLOSED: 'Qiv was closed while the agent worked.',
  HOST_FAULT: 'Something went wrong in Qiv. Try it once more.',
  INSUFFICIENT_CREDIT: 'Your account with the model’s provider has no credit left. Add some there.',
  ACCOUNT_SUSPENDED: 'The model’s provider has closed your account. Ask them why.',
  LEADERSHIP_LOST: 'Another window of Qiv goes on with this chat.',
  LOG_FENCED: 'Another window of Qiv goes on with this chat.',
  MALFORMED_RESPONSE: 'The connection to the model broke off before the answer was complete.',
  MODEL_STREAM_STALLED: 'The model has fallen silent in the middle of its work.',
  MODEL_UNAVAILABLE: 'The provider doesn’t offer this model now. Choose another one.',
  PROVIDER_UNAVAILABLE:
    'The model’s server can’t be reached, or has a fault. Look whether you are online and the server runs.',
  RATE_LIMITED: 'The model’s provider takes no more requests from you for now.',
  REQUEST_TOO_LARGE:
    'This is more than the model’s server takes at once. Attach less, or begin a new chat.',
  RUN_ABANDONED: 'Qiv ended while the agent worked.',
  UNAUTHENTICATED:
    'The model’s provider refuses your key. Choose “Provider …” below the message to enter another one.',
  USER_STOPPED: 'You stopped this turn.', // only the last turn can be resumed, and has a button for it
};

/** Why the agent can't begin yet, if it can by itself a little later: the files of its last turn wait to be saved. */
export function wordsOfDelay({ code, details }: CommandAnswer): string | undefined {
  const { state, reason } = (details ?? {}) as {
    readonly state?: string;
    readonly reason?: string;
  };
  if (code !== 'CHAT_RUN_LIVE' || state !== 'settling') return undefined;
  const isFull = /ENOSPC|disk is full/i.test(reason ?? '');
  const cause = isFull ? 'The disk is full.' : 'What the agent did last can’t be saved yet.';
  return `${cause} The agent goes on by itself once ${isFull ? 'there is room' : 'it is saved'}.`;
}

const times = new Intl.DateTimeFormat(undefined, { timeStyle: 'short' });
const daysAndTimes = new Intl.DateTimeFormat(undefined, {
  dateStyle: 'medium',
  timeStyle: 'short',
});

/** Providers have names of their own for failures, and the HTTP status in common. */
const codesOfStatus: Readonly<Record<number, string>> = {
  401: 'UNAUTHENTICATED',
  404: 'MODEL_UNAVAILABLE',
  413: 'REQUEST_TOO_LARGE',
  429: 'RATE_LIMITED',
  500: 'PROVIDER_UNAVAILABLE',
  502: 'PROVIDER_UNAVAILABLE',
  503: 'PROVIDER_UNAVAILABLE',
  504: 'PROVIDER_UNAVAILABLE',
  529: 'PROVIDER_UNAVAILABLE', // overloaded
};

/** What a refusal is called that gives no reason. */
const withoutWords = /^Qiv model gateway returned HTTP \d+/;

interface Failure extends FailureDetail {
  readonly status?: number;
}

const ends = {
  failed: 'The agent couldn’t go on.',
  cancelled: 'You stopped this turn.',
  cut: 'The answer ends here because the model writes no longer ones. Ask it to go on.',
} as const;

/** Tells people how a turn ended whose work wasn't done. */
export function wordsOfEnd({
  state,
  failure,
}: {
  readonly state: keyof typeof ends;
  readonly failure?: Failure;
}): string {
  return failure ? wordsOfFailure(failure) : ends[state];
}

/** Tells people why a turn has failed. */
export function wordsOfFailure(failure: Failure, now = new Date()): string {
  const { code, message, status = 0, details = {} } = failure;
  const { retryAfterSeconds, resetsAt, cause } = details;
  const known = getOwn(words, code) ?? getOwn(words, codeOfStatus(failure) ?? '');
  const isToldWell = known === undefined || cause === 'awaiting-approval';
  const isServers = status >= 400 && !withoutWords.test(message);
  const parts = [isToldWell ? reasonOf(message) : known];
  if (!isToldWell && isServers) {
    if (known === words['PROVIDER_UNAVAILABLE']) parts[0] = 'The model’s server can’t answer now.';
    parts.push(`It says: “${reasonOf(message)}”`);
  }
  if (typeof retryAfterSeconds === 'number') {
    parts.push(`Wait ${lengthOf(retryAfterSeconds)} before you go on.`);
  }
  if (typeof resetsAt === 'number') {
    const end = new Date(resetsAt * 1000);
    const isToday = end.toDateString() === now.toDateString();
    if (end > now) parts.push(`The limit ends at ${(isToday ? times : daysAndTimes).format(end)}.`);
  }
  return parts.join(' ');
}

/** Not only a model can be missing: servers say 404 of a wrong address, too. */
function codeOfStatus({ status = 0, message }: Failure): string | undefined {
  const isOfModel = /\bmodel\b/i.test(message) && !withoutWords.test(message);
  return status === 404 && !isOfModel ? undefined : codesOfStatus[status];
}

/** Qiv itself waits for some minutes, so what is left to people takes hours or days. */
function lengthOf(seconds: number): string {
  const [unit, length] = units.find((one) => seconds >= 2 * one[1]) ?? (['second', 1] as const);
  const count = Math.ceil(seconds / length);
  return `${count} ${unit}${count === 1 ? '' : 's'}`;
}

const units = [
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const;
