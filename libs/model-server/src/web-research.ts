import type { IncomingMessage } from 'node:http';
import { json } from 'node:stream/consumers';

/** The web as the account's research service tells of it. */
export interface PlayedWeb {
  readonly search: (query: string) => readonly { readonly title: string; readonly url: string }[];
  /** The text of a page. */
  readonly page: (url: string) => string;
}

/** Answers a request of the research service; nothing when it is none. */
export async function answerResearch(
  { search, page }: PlayedWeb,
  path: string,
  request: IncomingMessage,
): Promise<object | undefined> {
  if (path === '/v1/llm/tools/web-search') {
    const { query } = (await json(request)) as { readonly query: string };
    return { success: true, results: search(query) };
  }
  if (path === '/v1/llm/tools/web-browser') {
    const { urls } = (await json(request)) as { readonly urls: readonly string[] };
    return { success: true, pages: urls.map((url) => ({ url, text: page(url) })) };
  }
  return undefined;
}
