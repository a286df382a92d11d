// Refusals and failures of the model gateway, as one error with stable codes.

import type { AssistantMessage } from '@earendil-works/pi-ai';
import { isContextOverflow } from '@earendil-works/pi-ai/utils/overflow';
import { CodedError, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { failureAmong } from '../contract/failure-diagnostic.ts';
import {
  faultInStream,
  isForCall,
  isForTemplate,
  lacksCredit,
  refusalInStream,
  wordsOfRefusal,
} from './refusal-forms.ts';

/** Codes that the gateway itself names, and those that stand for a plain HTTP status. */
const gatewayModelErrorCodes = [
  'INVALID_REQUEST',
  'UNAUTHENTICATED',
  'UNKNOWN_GATEWAY_ERROR',
  'REQUEST_TOO_LARGE',
  'RATE_LIMITED',
  'PROVIDER_UNAVAILABLE',
  'MALFORMED_RESPONSE',
  'INSUFFICIENT_CREDIT',
  'MODEL_UNAVAILABLE',
  'ACCOUNT_SUSPENDED',
] as const;

export type GatewayModelErrorCode = (typeof gatewayModelErrorCodes)[number];

export function isGatewayModelErrorCode(value: unknown): value is GatewayModelErrorCode {
  return gatewayModelErrorCodes.includes(value as GatewayModelErrorCode);
}

interface GatewayFailure {
  readonly message: string;
  readonly cause?: unknown;
  readonly code: GatewayModelErrorCode;
  /** The status of the HTTP answer. */
  readonly status?: number | undefined;
  /** The gateway's own name for a failure that is none of our codes. */
  readonly rawType?: string | undefined;
  readonly details?: PlainRecord | undefined;
}

export class GatewayModelTransportError extends CodedError {
  declare readonly code: GatewayModelErrorCode;
  readonly status: number | undefined;
  readonly rawType: string | undefined;
  readonly details: PlainRecord | undefined;

  constructor({ message, cause, code, status, rawType, details }: GatewayFailure) {
    super(code, message, cause === undefined ? undefined : { cause });
    this.status = status;
    this.rawType = rawType;
    this.details = details;
  }
}

export function gatewayErrorCode(
  value: unknown,
  status: number | undefined,
): GatewayModelErrorCode {
  if (isGatewayModelErrorCode(value)) return value;
  if (typeof value === 'string') return 'UNKNOWN_GATEWAY_ERROR';
  if (status === 401) return 'UNAUTHENTICATED';
  if (status === 403) return 'UNKNOWN_GATEWAY_ERROR'; // a refusal of the account, not of its sign-in
  if (status === 413) return 'REQUEST_TOO_LARGE';
  if (status === 429) return 'RATE_LIMITED';
  return status !== undefined && status >= 500 ? 'PROVIDER_UNAVAILABLE' : 'INVALID_REQUEST';
}

/** The failure that a body {error: {type, message, details}}, or {type: "error", …}, tells of. */
export function gatewayEnvelopeError(
  body: PlainRecord,
  status: number | undefined,
  fallback: string,
): GatewayModelTransportError | undefined {
  const envelope = isPlainRecord(body.error)
    ? body.error
    : body.type === 'error'
      ? body
      : undefined;
  return envelope && envelopeError(envelope, envelope.type, status, fallback);
}

/** The failure that a body {code, message} tells of. */
export function flattenedGatewayError(
  body: PlainRecord,
  status: number | undefined,
): GatewayModelTransportError | undefined {
  const { code } = body;
  if (!isGatewayModelErrorCode(code)) return undefined;
  const message = textOf(body.message) ?? textOf(body.error) ?? code;
  return new GatewayModelTransportError({ code, message, status, details: detailsOf(body) });
}

/** Reads why the gateway refused a call. */
export async function gatewayResponseError(
  response: Response,
): Promise<GatewayModelTransportError> {
  const { status, statusText, headers } = response;
  const reason = statusText ? ` ${statusText}` : '';
  const fallback = `Qiv model gateway returned HTTP ${status}${reason}.`;
  const error = bodyError(await response.text().catch(() => ''), status, fallback);
  // Servers that stand before a gateway refuse without JSON, and say all the same how long to wait.
  const wait = headers.get('retry-after')?.trim() ?? '';
  if (!/^\d+$/.test(wait)) return error;
  const details = { ...error.details, retryAfterSeconds: Number(wait) };
  return new GatewayModelTransportError({ ...error, message: error.message, details });
}

function bodyError(text: string, status: number, fallback: string): GatewayModelTransportError {
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    body = undefined; // plain text, or a web page
  }
  const [first] = Array.isArray(body) ? (body as readonly unknown[]) : [body];
  const told = isPlainRecord(first)
    ? (gatewayEnvelopeError(first, status, fallback) ?? flattenedGatewayError(first, status))
    : undefined;
  if (told) return told;
  const code = codeOfRefusal(isPlainRecord(first) ? first : {}, undefined, status);
  const message = wordsOfRefusal(text) ?? fallback;
  const details = isForTemplate(text) ? { isForTemplate: true } : undefined;
  return new GatewayModelTransportError({ code, message, status, details });
}

const gatewayFrameMarker = 'qiv_gateway';

/** Why the gateway itself ended a stream that it relayed. Answers may quote the marker, so each event is tried. */
export function gatewayFailureFrame(
  relayed: string,
  status: number | undefined,
): GatewayModelTransportError | undefined {
  for (const event of relayed.split(/\r?\n\r?\n/)) {
    if (!event.includes(gatewayFrameMarker)) continue;
    const error = failureIn(event);
    if (!error) continue;
    return envelopeError(error, error.code, status, 'The model gateway ended this stream.');
  }
  return undefined;
}

/** Why the provider itself ended a stream, told by the last part of its text. */
export function lateRefusalError(relayed: string): GatewayModelTransportError | undefined {
  const refusal = refusalInStream(relayed);
  return (
    refusal &&
    gatewayEnvelopeError(refusal.body, refusal.status, 'The model’s provider ended this answer.')
  );
}

/** What went wrong in the server while it answered. It may answer the next time. */
export function toldFaultError(relayed: string): GatewayModelTransportError | undefined {
  const message = faultInStream(relayed);
  if (message === undefined) return undefined;
  return new GatewayModelTransportError({ code: 'PROVIDER_UNAVAILABLE', message, status: 500 });
}

const brokenStream =
  /parse|malformed|sse|stream ended|finish_reason|message_stop|content block|in json|json input/i;

/** What a provider's client tells by its message alone. */
export function streamFailureError(message: string): GatewayModelTransportError {
  const code = contextWindowRefusal(message)
    ? 'INVALID_REQUEST'
    : brokenStream.test(message)
      ? 'MALFORMED_RESPONSE'
      : 'PROVIDER_UNAVAILABLE';
  return new GatewayModelTransportError({ code, message });
}

/** What the server says when a request doesn't fit the model's context window, and nothing for other answers. */
export function wordsOfOverflow(answer: AssistantMessage): string | undefined {
  if (answer.stopReason !== 'error') return undefined;
  // Clients leave out the words of some servers.
  const words = [failureAmong(answer.diagnostics)?.message, answer.errorMessage];
  return words.find((one) => one !== undefined && contextWindowRefusal(one));
}

/**
 * Each provider has words of its own for that. These are LM Studio's, as it writes them, and OpenAI's for a request that
 * alone is more than the account may send in a minute.
 */
const otherOverflow =
  /tokens when (?:the )?context (?:the )?overflows|tokens must be reduced in order to run/i;

function contextWindowRefusal(errorMessage: string): boolean {
  const answer = { stopReason: 'error', errorMessage } as AssistantMessage;
  return otherOverflow.test(errorMessage) || isContextOverflow(answer);
}

function envelopeError(
  envelope: PlainRecord,
  type: unknown,
  status: number | undefined,
  fallback: string,
): GatewayModelTransportError {
  const code = codeOfRefusal(envelope, type, status);
  return new GatewayModelTransportError({
    code,
    message: wordsOfRefusal(envelope) ?? fallback,
    status,
    details: detailsOf(envelope),
    ...(code === 'UNKNOWN_GATEWAY_ERROR' && { rawType: textOf(type) }),
  });
}

function codeOfRefusal(
  refusal: PlainRecord,
  type: unknown,
  status: number | undefined,
): GatewayModelErrorCode {
  const isUnpaid = !isGatewaysOwn(type) && lacksCredit(refusal, status);
  return isUnpaid ? 'INSUFFICIENT_CREDIT' : gatewayErrorCode(type, status);
}

/** The gateway writes its names in capitals. What it calls otherwise than a lack of credit is something else. */
const isGatewaysOwn = (type: unknown) => typeof type === 'string' && /^[A-Z][A-Z_]+$/.test(type);

function failureIn(event: string): PlainRecord | undefined {
  const lines = event.split(/\r?\n/).filter((line) => line.startsWith('data:'));
  const data = lines.map((line) => line.slice('data:'.length).trim()).join('\n');
  let body: unknown;
  try {
    body = JSON.parse(data);
  } catch {
    return undefined;
  }
  const error = isPlainRecord(body) ? body.error : undefined;
  const isOurs = isPlainRecord(error) && error.type === 'qiv_gateway';
  return isOurs && typeof error.code === 'string' ? error : undefined;
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

function detailsOf(refusal: PlainRecord): PlainRecord | undefined {
  const details = isPlainRecord(refusal.details) ? refusal.details : undefined;
  if (isForCall(refusal)) return { ...details, isForCall: true };
  return isForTemplate(refusal.message) ? { ...details, isForTemplate: true } : details;
}
