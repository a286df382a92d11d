/*
 * Runs the web tools against a real HTTP server on the loopback address, through the host's client
 * and the gateway's. The variables `credential` and `answer` are changed between calls to play
 * sign-ins and replies, while `requests` collects what reached the server.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import type { HostCredential } from './host-web-research-client.ts';
import { createHostWebResearchClient } from './host-web-research-client.ts';
import { invokeWebTool } from './invoke-web-tool.ts';

test('asks the service of whoever is signed in, and tells the model what went wrong', async () => {
  const requests: unknown[] = [];
  let answer: [status: number, body: string] = [200, ''];
  const server = createServer(async (request, response) => {
    const { url, headers } = request;
    // The body is read before the reply goes out, so a request is recorded by the time its tool
    // call returns.
    requests.push([url, headers.authorization, await json(request)]);
    response.writeHead(answer[0]).end(answer[1]);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  const apiBaseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api`;

  let credential: HostCredential | undefined;
  const client = createHostWebResearchClient(() => credential);
  const invoke = (toolName: string, input: object, signal = new AbortController().signal) =>
    invokeWebTool(client, { toolCallId: 'c', toolName, input: input as never, signal });

  // Nobody is signed in yet. The call fails before anything is sent, which the list of two
  // requests further down confirms.
  expect(await invoke('web_search', { query: 'M3 bolt' })).toMatchObject({
    isError: true,
    content: { errorCode: 'WEB_RESEARCH_SIGNED_OUT' },
  });
  // The trailing slash and the lower-case scheme are deliberate: the server has to see a path with
  // single slashes and `Bearer secret`.
  credential = { apiBaseUrl: `${apiBaseUrl}/`, authorization: 'bearer secret' };
  const results = [{ title: 'Bolts', url: 'https://example.com', snippet: '5.5 mm' }];
  answer = [200, JSON.stringify({ success: true, results })];
  // `toEqual` shows that `snippet`, which the schema does not name, still reaches the model.
  expect(await invoke('web_search', { query: 'M3 bolt' })).toEqual({
    isError: false,
    content: results,
  });
  // The same client has to use the new account without being created again.
  credential = { apiBaseUrl, authorization: 'Bearer other' };
  answer = [200, JSON.stringify({ success: true, pages: [{ url: 'a', text: 'b' }] })];
  expect(await invoke('web_browser', { urls: ['a'] })).toMatchObject({ isError: false });
  expect(requests).toEqual([
    ['/api/v1/llm/tools/web-search', 'Bearer secret', { query: 'M3 bolt' }],
    ['/api/v1/llm/tools/web-browser', 'Bearer other', { urls: ['a'] }],
  ]);

  // In turn: an HTTP failure, a refusal sent with status 200, a body that is no JSON, and a
  // success that lacks its results. The last two carry no code of their own and get the general
  // one.
  for (const [status, body, errorCode] of [
    [401, '', 'WEB_RESEARCH_HTTP_401'],
    [200, '{"success":false,"errorCode":"BUSY","message":"Later."}', 'BUSY'],
    [200, 'no JSON', 'WEB_RESEARCH_FAILED'],
    [200, '{"success":true}', 'WEB_RESEARCH_FAILED'],
  ] as const) {
    answer = [status, body];
    expect(await invoke('web_search', { query: 'q' })).toMatchObject({
      isError: true,
      content: { errorCode },
    });
  }
  // An empty list of addresses fails the input schema.
  expect(await invoke('web_browser', { urls: [] })).toMatchObject({
    content: { errorCode: 'TOOL_INPUT_VALIDATION_FAILED' },
  });
  // An abort is no result for the model: the promise rejects with the signal's own reason.
  const aborted = AbortSignal.abort(new Error('enough'));
  await expect(invoke('web_search', { query: 'q' }, aborted)).rejects.toThrow('enough');
});
