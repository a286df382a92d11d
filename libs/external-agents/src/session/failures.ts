/*
 * Turns what goes wrong in a session into one shape with a code, a message and details. Thrown
 * errors enter through failureOfTurn, which separates errors that already carry their meaning from
 * failed calls of the agent; the latter are reduced to a CallError and then searched for a missing
 * sign-in or a refused model. For stops that the agent reports itself, stopIn reads a Stop out of
 * metadata and stopped makes a failure of a Stop. Failures that are not recognised end as
 * EXTERNAL_AGENT_FAILED.
 */
import {
  CodedError,
  codeOf,
  isPlainRecord,
  messageOf,
  type JsonObject,
  type PlainRecord,
} from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';
import type { Stop, UsageLimit } from '../dialects/dialect.ts';
import { loginOf, type LoginOffer } from '../requests/login.ts';

export interface AgentFailure {
  readonly code: string;
  readonly message: string;
  readonly details?: JsonObject;
}

/** What is known of a session when something fails in it. */
export interface FailureContext {
  readonly adapter: AcpAdapter;
  readonly authMethods: readonly PlainRecord[];
  readonly limit: UsageLimit | undefined;
}

/** A failed call of the agent, before it is known what it means. */
export interface CallError {
  readonly message: string;
  readonly code?: string | number;
  readonly details?: PlainRecord;
  readonly stderr: string;
}

const loginRequired = -32_000;

/** The failure of a turn, whether Qiv has refused it or the agent has. */
export function failureOfTurn(
  context: FailureContext,
  error: unknown,
  stderr: string,
): AgentFailure {
  // `Object()` turns null and undefined into an empty object, so anything that was thrown can be
  // destructured.
  const { code, details } = Object(error) as PlainRecord;
  const isOwn = typeof code === 'string' && (error instanceof CodedError || details !== undefined);
  return isOwn
    ? failureOfError(error, context.adapter)
    : failureOfCall(context, callError(error, stderr));
}

export function callError(error: unknown, stderr: string): CallError {
  // `data`, where JSON-RPC errors carry their extras, stands in when `details` is undefined.
  // Either is kept only if it is a plain record.
  const { code, data, details = data } = Object(error) as PlainRecord;
  return {
    message: messageOf(error),
    ...((typeof code === 'string' || typeof code === 'number') && { code }),
    ...(isPlainRecord(details) && { details }),
    stderr,
  };
}

export function failureOfCall(context: FailureContext, error: CallError): AgentFailure {
  const { code, message, details, stderr } = error;
  // The order matters: a string code is passed on as it is, and only then are the numeric code and
  // the wording interpreted.
  if (typeof code === 'string') {
    return { code, message, ...(details && { details: details as JsonObject }) };
  }
  if (code === loginRequired) return signInFailure(context);
  const reason = reasonIn(error);
  if (refusesModel(reason)) return { code: 'EXTERNAL_AGENT_MODEL_UNAVAILABLE', message: reason };
  return unexpected(context.adapter, reason, stderr);
}

/** Where the protocol calls a failure internal, agents tell beside that what it was. */
function reasonIn({ message, details = {} }: CallError): string {
  // With the message `Internal error` and the detail `Unknown model x`, the reason becomes the
  // detail, and failureOfCall then reports an unavailable model. Any other message is kept,
  // whatever the details say.
  const told = [details.message, details.details].find((text) => typeof text === 'string' && text);
  return /^internal error\.?$/i.test(message) && told ? (told as string) : message;
}

export function failureOfError(error: unknown, adapter: AcpAdapter): AgentFailure {
  const code = codeOf(error);
  const message = messageOf(error);
  if (code === undefined) return unexpected(adapter, message);
  const { details } = Object(error) as PlainRecord;
  return { code, message, ...(isPlainRecord(details) && { details: details as JsonObject }) };
}

/** The failure of a turn that the agent itself has stopped. */
export function stopped(context: FailureContext, stop: Stop, now: number): AgentFailure {
  const { category, actions } = stop;
  if (category === 'access') return signInFailure(context);
  const title = sentenceOf(stop.title);
  const { limit, adapter } = context;
  // `resetsAt` is in seconds and `now` in milliseconds: a reset at 100 still lies ahead at 99,000.
  // The limit joins the details only while its reset is to come.
  const resets = category === 'limit' && limit && limit.resetsAt * 1000 > now;
  const code =
    category === 'limit'
      ? 'EXTERNAL_AGENT_LIMIT_REACHED'
      : refusesModel(title)
        ? 'EXTERNAL_AGENT_MODEL_UNAVAILABLE'
        : 'EXTERNAL_AGENT_FAILED';
  const failure = { category, title, actions: [...actions] };
  const details: JsonObject = { agentId: adapter.id, failure, ...(resets && { ...limit }) };
  return { code, message: title, details };
}

/** A stop that the answer to a prompt tells in its metadata. */
export function stopIn(metadata: unknown): Stop | undefined {
  if (!isPlainRecord(metadata)) return undefined;
  // The error may lie in the metadata itself or one level down, under any key. The outer one is
  // tried first.
  const told = [metadata, ...Object.values(metadata)].find(
    (value) => isPlainRecord(value) && isPlainRecord(value.error),
  ) as { readonly error: PlainRecord } | undefined;
  const message = told?.error.message;
  if (typeof message !== 'string') return undefined;
  const kind = `${told!.error.type ?? told!.error.code ?? ''} ${message}`;
  // Access is tested before limits, so a message that mentions both asks for a sign-in. `{ x: {
  // error: { message: 'Rate limit hit' } } }` becomes a limit with a retry.
  if (/unauthorized|not logged in|sign in/i.test(kind)) {
    return { category: 'access', title: message, actions: ['login'] };
  }
  const isLimit = /usage.?limit|rate.?limit|quota/i.test(kind);
  return { category: isLimit ? 'limit' : 'service', title: message, actions: ['retry'] };
}

function signInFailure({ adapter, authMethods }: FailureContext): AgentFailure {
  const title = `${adapter.displayName} needs you to sign in.`;
  // No host is passed, so the commands are written for the platform and runtime of this process.
  const login: LoginOffer = loginOf(adapter, authMethods);
  return {
    code: 'EXTERNAL_AGENT_LOGIN_REQUIRED',
    message: title,
    details: {
      agentId: adapter.id,
      failure: { category: 'access', title, actions: ['login', 'retry'] },
      login: login as unknown as JsonObject,
    },
  };
}

/**
 * The title keeps the bare message, while the outer message names the agent. Empty stderr adds no
 * diagnostics.
 */
function unexpected(adapter: AcpAdapter, message: string, stderr = ''): AgentFailure {
  return {
    code: 'EXTERNAL_AGENT_FAILED',
    message: `${adapter.displayName} stopped unexpectedly: ${message}`,
    details: {
      agentId: adapter.id,
      failure: { category: 'internal', title: message, actions: ['retry'] },
      ...(stderr && { diagnostics: stderr }),
    },
  };
}

/**
 * Both patterns must match: `File not found` names no model, and `Models unavailable` fails the
 * first because of its plural.
 */
function refusesModel(message: string): boolean {
  return (
    /\bmodel\b/i.test(message) &&
    /not (?:available|supported|found|exist)|unavailable|unsupported|unknown|does not exist|no access/i.test(
      message,
    )
  );
}

function sentenceOf(title: string): string {
  const text = title.trim();
  // Destructuring takes a whole code point, so a first character of two code units is not split.
  // `quota used up` becomes `Quota used up.`, and a closing mark that is already there is kept.
  const [first = ''] = text;
  return first.toUpperCase() + text.slice(first.length) + (/[.!?…]$/.test(text) ? '' : '.');
}
