/*
 * Checks over real local connections whom the page listener lets in. One test sends hand-made
 * upgrade requests and compares status codes; the other two post five million bytes to a page,
 * which gets them by a separate HTTP request. The helpers at the end build a channel whose first
 * port stays here while the test plays the page at the far end.
 */
import assert from 'node:assert/strict';
import { request } from 'node:http';
import type { OutgoingHttpHeaders } from 'node:http';
import { test } from 'vitest';
import { WebSocket } from 'ws';
import { endsOf } from './end-names.ts';
import { LocalPorts } from './local-ports.ts';
import { listenForPages } from './page-listener.ts';

const origin = 'http://qiv.localhost:20000';

test('only our page reaches a port of a process, by its name and once', async () => {
  const { ports, port1, farEnd } = openPort();
  const { address, admit } = await listenForPages(ports);
  const { host, port } = new URL(address);
  // Resolves with the status either way: a refusal arrives as an ordinary response, an accepted
  // upgrade as its own event with 101.
  const connect = (headers: OutgoingHttpHeaders): Promise<number | undefined> =>
    new Promise((resolve, reject) => {
      const upgrade = {
        connection: 'upgrade',
        upgrade: 'websocket',
        'sec-websocket-version': '13',
        'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==',
      };
      request({ host: '127.0.0.1', port, agent: false, headers: { ...upgrade, host, ...headers } })
        .on('response', ({ statusCode }) => resolve(statusCode))
        .on('upgrade', ({ statusCode }) => resolve(statusCode))
        .on('error', reject)
        .end();
    });

  const ours = { origin, 'sec-websocket-protocol': `qiv, ${farEnd}` };
  assert.equal(await connect(ours), 403); // nobody uses the port yet
  port1.start();
  assert.equal(await connect(ours), 403); // nor is its origin known
  admit(origin);
  // Each change spoils one header of a request that would otherwise pass, so the refusal can have
  // no other cause. The second origin differs from ours by its port alone.
  for (const change of [
    { host: `evil.example:${port}` },
    { origin: 'http://qiv.localhost:20001' },
    { 'sec-websocket-protocol': 'qiv, another' },
    { 'sec-websocket-protocol': `other, ${farEnd}` },
  ]) {
    assert.equal(await connect({ ...ours, ...change }), 403);
  }
  // The four refusals didn't use the port up. The first success does, so the same request fails
  // right after it.
  assert.equal(await connect(ours), 101);
  assert.equal(await connect(ours), 403);
});

test('only our page fetches a large part, once', async () => {
  const { socket, fetchAs } = await lendPart();
  // The foreign origin is refused before the part is looked up, so the part is still there for our
  // page.
  assert.equal((await fetchAs('http://evil.example')).status, 403);
  const part = await fetchAs(origin);
  assert.equal(part.headers.get('access-control-allow-origin'), origin);
  assert.deepEqual(await part.bytes(), new Uint8Array(5_000_000).fill(7));
  // It is 404, not 403: the origin is still admitted, but the part went with the first fetch.
  assert.equal((await fetchAs(origin)).status, 404);
  socket.terminate();
});

test('a large part that nobody fetched goes with its page', async () => {
  const { port1, socket, fetchAs } = await lendPart();
  // Listens before the socket is cut. Waiting for the close makes sure that the listener has
  // noticed the loss before the fetch.
  const closed = new Promise<void>((resolve) => port1.on('close', resolve));
  socket.terminate();
  await closed;
  assert.equal((await fetchAs(origin)).status, 404);
});

/** Posts a part to a page that was told its name. */
async function lendPart() {
  const { ports, port1, farEnd } = openPort();
  const { address, admit } = await listenForPages(ports);
  admit(origin);
  port1.start();
  const socket = new WebSocket(address, ['qiv', farEnd], { origin });
  const messages: string[] = [];
  const lent = new Promise((resolve) => {
    // `push` returns the new length, so this resolves at the second message, whose text `fetchAs`
    // appends to the address.
    socket.on('message', (data: Buffer) => messages.push(String(data)) === 2 && resolve(undefined));
  });
  // The socket may not be connected yet; until then the port keeps the message in its outbox.
  port1.postMessage(new Uint8Array(5_000_000).fill(7));
  await lent;
  const fetchAs = (sender: string) =>
    fetch(address.replace('ws:', 'http:') + messages[1], { headers: { origin: sender } });
  return { port1, socket, fetchAs };
}

function openPort() {
  let farEnd = '';
  const ports = new LocalPorts({
    report: (report) => {
      // `port1` has the first end, so the page must name the second. The report comes during
      // `createChannel`, which is why `farEnd` is set when it is returned.
      if (report.type === 'create') farEnd = endsOf(report.channel)[1];
    },
    dial: () => Promise.reject(new Error('Pages dial.')),
  });
  const { port1 } = ports.createChannel();
  return { ports, port1, farEnd };
}
