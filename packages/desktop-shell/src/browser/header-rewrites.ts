import type { BrowserSession, Fields } from './browser-pipe.ts';

export interface HeaderRewrite {
  origins: readonly string[];
  headers(url: string, sent: Record<string, string>): Promise<Record<string, string>>;
}

interface Header {
  name: string;
  value: string;
}

/**
 * Changes the headers of our pages' requests to some origins, also of those that workers send. The servers
 * there don't know our pages' origin, so it is allowed here in their name. Documents that are loaded
 * already stay as they are.
 */
export async function rewriteHeaders(
  browser: BrowserSession,
  pageOrigin: string,
  rewrites: readonly HeaderRewrite[],
): Promise<void> {
  const origins = rewrites.flatMap((rewrite) => rewrite.origins);
  browser.on('Fetch.requestPaused', (event) => {
    goOn(event).catch(() => {}); // the page has gone away
  });
  await browser.send('Fetch.enable', {
    patterns: ['Request', 'Response'].flatMap((requestStage) =>
      origins.map((origin) => ({ urlPattern: `${origin}/*`, requestStage })),
    ),
  });

  async function goOn(event: Fields): Promise<unknown> {
    const { requestId, request, responseStatusCode, responseErrorReason } = event;
    if (responseErrorReason) {
      return browser.send('Fetch.failRequest', { requestId, errorReason: responseErrorReason });
    }
    if (responseStatusCode) {
      return browser.send('Fetch.continueResponse', {
        requestId,
        responseCode: responseStatusCode,
        responseHeaders: [...withoutCors(event), ...corsHeaders(event)],
      });
    }
    if (request.method === 'OPTIONS') {
      return browser.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: 204,
        responseHeaders: corsHeaders(event),
      });
    }
    // A page of the web can come into this browser, too, and must not ask in the person's name.
    const isOurs = request.headers['Origin'] === pageOrigin;
    return browser.send('Fetch.continueRequest', {
      requestId,
      ...(isOurs && { headers: await changedHeaders(event) }),
    });
  }

  async function changedHeaders({ request }: Fields): Promise<Header[]> {
    const { origin } = new URL(request.url);
    const rewrite = rewrites.find((candidate) => candidate.origins.includes(origin));
    const headers = (await rewrite?.headers(request.url, request.headers)) ?? request.headers;
    return Object.entries<string>(headers).map(([name, value]) => ({ name, value }));
  }

  function corsHeaders({ request, responseHeaders = [] }: Fields): Header[] {
    const wanted = (name: string) => request.headers[`Access-Control-Request-${name}`] ?? '';
    const names = responseHeaders.map((header: Header) => header.name).join(', ');
    return [
      { name: 'access-control-allow-origin', value: pageOrigin },
      { name: 'access-control-allow-credentials', value: 'true' },
      { name: 'access-control-allow-methods', value: wanted('Method') },
      { name: 'access-control-allow-headers', value: wanted('Headers') },
      { name: 'access-control-expose-headers', value: names },
    ];
  }
}

function withoutCors({ responseHeaders }: Fields): Header[] {
  return responseHeaders.filter(({ name }: Header) => !/^access-control-/i.test(name));
}
