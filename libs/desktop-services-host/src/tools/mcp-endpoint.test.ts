/*
 * Drives the MCP endpoint over real HTTP, with the SDK's client for ordinary use and raw requests
 * for what that client would not send. `openEndpoint` sets up a listener, a clock that tests move
 * by hand and a mocked `invoke` that stands for the tools. The first test follows one session
 * through several turns: a token opens the session, but tool calls pass only between `activate`
 * and the end of that turn. The second covers refused tokens and bodies.
 */
import { request } from 'node:http';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { ToolInvocation, ToolResult } from '@zorlen/chat/contract';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ToolEndpoints } from '../tool-endpoints.ts';
import { HostMcpCapabilities } from './mcp-capability.ts';
import { HostMcpEndpoint } from './mcp-endpoint.ts';

async function openEndpoint() {
  const endpoints = new ToolEndpoints(vi.fn());
  // Time stands still unless a test moves it, so the limits of a token can be met to the
  // millisecond.
  const clock = { now: 1_000_000 };
  const invoke = vi.fn<(invocation: ToolInvocation) => Promise<ToolResult>>(async () => {
    return { isError: false, content: { success: true, status: 'ready', targetFile: 'a.kcl' } };
  });
  const endpoint = new HostMcpEndpoint({
    endpoints,
    tools: async () => ({ invoke }),
    present: { history: true },
    fileResult: async (_, content) => content,
    now: () => clock.now,
  });
  // The endpoint closes first, while the listener that it is registered with still stands.
  onTestFinished(async () => {
    await endpoint.close();
    endpoints.close();
  });
  // The listener gets its port some time after it was started, and there is no URL before that.
  await eventually(() => expect(endpoint.url).toBeDefined());
  return { endpoint, clock, invoke };
}

async function connect(url: string, token: string): Promise<Client> {
  // The token goes along with each request of the client, not just with the first.
  const headers = { authorization: `Bearer ${token}` };
  const client = new Client({ name: 'outside agent', version: '1' });
  const transport = new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } });
  await client.connect(transport as never);
  onTestFinished(() => client.close());
  return client;
}

const evaluate = { name: 'evaluate_model', arguments: { targetFile: 'a.kcl' } };
const inactive = [{ type: 'text', text: expect.stringContaining('MCP_RUN_INACTIVE') }];

test('an outside agent reaches the tools of its chat, and only during a turn', async () => {
  const { endpoint, invoke } = await openEndpoint();
  const { token } = await endpoint.mint({ runId: 'r1', chatId: 'chat' });
  const client = await connect(endpoint.url!, token);
  const { tools } = await client.listTools();
  const names = tools.map(({ name }) => name);
  expect(names).toEqual(
    expect.arrayContaining(['evaluate_model', 'screenshot', 'ask_questions', 'history']),
  );
  for (const absent of ['shell', 'request_job', 'prepare_kernel']) {
    expect(names).not.toContain(absent);
  }
  // Minting a token starts no turn. Listing the tools works without one, calling them does not.
  expect(await client.callTool(evaluate)).toMatchObject({ isError: true, content: inactive });

  const turn = new AbortController();
  const { signal } = turn;
  // The token is bound to its chat, so a turn of another chat cannot use it. The failed attempt
  // leaves nothing behind, as the next `activate` succeeds.
  expect(() => endpoint.activate({ token, runId: 'r2', chatId: 'other', signal })).toThrow(
    'Qiv Host MCP capability does not match an active turn.',
  );
  const patience = 300_000;
  // The token was minted for `r1` but serves `r2`, since later runs of the same chat may use it.
  const release = endpoint.activate({ token, runId: 'r2', chatId: 'chat', signal, patience });
  expect(() => endpoint.activate({ token, runId: 'r3', chatId: 'chat', signal })).toThrow(
    'The prior Qiv MCP turn has not settled.',
  );
  // The agent claims another chat in its arguments. The call still passes, and the check below
  // finds the run and chat of the active turn in the invocation.
  const forged = { ...evaluate, arguments: { targetFile: 'a.kcl', chatId: 'other' } };
  expect(await client.callTool(forged)).toMatchObject({ structuredContent: { status: 'ready' } });
  expect(invoke.mock.calls[0]![0]).toMatchObject({
    toolName: 'evaluate_model',
    runId: 'r2',
    chatId: 'chat',
    input: { targetFile: 'a.kcl' },
    patience,
  });

  const ended = Promise.withResolvers<void>();
  // Stands for a tool that takes its time to stop: after the abort it waits for `ended` before it
  // settles. `settle` is assigned below the listener, which works because the abort comes later.
  invoke.mockImplementationOnce(({ signal: called }) => {
    called.addEventListener('abort', () => ended.promise.then(() => settle()));
    const { promise, resolve } = Promise.withResolvers<ToolResult>();
    const settle = () => resolve({ isError: true, content: { errorCode: 'ABORTED', message: '' } });
    return promise;
  });
  const cut = client.callTool(evaluate);
  // Without this wait, the release could come before the call has reached the tool, and there
  // would be nothing to cut off.
  await eventually(() => expect(invoke).toHaveBeenCalledTimes(2));
  // Not awaited yet, because the release settles only once the running call has. Until then the
  // next turn is refused.
  const released = release();
  expect(() => endpoint.activate({ token, runId: 'r3', chatId: 'chat', signal })).toThrow(
    'settled',
  );
  ended.resolve();
  await released;
  expect(await cut).toMatchObject({ isError: true });
  expect(await client.callTool(evaluate)).toMatchObject({ isError: true, content: inactive });
  // The same token and session serve a third run after the release.
  endpoint.activate({ token, runId: 'r3', chatId: 'chat', signal });
  expect(await client.callTool(evaluate)).toMatchObject({ structuredContent: { status: 'ready' } });
  // Aborting the signal of the turn ends it as well, without a call to the release function.
  turn.abort();
  expect(await client.callTool(evaluate)).toMatchObject({ isError: true, content: inactive });

  // This token is valid, but for another chat. Sent with the session id of the first client, it
  // passes the check of tokens and then finds no session, hence 404 and not 401.
  const stranger = await endpoint.mint({ runId: 'r', chatId: 'other' });
  const { sessionId } = client.transport as StreamableHTTPClientTransport;
  const answer = await fetch(endpoint.url!, {
    method: 'POST',
    headers: { authorization: `Bearer ${stranger.token}`, 'mcp-session-id': sessionId! },
    body: '{"jsonrpc":"2.0","id":1,"method":"tools/list"}',
  });
  expect(answer.status).toBe(404); // sessions of others are not known to it
});

test('refuses forged, old and missing tokens, and bodies that are no requests', async () => {
  const { endpoint, clock } = await openEndpoint();
  const { token, expiresAt } = await endpoint.mint({ runId: 'r', chatId: 'chat' });
  // 43,200,000 milliseconds are twelve hours.
  expect(expiresAt).toBe(new Date(clock.now + 43_200_000).toISOString());
  // Has claims of the same form and time, but each `HostMcpCapabilities` draws its own random key,
  // so the signature does not match.
  const foreign = new HostMcpCapabilities(() => clock.now).mint({ runId: 'r', chatId: 'chat' }, []);
  // The default body is broken JSON on purpose: a 401 shows that the token was refused before the
  // body mattered, and a 400 that it was accepted.
  const post = async (authorization?: string, body = '{') => {
    const headers = authorization === undefined ? {} : { authorization };
    const answer = await fetch(endpoint.url!, { method: 'POST', headers, body });
    return `${answer.status} ${await answer.text()}`;
  };
  const [prefix, claims, signature] = token.split('.');
  // In turn: no header, no scheme, a fourth part, another prefix, an empty signature, one of three
  // bytes where 32 are due, and one made with another key.
  for (const wrong of [
    undefined,
    token,
    `Bearer ${token}.more`,
    `Bearer other.${claims}.${signature}`,
    `Bearer ${prefix}.${claims}.`,
    `Bearer ${prefix}.${claims}.AAAA`,
    `Bearer ${foreign.token}`,
  ]) {
    // The answer is the same for all, so it doesn't tell which check has failed.
    expect(await post(wrong)).toBe('401 A Qiv Host MCP capability is required.');
  }
  expect(await post(`Bearer ${token}`)).toBe('400 MCP request body was not JSON.');

  // A body without end is not read to its end.
  const { port, pathname } = new URL(endpoint.url!);
  const headers = { authorization: `Bearer ${token}` };
  const endless = request({ port, path: pathname, host: '127.0.0.1', method: 'POST', headers });
  endless.on('error', () => undefined); // the connection is closed under it
  const status = new Promise((resolve) => {
    endless.on('response', (response) => resolve(response.resume().statusCode));
  });
  // Nine million bytes exceed what the endpoint takes. As the request never ends, an answer can
  // come only if the endpoint stops reading early.
  endless.write(Buffer.alloc(9e6)); // without an end
  expect(await status).toBe(413);
  endless.destroy();

  // The clock now shows 999,999, one millisecond before the token was issued.
  clock.now -= 1; // made in the future
  expect(await post(`Bearer ${token}`)).toMatch(/^401/);
  // 999,999 + 43,200,001 = 44,200,000, which is exactly `expiresAt`. A token holds only before
  // that moment, so it is refused at it.
  clock.now += 43_200_001;
  expect(await post(`Bearer ${token}`)).toMatch(/^401/);
});
