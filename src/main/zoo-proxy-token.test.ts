/*
 * Runs the token source against a real HTTP server on the loopback address and checks what it
 * publishes. Each test calls `open`, then changes `state.session` and `state.answer`, which are
 * read anew at each call, and calls `update` as after a sign-in or sign-out. The results are
 * gathered in arrays of the requests that arrived, the frames that were published and the events
 * that were logged.
 */
import { createServer } from 'node:http';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { eventually } from '@zorlen/core/testing';
import type { ZooProxyCredentialFrame } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import { createZooProxyTokenSource } from './zoo-proxy-token.ts';

const proxyUrl = 'wss://engine.example';
const type = 'zoo-proxy-credential';
type Answer = (response: ServerResponse, request: IncomingMessage) => void;

const json =
  (body: unknown, status = 200): Answer =>
  (response) =>
    void response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));

async function open(choice: { refreshInterval?: number } = {}) {
  const state = { session: undefined as string | undefined, answer: json({ token: 'first' }) };
  const asked: string[] = [];
  const frames: ZooProxyCredentialFrame[] = [];
  const events: unknown[] = [];
  const server = createServer((request, response) => {
    asked.push(`${request.method} ${request.url} ${request.headers.authorization}`);
    state.answer(response, request);
  });
  // Port 0 lets the system choose a free port. It is known only once the server listens, so
  // `apiUrl` is built after this.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const source = createZooProxyTokenSource({
    proxyUrl,
    apiUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    publish: (frame) => frames.push(frame),
    // The first argument is the level, so an event is kept as its name and its details.
    log: (...event) => events.push(event.slice(1)),
    sessionToken: () => state.session,
    ...choice,
  });
  onTestFinished(() => {
    // The source goes first, so that its timer sends no more requests to a server that is closing.
    source.dispose();
    server.close().closeAllConnections();
  });
  return { source, state, asked, frames, events };
}

test('a session has one token, which goes with it', async () => {
  const { source, state, asked, frames, events } = await open();
  // Nobody is signed in, yet this publishes a frame: `minted` is still undefined, which differs
  // from a session that is undefined.
  await source.update();
  state.session = 'ada';
  // The first call sets `minted` before it waits for anything, so the second finds the session
  // known and returns without a request.
  await Promise.all([source.update(), source.update()]);
  expect(asked).toEqual(['POST /v1/kernels/zoo/tokens Bearer ada']);
  state.session = 'bob';
  state.answer = json({ token: 'second' });
  // The change from one person to another gives two frames: one without a token before the request
  // is made, then one with 'second'.
  await source.update();
  state.session = undefined;
  await source.update();
  const withoutToken = { type, url: proxyUrl };
  expect(frames).toEqual([
    withoutToken,
    { ...withoutToken, token: 'first' },
    withoutToken,
    { ...withoutToken, token: 'second' },
    withoutToken,
  ]);
  expect(JSON.stringify(events)).not.toMatch(/ada|bob|first|second/);
});

test('an answer that comes after another person has signed in is dropped', async () => {
  const { source, state, frames } = await open();
  // `asked` settles when the first request has reached the server, and `answered` holds its answer
  // back. This fixes the order without any delays.
  const [asked, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  state.session = 'ada';
  state.answer = async (response) => {
    asked.resolve();
    await answered.promise;
    json({ token: 'late' })(response, undefined!);
  };
  const late = source.update();
  await asked.promise;
  state.session = 'bob';
  state.answer = json({ token: 'second' });
  // No token has been published yet, so no frame without one comes before 'second'.
  await source.update();
  answered.resolve();
  // The late answer is read in full, but the session is no longer current, so it ends without a
  // frame or an event.
  await late;
  expect(frames).toEqual([{ type, url: proxyUrl, token: 'second' }]);
});

// A row holds the answer to a renewal, the event it must log and whether the token is lost.
// Strings are sent as they are, so '<p>' fails to parse, whereas {} parses but has no token.
test.each<[Answer, unknown, boolean]>([
  [json('', 401), ['zoo-token.session-rejected'], true],
  [json('', 503), ['zoo-token.mint-failed', { status: 503 }], false],
  [json({}), ['zoo-token.mint-failed', { status: 200, reason: 'no token in response' }], false],
  [json('<p>'), ['zoo-token.mint-failed', { message: expect.stringContaining('JSON') }], false],
  [
    (response) => void response.destroy(),
    ['zoo-token.mint-failed', { message: 'fetch failed' }],
    false,
  ],
])(
  'a token is renewed, and only a rejected session loses it (%#)',
  async (answer, event, isLost) => {
    // With 5 milliseconds between renewals, the timer soon meets the new answer without another
    // `update`.
    const { source, state, frames, events } = await open({ refreshInterval: 5 });
    state.session = 'ada';
    await source.update();
    state.answer = answer;
    await eventually(() => expect(events).toContainEqual(event));
    const last = { type, url: proxyUrl, ...(!isLost && { token: 'first' }) };
    await eventually(() => expect(frames.at(-1)).toEqual(last)); // an earlier answer may come later
  },
);
