/*
 * Posts one evidence record and sorts what comes back into a `Submission`, so that the caller
 * chooses by `kind` what to do next. A request that fails, a success without a receipt and a busy
 * server all become `retry`, with a wait in milliseconds. The other outcomes come from the status
 * and from a code in the body, and the order in which these are checked decides between them.
 */
import { isPlainRecord, retryAfterHeader } from '@zorlen/core';
import { canonicalEvidence, type EvidenceEnvelope } from './envelope.ts';

export interface EvidenceTransport {
  readonly fetch: typeof globalThis.fetch;
  readonly baseUrl: string;
}

export type Submission =
  | { readonly kind: 'receipt'; readonly receipt: Readonly<Record<string, unknown>> }
  | { readonly kind: 'retry'; readonly afterMilliseconds: number; readonly code?: string }
  | { readonly kind: 'unauthenticated' | 'gone' }
  /** What the person allows has changed. */
  | { readonly kind: 'stale'; readonly code: string }
  | { readonly kind: 'refused'; readonly code: string };

export const defaultRetryMilliseconds = 60_000;
const evidenceContentType = 'application/json';
const staleCodes = ['EVIDENCE_POLICY_STALE', 'EVIDENCE_PURPOSE'];

/** Sends one record. Never throws. */
export async function submitEvidence(
  { fetch, baseUrl }: EvidenceTransport,
  envelope: EvidenceEnvelope,
  signal?: AbortSignal,
): Promise<Submission> {
  let response: Response;
  try {
    response = await fetch(`${baseUrl}/v1/agent-observability/evidence`, {
      method: 'POST',
      credentials: 'include',
      headers: { 'Content-Type': evidenceContentType },
      body: canonicalEvidence(envelope),
      ...(signal && { signal }),
    });
  } catch {
    // An abort through `signal` rejects the fetch too, so it comes back as a retry and not as an
    // error.
    return { kind: 'retry', afterMilliseconds: defaultRetryMilliseconds };
  }
  const body: unknown = await response.json().catch(() => undefined);
  const { status } = response;
  if (response.ok) {
    return isReceipt(body)
      ? { kind: 'receipt', receipt: body }
      : { kind: 'retry', afterMilliseconds: defaultRetryMilliseconds };
  }
  if (status === 401) return { kind: 'unauthenticated' };
  if (status === 410) return { kind: 'gone' };
  const code = codeIn(body);
  // Checked before the status, so a 503 that carries EVIDENCE_POLICY_STALE is `stale` and isn't
  // simply tried again.
  if (code !== undefined && staleCodes.includes(code)) return { kind: 'stale', code };
  if (status === 429 || status >= 500) {
    const afterMilliseconds = retryAfterOf(response, body);
    return { kind: 'retry', afterMilliseconds, ...(code !== undefined && { code }) };
  }
  return { kind: 'refused', code: code ?? `HTTP_${status}` };
}

export function retryAfterOf(response: Pick<Response, 'headers'>, body: unknown): number {
  const seconds = isPlainRecord(body) ? body['retryAfterSeconds'] : undefined;
  // The body goes before the header: 5 gives 5000 and 0 gives 0, while -1 or "5" falls through to
  // the header, and without one to 60000.
  if (typeof seconds === 'number' && Number.isFinite(seconds) && seconds >= 0) {
    return seconds * 1000;
  }
  return retryAfterHeader(response) ?? defaultRetryMilliseconds;
}

function isReceipt(body: unknown): body is Readonly<Record<string, unknown>> {
  return isPlainRecord(body) && typeof body['receipt'] === 'string';
}

/** The code of an answer. The service puts it at the top or into an `error`. */
function codeIn(body: unknown): string | undefined {
  if (!isPlainRecord(body)) return undefined;
  // The nested code is looked up only if the top one is undefined; a top code of null hides it and
  // yields undefined.
  const { code = isPlainRecord(body['error']) ? body['error']['code'] : undefined } = body;
  return typeof code === 'string' ? code : undefined;
}
