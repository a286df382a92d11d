/*
 * Starts a real `PageServer` on a temporary folder and calls it over HTTP, so that the tests see
 * the statuses, headers and bytes that a browser would get. `boot` trades a key and `connect` asks
 * for a WebSocket; both go through `ask`, which reads the shared `host` and `port`. The order of
 * the tests counts: the one about the saved port closes the shared server, so whatever needs that
 * server has to stand before it. The Mac test comes later because it starts a server of its own.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { afterAll, beforeAll, onTestFinished, test, vi } from 'vitest';
import { PortRegistry } from '../ports/registry.ts';
import { LinkWindow } from './link-window.ts';
import { PageChannels } from './page-channels.ts';
import { PageServer } from './page-server.ts';
import type { Boot } from './protocol.ts';

const run = promisify(execFile);
const folder = mkdtempSync(join(tmpdir(), 'qiv-test-'));
const document = join(folder, 'index.html');
const script = join(folder, 'main.js');
writeFileSync(document, '<!doctype html>\n<html><head><title>Qiv</title></head></html>');
writeFileSync(script, 'go()');

let server: PageServer;
let host: string;
let port: number;
beforeAll(async () => {
  server = await PageServer.start(folder);
  server.files = {
    // The address includes the query, so `/?a=1` is a document here and a bare `/` is no file.
    fileFor: (address) =>
      new Map([
        ['/?a=1', document],
        ['/main.js', script],
      ]).get(address),
    headers: () => ({ 'document-policy': 'js-profiling' }),
  };
  // This includes the port, because the server compares the whole host header with its origins.
  ({ host } = new URL(server.origin));
  port = Number(new URL(server.origin).port);
});
afterAll(() => {
  // The test of the saved port may have closed it already. Closing a Node.js server again without
  // a callback throws nothing.
  server.close();
  rmSync(folder, { recursive: true });
});

test('files come with the isolation headers, and documents with the bridge before all else', async () => {
  const page = await ask('GET', '/?a=1');
  assert.equal(page.headers['document-policy'], 'js-profiling');
  assert.equal(page.headers['cross-origin-embedder-policy'], 'require-corp');
  assert.match(await text(page), /<head><script src="\/~shell\/bridge.js"><\/script><title>/);
  const code = await ask('GET', '/main.js');
  assert.match(code.headers['content-type']!, /javascript/);
  assert.equal(await text(code), 'go()');
});

test('a key from an address works once, and the next one opens one connection a document', async () => {
  const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
  const page = new LinkWindow(surroundings, '/', () => '');
  server.admit(page, { arguments: ['a secret'] });
  const shown = /#~k=(.*)/.exec(server.addressOf(page))![1]!;

  const first = await boot(shown);
  const { key, document, arguments: args } = JSON.parse(await text(first)) as Boot;
  assert.deepEqual(args, ['a secret']);
  // The first boot has put a new key in the place of the shown one, so the shown one finds no
  // window any more.
  assert.equal((await boot(shown)).statusCode, 403);
  assert.equal(server.addressOf(page), `${server.origin}/`);

  // A page can't set headers on a WebSocket, so the key and the document's ticket travel in the
  // list of subprotocols.
  const tickets = `qiv, ${key}, ${document}`;
  assert.equal(
    (await connect({ 'sec-websocket-protocol': tickets, origin: 'http://evil' })).statusCode,
    403,
  );
  assert.equal((await connect({ 'sec-websocket-protocol': `qiv, ${key}, other` })).statusCode, 403);
  // The refused attempts above haven't used up the ticket: it is replaced only when a connection
  // is accepted, which is why the same tickets fail on the next line.
  assert.equal((await connect({ 'sec-websocket-protocol': tickets })).statusCode, 101);
  assert.equal((await connect({ 'sec-websocket-protocol': tickets })).statusCode, 403);
  await page.close();
  // The `closed` event of the page has removed all of its keys, the swapped one too.
  assert.equal((await boot(key)).statusCode, 403);
});

test('a tab that comes back hears whether the person has gone on in another one', async () => {
  const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
  const page = new LinkWindow(surroundings, '/', () => '');
  const openTab = async () => {
    // Each tab admits the same page once more, so two keys lead to one page, and the server can
    // tell which of them connected last.
    const [, shown] = server.admit(page, { arguments: [] }).split('#~k=');
    const { key, document } = JSON.parse(await text(await boot(shown!))) as Boot;
    const tickets = { 'sec-websocket-protocol': `qiv, ${key}, ${document}` };
    await connect(tickets, '/~shell/bridge', { staysOpen: true });
    // Boots again as a reloaded tab would. The key still works, because only a key that was shown
    // in an address is swapped.
    return async () => (JSON.parse(await text(await boot(key))) as Boot).isElsewhere;
  };
  const isTabletLate = await openTab();
  assert.equal(await isTabletLate(), false);
  const isDeskLate = await openTab();
  assert.equal(await isTabletLate(), true);
  assert.equal(await isDeskLate(), false);
  await page.close();
});

// Only the administrator can start a program for somebody else.
test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'a key from a command line is of no use to other users of this computer',
  async () => {
    const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
    const page = new LinkWindow(surroundings, '/', () => '');
    onTestFinished(() => page.close());
    const start = { arguments: [], isOnCommandLine: true };
    const [, key] = server.admit(page, start).split('#~k=');
    // The user is changed before the request, so that the system lists the connection under the
    // new one. With `-e` there is no script path, so the first argument is `argv[1]`.
    const program = `
      process.setuid(Number(process.argv[1]));
      const headers = { host: '${host}', 'x-qiv-key': '${key}' };
      const options = { port: ${port}, host: '127.0.0.1', path: '/~shell/boot', method: 'POST', headers };
      require('node:http').request(options, ({ statusCode }) => {
        console.log(statusCode);
        process.exit();
      }).end();
    `;
    const askAs = async (user: number) => {
      const { stdout } = await run(process.execPath, ['-e', program, String(user)]);
      return Number(stdout);
    };
    // The test runs as user 0, so 65534 counts as somebody else. The refusal comes before the key
    // is swapped, so the same key is still good for the next call.
    assert.equal(await askAs(65_534), 403);
    assert.equal(await askAs(0), 200); // it still works for who it is meant
  },
);

// The headers of a row replace those that `ask` sends by itself. `constructor` would be found in a
// plain object, but not in the map of windows. `/page-port` does exist in the folder, yet
// `fileFor` doesn't know it. The encoded dots are resolved to `/etc/passwd`, which it doesn't know
// either, and `//` can't be parsed as an address at all, which also ends in 404.
for (const [caller, method, path, headers, status] of [
  [
    'a website that had its name resolve to this computer',
    'GET',
    '/main.js',
    { host: 'evil' },
    403,
  ],
  ['a page that names the address', 'GET', '/main.js', { host: '127.0.0.1' }, 403],
  ['another website', 'GET', '/main.js', { 'sec-fetch-site': 'cross-site' }, 403],
  ['another website in an old browser', 'GET', '/main.js', { origin: 'http://evil' }, 403],
  ['a page without an origin of its own', 'GET', '/main.js', { origin: 'null' }, 403],
  ['a page on another port', 'GET', '/main.js', { 'sec-fetch-site': 'same-site' }, 403],
  ['a page without a key', 'POST', '/~shell/boot', {}, 403],
  ['a page with a wrong key', 'POST', '/~shell/boot', { 'x-qiv-key': 'constructor' }, 403],
  ['a file that the program does not serve', 'GET', '/page-port', {}, 404],
  ['a path out of the folder', 'GET', '/%2e%2e/%2e%2e/etc/passwd', {}, 404],
  ['a path that is none', 'GET', '//', {}, 404],
  ['a request to write', 'PUT', '/main.js', {}, 405],
] as const) {
  test(`${caller} is answered with ${status}`, async () => {
    assert.equal((await ask(method, path, headers)).statusCode, status);
  });
}

test('through the port of its server, a page reaches another process and gets nothing but bytes', async () => {
  const part = 'a'.repeat(32);
  const heard: unknown[] = [];
  // Stands for the other process. It answers one part with a type and a header that must not reach
  // the page, and any other path with a redirect.
  const far = createServer(({ url, headers }, response) => {
    heard.push([url, headers.origin]);
    // The process may run anybody's code.
    if (url === `/${part}`)
      response.writeHead(200, { 'content-type': 'text/html', 'x-other': '1' });
    else response.writeHead(302, { location: '/main.js' });
    response.end('bytes');
  }).on('upgrade', ({ headers }, socket) => {
    heard.push([headers['sec-websocket-protocol'], headers.origin]);
    const lines = ['101 OK', 'upgrade: websocket', 'connection: upgrade', 'set-cookie: a=1'];
    // Sends bytes together with the head of the answer, and a cookie that the page must not get.
    socket.write(`HTTP/1.1 ${[...lines, 'sec-websocket-protocol: qiv'].join('\r\n')}\r\n\r\nhello`);
    socket.pipe(socket);
  });
  await once(far.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void far.close());
  const address = `ws://127.0.0.1:${(far.address() as AddressInfo).port}/`;

  const { pathname: path } = new URL(server.relayed(address, server.origin));
  const tickets = { 'sec-websocket-protocol': 'qiv, end' };
  const statusOf = async (answer: Promise<IncomingMessage>) => (await answer).statusCode;
  assert.equal(await statusOf(ask('GET', path + part)), 404); // nobody has connected
  assert.equal(await statusOf(connect({ origin: 'http://evil' }, path)), 403);
  // Changes the last character before the final slash, which makes the path a wrong one.
  assert.equal(await statusOf(connect(tickets, path.replace(/.\/$/, 'x/'))), 403);
  const opened = await connect(tickets, path, { staysOpen: true });
  onTestFinished(() => void opened.socket.destroy());
  assert.deepEqual(opened.headers, {
    connection: 'upgrade',
    upgrade: 'websocket',
    'sec-websocket-protocol': 'qiv',
  });
  assert.equal(await statusOf(connect(tickets, path)), 403); // once is enough

  const fetched = await ask('GET', path + part);
  assert.equal(fetched.headers['content-type'], 'application/octet-stream');
  assert.equal(fetched.headers['x-other'], undefined);
  assert.equal(await text(fetched), 'bytes');
  // The other process was asked and sent its redirect, but the page gets a 404 and no location.
  assert.equal(await statusOf(ask('GET', path + 'b'.repeat(32))), 404);
  assert.equal(await statusOf(ask('GET', `${path}secret`)), 404);
  assert.equal(await statusOf(ask('GET', path + part, { 'sec-fetch-site': 'cross-site' })), 403);
  // Only what was let through is heard: neither the early request, nor `secret`, nor the one from
  // another site. The requests for parts sent no origin, so the server has added its own.
  assert.deepEqual(heard, [
    ['qiv, end', server.origin],
    [`/${part}`, server.origin],
    [`/${'b'.repeat(32)}`, server.origin],
  ]);
});

test('a link of an earlier run tells the way on, and other names hear nothing', async () => {
  // The port belongs to the name, because an old link is recognised by its whole host header:
  // `qiv-`, 16 hexadecimal digits, `.localhost` and a port.
  const told = async (name: string) => text(await ask('GET', '/', { host: `${name}:${port}` }));
  assert.match(await told('qiv-0123456789abcdef.localhost'), /gives you a new link/);
  assert.equal(await told('evil.localhost'), '');
});

test('the port stays the same, but gives way to another program', async () => {
  server.close();
  const blocker = createServer();
  await new Promise<void>((resolve) => {
    blocker.listen(port, '::1', resolve);
  });
  const elsewhere = await PageServer.start(folder);
  assert.notEqual(elsewhere.origin, server.origin);
  elsewhere.close();
  blocker.close();

  // The port file still holds the old number, as a run that has to give way doesn't write its own
  // there.
  const again = await PageServer.start(folder);
  assert.equal(again.origin, server.origin);
  again.close();
});

test('on a Mac, pages are where Safari finds them', async () => {
  // This has to come before the start, since the origin is made from the platform then.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  onTestFinished(() => void vi.restoreAllMocks());
  const onMac = await PageServer.start(folder);
  onTestFinished(() => onMac.close());
  onMac.files = { fileFor: () => script, headers: () => ({}) };
  assert.equal(new URL(onMac.origin).hostname, 'localhost');
  assert.equal(await (await fetch(`${onMac.origin}/main.js`)).text(), 'go()');
  const forLinks = await onMac.linkOrigin();
  assert.equal(new URL(forLinks).hostname, 'localhost');
  // Both have the same host name, so here the port alone makes the origin of links another one.
  assert.notEqual(forLinks, onMac.origin);
  assert.equal(await (await fetch(`${forLinks}/main.js`)).text(), 'go()');
});

function boot(key: string): Promise<IncomingMessage> {
  return ask('POST', '/~shell/boot', { 'x-qiv-key': key });
}

function connect(
  headers: OutgoingHttpHeaders,
  path = '/~shell/bridge',
  options = {},
): Promise<IncomingMessage> {
  // The caller's headers come last, so a test can replace the origin with a foreign one.
  const asked = {
    origin: server.origin,
    connection: 'upgrade',
    upgrade: 'websocket',
    'sec-websocket-version': '13',
    'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==',
    ...headers,
  };
  return ask('GET', path, asked, options);
}

function ask(
  method: string,
  path: string,
  headers: OutgoingHttpHeaders = {},
  { staysOpen = false } = {},
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    // Connects to the address itself, so the name in the host header needs no lookup. Without an
    // agent, each request has its own connection.
    const options = { method, path, port, host: '127.0.0.1', agent: false };
    // An accepted upgrade arrives as `upgrade` and a refused one as `response`, so the caller can
    // read the status in both cases.
    request({ ...options, headers: { host, ...headers } })
      .on('response', resolve)
      .on('upgrade', (response, socket) => {
        // Unless a test needs the connection, it ends here, so that it doesn't keep the server
        // busy.
        if (!staysOpen) socket.destroy();
        resolve(response);
      })
      .on('error', reject)
      .end();
  });
}
