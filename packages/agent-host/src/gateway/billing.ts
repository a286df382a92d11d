// What the gateway's billing service tells of model calls that an account pays for.

import { after, CodedError } from '@zorlen/core';
import { z } from 'zod';
import { gatewayResponseError, GatewayModelTransportError } from './errors.ts';

export interface BillingConfiguration {
  readonly baseUrl: string;
  /** The token of whoever is signed in. */
  readonly auth?: () => Promise<string | undefined>;
  readonly fetch?: typeof globalThis.fetch;
  /** Milliseconds that a look-up may take. */
  readonly lookupTimeout?: number;
}

/** What became of a call. "pending" and "unavailable" leave it open. */
export type GatewayResolution =
  | {
      readonly status: 'pending';
      /** ISO 8601: when the gateway will know. */
      readonly settlesBy?: string | undefined;
    }
  | { readonly status: 'unavailable' }
  | FinalResolution;

export type FinalResolution =
  | { readonly status: 'voided' }
  | {
      readonly status: 'terminal';
      readonly operationId: string;
      /** What became of the call, for the account. */
      readonly outcome: string;
      readonly chargedCreditAtoms: number | string;
    };

/** Who pays for model calls. */
export type ModelFunding = { readonly type: 'unfunded' } | FundedCalls;

export interface FundedCalls {
  readonly type: 'funded';
  /** The account that pays, where that is known. */
  readonly principal?: () => Promise<string | undefined>;
  readonly resolveInvocation: (request: InvocationLookup) => Promise<GatewayResolution>;
}

/** Calls that the account of the billing service's token pays for. */
export function fundedCalls(billing: BillingConfiguration, account?: string): FundedCalls {
  return {
    type: 'funded',
    ...(account !== undefined && { principal: async () => account }),
    resolveInvocation: (lookup) => resolveInvocation(billing, lookup),
  };
}

export interface InvocationLookup {
  /** Names the call, also before the gateway had it. */
  readonly attemptId: string;
  readonly signal: AbortSignal;
}

const LOOKUP_TIMEOUT = 8000; // milliseconds: a chat that opens waits for it

const attemptReceiptSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('pending'),
    settlesBy: z.iso.datetime({ offset: true }).optional(),
  }),
  z.object({ state: z.literal('unavailable') }),
  z.object({ state: z.literal('not_found'), voided: z.boolean().optional() }),
  z.object({
    state: z.literal('terminal'),
    operationId: z.string().refine(isValidIdentity),
    receipt: z.object({
      customerState: z.string(),
      chargedCreditAtoms: z.union([z.number(), z.string()]),
    }),
  }),
]);

/** Whether an identity can go into headers and addresses. */
export function isValidIdentity(identity: unknown): identity is string {
  return typeof identity === 'string' && /^(?!\.+$)[\x21-\x7e]{1,512}$/.test(identity);
}

/**
 * Asks the billing service what became of a call. It fails where looking again doesn't help, and when the signal
 * aborts.
 */
export async function resolveInvocation(
  billing: BillingConfiguration,
  { attemptId, signal }: InvocationLookup,
): Promise<GatewayResolution> {
  const timeout = new AbortController();
  const callOff = after(billing.lookupTimeout ?? LOOKUP_TIMEOUT, () => {
    timeout.abort(new DOMException('The attempt lookup timed out.', 'TimeoutError'));
  });
  try {
    return await lookUpAttempt(billing, attemptId, signal, timeout.signal);
  } finally {
    callOff();
  }
}

async function lookUpAttempt(
  billing: BillingConfiguration,
  attemptId: string,
  signal: AbortSignal,
  timeout: AbortSignal,
): Promise<GatewayResolution> {
  if (!isValidIdentity(attemptId)) {
    const message = 'Invalid Qiv invocation attempt identity.';
    throw new GatewayModelTransportError({ code: 'INVALID_REQUEST', message });
  }
  const isCancelled = () => signal.aborted && !isTimeout(signal.reason);
  let response: Response;
  try {
    response = await fetchAttempt(billing, attemptId, AbortSignal.any([signal, timeout]));
  } catch (error) {
    if (isCancelled()) throw error;
    return { status: 'unavailable' };
  }
  const { status } = response;
  if (status === 403) throw await gatewayResponseError(response);
  if (!response.ok) {
    await response.body?.cancel();
    if (status !== 401) return { status: 'unavailable' };
    const message =
      'Sign in to Qiv again to finish this chat; its last model request cannot be checked until then.';
    throw new GatewayModelTransportError({ code: 'UNAUTHENTICATED', message, status });
  }
  let body: unknown;
  try {
    body = await response.json();
  } catch (error) {
    if (isCancelled()) throw error;
    if (timeout.aborted) return { status: 'unavailable' };
    throw malformedAttempt(status, error);
  }
  const { data: receipt } = attemptReceiptSchema.safeParse(body);
  if (!receipt) throw malformedAttempt(status);
  return resolutionOf(receipt);
}

async function fetchAttempt(
  { baseUrl, auth, fetch = globalThis.fetch }: BillingConfiguration,
  attemptId: string,
  signal: AbortSignal,
): Promise<Response> {
  const base = baseUrl.endsWith('/') ? baseUrl : `${baseUrl}/`;
  const url = new URL(`v1/billing/attempts/gateway/${encodeURIComponent(attemptId)}`, base);
  const token = await auth?.();
  const headers = token === undefined ? undefined : { authorization: `Bearer ${token}` };
  return fetch(url, { credentials: 'include', signal, ...(headers && { headers }) });
}

function resolutionOf(receipt: z.infer<typeof attemptReceiptSchema>): GatewayResolution {
  switch (receipt.state) {
    case 'pending': {
      const { settlesBy } = receipt;
      return { status: 'pending', ...(settlesBy !== undefined && { settlesBy }) };
    }
    case 'unavailable':
      return { status: 'unavailable' };
    case 'not_found':
      return { status: receipt.voided ? 'voided' : 'unavailable' };
    case 'terminal': {
      const { customerState: outcome, chargedCreditAtoms } = receipt.receipt;
      const { operationId } = receipt;
      return { status: 'terminal', operationId, outcome, chargedCreditAtoms };
    }
  }
}

function malformedAttempt(status: number, cause?: unknown): CodedError {
  const message = 'Qiv model gateway returned a malformed billing receipt; try again later.';
  return new GatewayModelTransportError({ code: 'MALFORMED_RESPONSE', message, status, cause });
}

function isTimeout(reason: unknown): boolean {
  return reason instanceof DOMException && reason.name === 'TimeoutError';
}

const operationHeader = 'x-qiv-operation-id';
/** Tells the gateway under which identity it is asked for the call later. */
export const attemptHeader = 'x-qiv-attempt-id';

/** Reads under which operation the gateway charges a call. */
export function bindResponse({ headers, status }: Response): { readonly operationId: string } {
  const operationId = headers.get(operationHeader);
  if (isValidIdentity(operationId)) return { operationId };
  const message = 'Qiv model gateway did not return a valid operation identity.';
  throw new GatewayModelTransportError({ code: 'MALFORMED_RESPONSE', message, status });
}
