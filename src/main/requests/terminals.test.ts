/*
 * Drives the terminal relay through an in-memory shell, with the page's own client on one side and
 * a fake services broker on the other. openPage wires them up and admits "/box" as the only
 * trusted root. The tests then look at what the page is told, what the broker was asked and what
 * was logged.
 */
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import { createPageRequests, type PageRequests, terminalOpenChannel } from '@zorlen/page-channels';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ServicesQuiescingError } from '../brokers/services/services.ts';
import { registerTerminalRelay } from './terminals.ts';

/**
 * A `connect` passed in can only throw, hence its type. Without one, the broker hands out an end
 * of a new channel.
 */
async function openPage(connect?: () => never) {
  let page!: PageRequests;
  // This goes round the page's client, so that a test can send requests with ids of its own
  // making.
  let send!: (request: object) => void;
  const shell = createMemoryShell({
    page(bridge) {
      page = createPageRequests(bridge);
      send = (request) => bridge.send(terminalOpenChannel, request);
    },
  } as Parameters<typeof createMemoryShell>[0]);
  onTestFinished(() => shell.close());
  const log = vi.fn();
  const connected = vi.fn(connect ?? (() => shell.createChannel().port1));
  registerTerminalRelay({
    shell,
    log: { log },
    registry: { isTrusted: (root) => root === '/box' },
    services: { connect: connected as never },
  });
  const window = await shell.openWindow({ route: '/', preload: '', arguments: [] });
  return { page, send, log, connected, window };
}

test('a page gets a port to the terminal of a project that is open', async () => {
  const { page, connected, window } = await openPage();
  expect(await page.connectTerminal('/box')).toHaveProperty('postMessage');
  const context = { projectRoot: '/box', windowId: String(window.id) };
  expect(connected).toHaveBeenCalledWith('terminal', context);
});

const quits = () => {
  throw new ServicesQuiescingError();
};
const breaks = () => {
  throw new Error('no');
};

// The columns are the case, the root, the broker's fault, and the expected code and message. The
// last two cases share a code, so only the message tells them apart.
test.each([
  ['a relative root', 'box', undefined, 'invalid-frame', 'Terminal closed after'],
  ['a strange root', '/lid', undefined, 'project-not-admitted', 'This project is not open'],
  ['an application that quits', '/box', quits, 'sandbox-unavailable', 'Qiv is quitting'],
  ['a host that is gone', '/box', breaks, 'sandbox-unavailable', 'Qiv could not reach'],
])('a page is told of %s', async (_, root, connect, code, message) => {
  const { page } = await openPage(connect);
  expect(await page.connectTerminal(root)).toMatchObject({
    code,
    message: expect.stringContaining(message),
    recovery: expect.any(String),
  });
});

test('a request without a usable id has no answer', async () => {
  const { page, send, log, connected } = await openPage();
  // An id may have 100 characters, so 101 is the first length that fails.
  for (const requestId of ['', 'x'.repeat(101), 1]) send({ requestId, projectRoot: '/box' });
  // The good request accounts for the one connection, and the three bad ones for the three log
  // entries.
  await page.connectTerminal('/box');
  expect(connected).toHaveBeenCalledTimes(1);
  expect(log.mock.calls).toHaveLength(3);
});
