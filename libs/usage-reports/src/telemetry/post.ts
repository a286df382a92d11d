import { setTimeout as wait } from 'node:timers/promises';
import { retryAfterHeader } from '@zorlen/core';
import { z } from 'zod';
import type { ReporterBounds } from './bounds.ts';

export const policySchema = z.enum(['on', 'off']);
export type Policy = z.infer<typeof policySchema>;

export interface Receipt {
  readonly policy?: Policy;
}

export type Posted =
  | { readonly kind: 'receipt'; readonly receipt: Receipt }
  | { readonly kind: 'too-large' | 'rejected' | 'exhausted' | 'identity-changed' };

export interface PostOptions {
  readonly fetch: typeof globalThis.fetch;
  readonly endpoint: string;
  readonly bounds: ReporterBounds;
  /** Ends the attempt under way, and the wait for the next. */
  readonly signal: AbortSignal;
  /** Lets the request outlive its page. There is one attempt then. */
  readonly keepalive: boolean;
  /** False once somebody else is signed in, or no longer agrees. */
  readonly mayStillSend: () => boolean;
}

/** The statuses below 500 that may pass by themselves. */
const retryableStatuses: ReadonlySet<number> = new Set([408, 425, 429]);
const REQUEST_MILLISECONDS = 30_000; // a server that never answers must not hold up later entries for good
const receiptSchema = z.object({ policy: policySchema });

/** Posts a body until the server has taken or refused it, or there were attempts enough. Never throws. */
export async function post(
  body: string,
  { fetch, endpoint, bounds, signal, keepalive, mayStillSend }: PostOptions,
): Promise<Posted> {
  const start = performance.now();
  for (let attempt = 0; ; attempt += 1) {
    if (!mayStillSend()) return { kind: 'identity-changed' };
    const response = await fetch(endpoint, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body,
      keepalive,
      credentials: 'include',
      signal: AbortSignal.any([signal, AbortSignal.timeout(REQUEST_MILLISECONDS)]),
    }).catch(() => undefined);
    if (response?.ok) return { kind: 'receipt', receipt: await receiptOf(response) };
    response?.body?.cancel().catch(() => undefined); // it would hold the connection
    if (response?.status === 413) return { kind: 'too-large' };
    if (response && response.status < 500 && !retryableStatuses.has(response.status)) {
      return { kind: 'rejected' };
    }
    const pause = (response && retryAfterHeader(response)) ?? backOff(attempt, bounds);
    const isOver = performance.now() - start + pause > bounds.retryBudget;
    if (keepalive || attempt >= bounds.retries || isOver) return { kind: 'exhausted' };
    try {
      await wait(pause, undefined, { signal, ref: false });
    } catch {
      return { kind: 'exhausted' };
    }
  }
}

async function receiptOf(response: Response): Promise<Receipt> {
  if (response.status !== 200) {
    response.body?.cancel().catch(() => undefined);
    return {};
  }
  const body: unknown = await response.json().catch(() => undefined);
  return receiptSchema.safeParse(body).data ?? {};
}

/**
 * The pause before the next attempt. It isn't the same for everybody, or all would come back at once after the server
 * was down.
 */
function backOff(attempt: number, { retryBase, retryCap }: ReporterBounds): number {
  return (0.5 + Math.random() / 2) * Math.min(retryCap, retryBase * 2 ** attempt);
}
