// Refusals and failures of the model gateway, as one error with stable codes.

import type { AssistantMessage } from '@earendil-works/pi-ai';
import { isContextOverflow } from '@earendil-works/pi-ai/utils/overflow';
import { CodedError, isPlainRecord, type PlainRecord } from '@zorlen/core';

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
  const body: unknown = await response.json().catch(() => undefined);
  const reason = statusText ? ` ${statusText}` : '';
  const fallback = `Qiv model gateway returned HTTP ${status}${reason}.`;
  const told = isPlainRecord(body)
    ? (gatewayEnvelopeError(body, status, fallback) ?? flattenedGatewayError(body, status))
    : undefined;
  const code = gatewayErrorCode(undefined, status);
  const error = told ?? new GatewayModelTransportError({ code, message: fallback, status });
  // Servers that stand before a gateway refuse without JSON, and say all the same how long to wait.
  const wait = headers.get('retry-after')?.trim() ?? '';
  if (!/^\d+$/.test(wait)) return error;
  const details = { ...error.details, retryAfterSeconds: Number(wait) };
  return new GatewayModelTransportError({ ...error, message: error.message, details });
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

const brokenStream = /parse|malformed|sse|stream ended|finish_reason|message_stop|content block/i;

/** What a provider's client tells by its message alone. */
export function streamFailureError(message: string): GatewayModelTransportError {
  const code = contextWindowRefusal(message)
    ? 'INVALID_REQUEST'
    : brokenStream.test(message)
      ? 'MALFORMED_RESPONSE'
      : 'PROVIDER_UNAVAILABLE';
  return new GatewayModelTransportError({ code, message });
}

/** Each provider has words of its own for a request that doesn't fit the model's context window. */
function contextWindowRefusal(errorMessage: string): boolean {
  return isContextOverflow({ stopReason: 'error', errorMessage } as AssistantMessage);
}

function envelopeError(
  envelope: PlainRecord,
  type: unknown,
  status: number | undefined,
  fallback: string,
): GatewayModelTransportError {
  const code = gatewayErrorCode(type, status);
  return new GatewayModelTransportError({
    code,
    message: textOf(envelope.message) ?? fallback,
    status,
    details: detailsOf(envelope),
    ...(code === 'UNKNOWN_GATEWAY_ERROR' && { rawType: textOf(type) }),
  });
}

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

function detailsOf({ details }: PlainRecord): PlainRecord | undefined {
  return isPlainRecord(details) ? details : undefined;
}
