/*
 * Makes one request and turns whatever happens into a result that callers can switch on.
 * requestAnswer adds the time limit and ask does the fetching and reading. With a limit, the two
 * race, and a controller of the request's own passes on both the caller's abort and the timeout to
 * fetch.
 */
import { after, onAbort } from '@zorlen/core';

export interface AnswerRequest<Body> {
  readonly fetch: typeof globalThis.fetch;
  readonly url: string | URL;
  /** Reads the body of an answer. Returns nothing when it is none. */
  readonly parse: (body: unknown) => Body | undefined;
  readonly cache?: NonNullable<RequestInit['cache']>;
  readonly signal?: AbortSignal;
  /** Milliseconds. */
  readonly requestTimeout?: number;
}

export type AnswerFailure = 'network' | 'status' | 'malformed' | 'timeout';

export type AnswerResult<Body> =
  | { readonly kind: 'answer'; readonly body: Body }
  /** The origin has no such answer. */
  | { readonly kind: 'absent' }
  | { readonly kind: 'failed'; readonly reason: AnswerFailure };

/** Asks an origin for what it says of itself. Never throws. */
export async function requestAnswer<Body>(
  request: AnswerRequest<Body>,
): Promise<AnswerResult<Body>> {
  const { signal, requestTimeout } = request;
  if (requestTimeout === undefined) return ask(request, signal);
  const own = new AbortController();
  const forgetCaller = onAbort(signal, (reason) => own.abort(reason));
  const late = Promise.withResolvers<AnswerResult<Body>>();
  // The result is settled before the abort. The other way round, the failing fetch could win the
  // race and a timeout would be told as "network".
  const callOff = after(requestTimeout, () => {
    late.resolve({ kind: 'failed', reason: 'timeout' });
    own.abort();
  });
  try {
    return await Promise.race([late.promise, ask(request, own.signal)]);
  } finally {
    // Runs however the race ends, so that neither the timer nor the listener on the caller's
    // signal outlasts the request.
    callOff();
    forgetCaller();
  }
}

async function ask<Body>(
  { fetch, url, parse, cache }: AnswerRequest<Body>,
  signal: AbortSignal | undefined,
): Promise<AnswerResult<Body>> {
  let response: Response;
  try {
    response = await fetch(url, {
      credentials: 'omit',
      ...(cache && { cache }),
      ...(signal && { signal }),
    });
  } catch {
    return { kind: 'failed', reason: 'network' };
  }
  if (!response.ok) {
    response.body?.cancel().catch(() => undefined); // it would hold the connection
    return response.status === 404 ? { kind: 'absent' } : { kind: 'failed', reason: 'status' };
  }
  try {
    const body = parse(await response.json());
    // A parse that returns undefined falls through to "malformed", just as one that throws.
    if (body !== undefined) return { kind: 'answer', body };
  } catch {
    // An abort while the body is being read also lands here, and says nothing about the body's
    // form.
    if (signal?.aborted) return { kind: 'failed', reason: 'network' };
  }
  return { kind: 'failed', reason: 'malformed' };
}
