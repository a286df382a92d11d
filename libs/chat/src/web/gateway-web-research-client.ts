/*
 * Sends searches and page requests to a web research service and checks what comes back. Both
 * methods go through `ask`, which posts JSON, validates the answer against the form of its
 * operation and hands back the successful variant. HTTP failures and refusals by the service are
 * thrown as `CodedError`; a failed connection, broken JSON or an unexpected form throws whatever
 * error `fetch` or the parser raises.
 */
import { CodedError } from '@zorlen/core';
import { z } from 'zod';

export interface WebResearchClient {
  search(request: SearchRequest): Promise<readonly SearchResult[]>;
  browse(request: BrowseRequest): Promise<readonly WebPage[]>;
}

export interface SearchRequest {
  readonly query: string;
  readonly signal: AbortSignal;
}

export interface BrowseRequest {
  readonly urls: readonly string[];
  /** What is looked for in the pages. */
  readonly query?: string | undefined;
  readonly signal: AbortSignal;
}

// The service may tell more of each, which the model gets to read as well.
const searchResult = z.looseObject({ title: z.string(), url: z.string() });
/**
 * A page needs nothing but its `url` to be accepted; its text and other members pass through
 * unchecked.
 */
const webPage = z.looseObject({ url: z.string() });

export type SearchResult = z.infer<typeof searchResult>;
export type WebPage = z.infer<typeof webPage>;

/**
 * The literal `success` tells the two variants of an answer apart, so `{"success":true}` without
 * results fits neither and is an error.
 */
const refusal = z.object({ success: z.literal(false), errorCode: z.string(), message: z.string() });
const searchAnswer = z.union([
  z.object({ success: z.literal(true), results: z.array(searchResult) }),
  refusal,
]);
const browseAnswer = z.union([
  z.object({ success: z.literal(true), pages: z.array(webPage) }),
  refusal,
]);

export interface GatewayWebResearchOptions {
  readonly baseUrl: string;
  /** Returns the account's token. It is asked at each request. */
  readonly auth?: (() => Promise<string | undefined> | string | undefined) | undefined;
  readonly fetch?: typeof globalThis.fetch | undefined;
}

/** Asks the web research service of an account. */
export function createGatewayWebResearchClient({
  baseUrl,
  auth,
  fetch = globalThis.fetch,
}: GatewayWebResearchOptions): WebResearchClient {
  const base = `${baseUrl.replace(/\/$/, '')}/v1/llm/tools/`;
  return {
    async search({ query, signal }) {
      const answer = await ask('web-search', { query }, searchAnswer, signal);
      return answer.results;
    },
    async browse({ urls, query, signal }) {
      // Without a `query` the key is left out of the body.
      const body = { urls: [...urls], ...(query !== undefined && { query }) };
      const answer = await ask('web-browser', body, browseAnswer, signal);
      return answer.pages;
    },
  };

  async function ask<Answer extends { readonly success: boolean }>(
    operation: string,
    body: object,
    form: z.ZodType<Answer>,
    signal: AbortSignal,
  ): Promise<Extract<Answer, { readonly success: true }>> {
    // Asked anew for each request, so a changed token takes effect at once. Without a token, or
    // with an empty one, no `authorization` header is sent.
    const token = await auth?.();
    const response = await fetch(base + operation, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        ...(token && { authorization: `Bearer ${token}` }),
      },
      credentials: 'include',
      body: JSON.stringify(body),
      signal,
    });
    // The body of a failed response is not read, so it is cancelled to let go of the connection.
    // The status becomes part of the code: 401 gives `WEB_RESEARCH_HTTP_401`.
    if (!response.ok) {
      await response.body?.cancel();
      const { status } = response;
      const message = `Qiv's web research service answered HTTP ${status}.`;
      throw new CodedError(`WEB_RESEARCH_HTTP_${status}`, message);
    }
    const answer = form.parse(await response.json());
    if (answer.success) return answer as Extract<Answer, { readonly success: true }>;
    // The compiler cannot narrow the generic `Answer`. Both forms passed in have `refusal` as
    // their one variant without success, which is what the cast relies on.
    const { errorCode, message } = answer as unknown as z.infer<typeof refusal>;
    throw new CodedError(errorCode, message);
  }
}
