// How servers of models tell why they refuse a call. Each has a form of its own, and some refuse within a stream
// that began well.

import { isPlainRecord, type PlainRecord } from '@zorlen/core';

const MAX_LINE_CHARACTERS = 1000; // of a refusal in plain text
const MAX_DEPTH = 5; // gateways wrap the refusals of those behind them

/** The server's words in the body of a refusal, or in the text of one. A web page has none for people. */
export function wordsOfRefusal(body: unknown, depth = MAX_DEPTH): string | undefined {
  if (typeof body === 'string') return wordsOfText(body, depth);
  if (depth === 0) return undefined;
  if (Array.isArray(body)) {
    const each = body.map((one: unknown) => wordsOfRefusal(one, depth - 1));
    return each.filter(Boolean).join('; ') || undefined;
  }
  if (!isPlainRecord(body)) return undefined;
  const { loc, msg, message, error, detail, metadata } = body;
  if (typeof msg === 'string') return Array.isArray(loc) ? `${loc.join('.')}: ${msg}` : msg;
  const words = [message, error, detail].map((one) => wordsOfRefusal(one, depth - 1)).find(Boolean);
  // "Provider returned error" says nothing without what that provider said.
  const raw = isPlainRecord(metadata) ? wordsOfRefusal(metadata.raw, depth - 1) : undefined;
  return words && raw && !words.includes(raw) ? `${words}: ${raw}` : (words ?? raw);
}

function wordsOfText(text: string, depth: number): string | undefined {
  const trimmed = text.trim();
  if (/^[[{]/.test(trimmed) && depth > 0) {
    const body = readJson(trimmed);
    if (body !== undefined) return wordsOfRefusal(body, depth - 1);
  }
  if (/^[<{]/.test(trimmed)) return undefined; // a web page, or JSON that broke off
  return trimmed.split(/[\r\n]/, 1)[0]!.slice(0, MAX_LINE_CHARACTERS) || undefined;
}

/** What providers say when an account has no credit left. Limits of a minute come with the same status. */
const creditWords: ReadonlySet<unknown> = new Set([
  'insufficient_quota',
  'exceeded_current_quota_error',
  'billing_error',
]);

export function lacksCredit({ type, code }: PlainRecord, status: number | undefined): boolean {
  return status === 402 || creditWords.has(type) || creditWords.has(code);
}

/** Some servers check the calls of a model themselves, and refuse the answer. The model may well do better. */
export function isForCall({ code }: PlainRecord): boolean {
  return code === 'tool_use_failed';
}

/**
 * Templates of some models, such as Mistral's, take the words of the person and of the model by turns alone, and no long
 * ids of calls. Those of Llama take one call at a time. Servers fill them in with each request.
 */
export function isForTemplate(words: unknown): boolean {
  const refusals =
    /roles must alternate|call ids should be alphanumeric|only supports single tool-calls/i;
  return typeof words === 'string' && refusals.test(words);
}

/** Why a server had to end a stream, told in a line that no client reads. */
export function faultInStream(text: string): string | undefined {
  const [, told] = /^error: *([{[].*)$/m.exec(text) ?? [];
  return told === undefined ? undefined : wordsOfRefusal(told);
}

/** A refusal within a stream, as if it had come in the place of the stream. */
export interface LateRefusal {
  readonly status: number;
  readonly body: PlainRecord;
}

/** Looks for the refusal that ended a stream, in the last part of its text. */
export function refusalInStream(text: string): LateRefusal | undefined {
  // Some servers refuse without a stream, but with the status of a success.
  const whole = /^\s*[[{]/.test(text) ? [text] : [];
  for (const event of [...whole, ...text.split(/\r?\n\r?\n/)].toReversed()) {
    const refusal = refusalInEvent(event);
    if (refusal) return refusal;
  }
  return undefined;
}

function refusalInEvent(event: string): LateRefusal | undefined {
  const lines = event.split(/\r?\n/);
  const valuesOf = (field: string) =>
    lines.filter((line) => line.startsWith(field)).map((line) => line.slice(field.length).trim());
  const data = valuesOf('data:').join('\n') || event;
  const read = readJson(data);
  const body = Array.isArray(read) ? (read[0] as unknown) : read;
  const isError = valuesOf('event:').includes('error');
  if (!isPlainRecord(body)) {
    const message = isError ? wordsOfRefusal(data) : undefined;
    return message === undefined ? undefined : lateRefusal({ message });
  }
  const response = isPlainRecord(body.response) ? body.response : {};
  const error = body.error ?? response.error;
  if (error) return lateRefusal(isPlainRecord(error) ? error : { message: error });
  if (isError || body.type === 'error') return lateRefusal(body);
  return heldBack(body, response);
}

function lateRefusal(error: PlainRecord): LateRefusal {
  const { type, code } = error;
  const status = [code, type].map(statusOf).find(Boolean) ?? 400;
  const kind = type === 'error' ? code : (type ?? code); // "error" is the type of the event
  const details = { ...(isPlainRecord(error.details) && error.details), isWithinStream: true };
  const told = { ...error, type: kind, message: wordsOfRefusal(error), details };
  return { status, body: { error: told } };
}

const statuses: Readonly<Record<string, number>> = {
  authentication_error: 401,
  invalid_api_key: 401,
  billing_error: 402,
  permission_error: 403,
  model_not_found: 404,
  not_found_error: 404,
  request_too_large: 413,
  exceeded_current_quota_error: 429,
  insufficient_quota: 429,
  rate_limit_error: 429,
  rate_limit_exceeded: 429,
  api_error: 500,
  internal_error: 500,
  internal_server_error: 500,
  server_error: 500,
  server_is_overloaded: 503,
  service_unavailable: 503,
  service_unavailable_error: 503,
  slow_down: 503,
  timeout_error: 504,
  overloaded_error: 529,
};

/** The HTTP status that a refusal's code or type stands for. Some are the status itself. */
function statusOf(name: unknown): number | undefined {
  const number = Number(name);
  if (Number.isInteger(number) && number >= 400 && number < 600) return number;
  const known = typeof name === 'string' ? name.toLowerCase() : '';
  return Object.hasOwn(statuses, known) ? statuses[known] : undefined;
}

/** Whether an answer that ends for this reason was held back by a filter. */
export function isFilterReason(reason: string): boolean {
  return /blocklist|content_?filter|guardrail|prohibited|recitation|refusal|safety|sensitive/i.test(
    reason,
  );
}

/** Filters end an answer without an error. Few say more than that. */
function heldBack(body: PlainRecord, { incomplete_details: cut }: PlainRecord) {
  const [choice] = Array.isArray(body.choices) ? (body.choices as readonly unknown[]) : [];
  const delta = isPlainRecord(body.delta) ? body.delta : {};
  const reason =
    (isPlainRecord(choice) && choice.finish_reason) ||
    (isPlainRecord(cut) && cut.reason) ||
    delta.stop_reason;
  if (typeof reason !== 'string' || !isFilterReason(reason)) return undefined;
  const { stop_details: details } = delta;
  const told = isPlainRecord(details) ? wordsOfRefusal(details.explanation) : undefined;
  const message = `The model’s provider holds this answer back${told ? `: ${told}` : '. Say it in other words, or choose another model.'}`;
  return { status: 400, body: { error: { message } } };
}

function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
