import { codeOf, isPlainRecord, messageOf, type JsonObject, type PlainRecord } from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';
import { loginOf, type LoginOffer } from '../requests/login.ts';

export interface AgentFailure {
  readonly code: string;
  readonly message: string;
  readonly details?: JsonObject;
}

export type FailureAction = 'retry' | 'login' | 'new_session';

export interface Stop {
  readonly category: 'internal' | 'service' | 'limit' | 'access' | 'request';
  /** The sentence that is shown. */
  readonly title: string;
  readonly actions: readonly FailureAction[];
}

/** The agent's usage limit. */
export interface UsageLimit {
  /** Seconds since the epoch. */
  readonly resetsAt: number;
  readonly window?: string;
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

export function callError(error: unknown, stderr: string): CallError {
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
  if (typeof code === 'string') {
    return { code, message, ...(details && { details: details as JsonObject }) };
  }
  if (code === loginRequired) return signInFailure(context);
  if (refusesModel(message)) return { code: 'EXTERNAL_AGENT_MODEL_UNAVAILABLE', message };
  return unexpected(context.adapter, message, stderr);
}

export function failureOfError(error: unknown, adapter: AcpAdapter): AgentFailure {
  const code = codeOf(error);
  const message = messageOf(error);
  if (code === undefined) return unexpected(adapter, message);
  const { details } = Object(error) as PlainRecord;
  return { code, message, ...(isPlainRecord(details) && { details: details as JsonObject }) };
}

/** A turn that the agent itself has stopped, and the limit to remember. */
export function stopped(
  context: FailureContext,
  stop: Stop,
  metadata: unknown,
  now: number,
): { readonly failure: AgentFailure; readonly limit: UsageLimit | undefined } {
  if (stop.category === 'access') {
    return { failure: signInFailure(context), limit: context.limit };
  }
  const title = sentenceOf(stop.title);
  const limit = codexLimitOf(metadata) ?? context.limit;
  const resets = stop.category === 'limit' && limit && limit.resetsAt * 1000 > now;
  const code =
    stop.category === 'limit'
      ? 'EXTERNAL_AGENT_LIMIT_REACHED'
      : refusesModel(title)
        ? 'EXTERNAL_AGENT_MODEL_UNAVAILABLE'
        : 'EXTERNAL_AGENT_FAILED';
  const failure = { category: stop.category, title, actions: [...stop.actions] };
  const details: JsonObject = { agentId: context.adapter.id, failure, ...(resets && { ...limit }) };
  return { failure: { code, message: title, details }, limit };
}

/** A stop that the answer to a prompt tells in its metadata. */
export function stopIn(metadata: unknown): Stop | undefined {
  if (!isPlainRecord(metadata)) return undefined;
  const told = [metadata, ...Object.values(metadata)].find(
    (value) => isPlainRecord(value) && isPlainRecord(value.error),
  ) as { readonly error: PlainRecord } | undefined;
  const message = told?.error.message;
  if (typeof message !== 'string') return undefined;
  const kind = `${told!.error.type ?? told!.error.code ?? ''} ${message}`;
  if (/unauthorized|not logged in|sign in/i.test(kind)) {
    return { category: 'access', title: message, actions: ['login'] };
  }
  const isLimit = /usage.?limit|rate.?limit|quota/i.test(kind);
  return { category: isLimit ? 'limit' : 'service', title: message, actions: ['retry'] };
}

/** Codex tells in seconds from now or as a time when a limit resets. */
function codexLimitOf(metadata: unknown): UsageLimit | undefined {
  return limitIn(isPlainRecord(metadata) ? (metadata.rateLimits ?? metadata.codex) : undefined);
}

/** The Claude adapter tells it beside the usage. */
export function claudeLimitOf(metadata: unknown): UsageLimit | undefined {
  return limitIn(isPlainRecord(metadata) ? (metadata.rateLimit ?? metadata.claudeCode) : undefined);
}

function limitIn(value: unknown): UsageLimit | undefined {
  if (!isPlainRecord(value)) return undefined;
  const inside = isPlainRecord(value.rateLimit) ? value.rateLimit : value;
  const { resetsAt, window, rateLimitType } = inside;
  if (typeof resetsAt !== 'number' || !Number.isFinite(resetsAt)) return undefined;
  const named = window ?? rateLimitType;
  return { resetsAt, ...(typeof named === 'string' && { window: named }) };
}

function signInFailure({ adapter, authMethods }: FailureContext): AgentFailure {
  const title = `${adapter.displayName} needs you to sign in.`;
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
  const [first = ''] = text;
  return first.toUpperCase() + text.slice(first.length) + (/[.!?…]$/.test(text) ? '' : '.');
}
