/*
 * Runs the transports end to end against test hosts. openPage imitates a page's window, its bridge
 * and the main process, so that a port request, the relayed answer and the later exit notice
 * travel the same way as in requestRuntimePort. Further tests cover a port without hooks, a
 * utility process, deferred transports and a browser bundle.
 */
import { build } from 'esbuild';
import { relayBridgePorts } from '@zorlen/rpc';
import { expect, onTestFinished, test } from 'vitest';
import { z } from 'zod';
import { createRuntimeClient } from '../create-runtime-client.ts';
import { modelOf } from '../fixtures/start-client.ts';
import { startHost, type TestHost } from '../fixtures/start-host.ts';
import type { RuntimeClient } from '../runtime-client.ts';
import { synthTransportCallable } from './deferred-transport.ts';
import {
  requestRuntimePort,
  takeRuntimeHostExit,
  takeRuntimeHostRelease,
  type RuntimeBridge,
} from './relayed-port.ts';
import { utilityMainTransport } from './utility-main-transport.ts';
import { utilityRuntimeClient } from './utility-runtime-client.ts';

const channel = 'zorlen:connect-runtime';

/** A page's window with its bridge, and a main process that starts a host for each request. */
function openPage() {
  // The relaying code needs just the event methods and an origin to compare with that of a
  // message.
  const page = Object.assign(new EventTarget(), { origin: 'http://qiv.localhost' });
  const relayed = new Map<string, (value: unknown, ports: readonly MessagePort[]) => void>();
  const source = {
    on(tag: string, handler: (value: unknown, ports: readonly MessagePort[]) => void) {
      relayed.set(tag, handler);
      return () => relayed.delete(tag);
    },
  };
  // Must come before the first `send`: a tag without a handler drops its message silently.
  for (const tag of [`${channel}:port`, `${channel}:host-exit`])
    relayBridgePorts(tag, source, page);
  const send = (suffix: string, value: unknown, ...ports: MessagePort[]) =>
    relayed.get(channel + suffix)?.(value, ports);

  const hosts = new Map<string, TestHost>();
  const bridge: RuntimeBridge = {
    relayTag: { runtime: `${channel}:port`, hostExit: `${channel}:host-exit` },
    requestRuntimePort(requestId, { purpose }) {
      // An answer without a port makes requestRuntimePort reject with this text.
      if (purpose === 'forbidden') return send(':port', { requestId, error: 'It is forbidden.' });
      // The size is read before the host is added, so the ids run `host-0`, `host-1` and so on.
      const hostId = `host-${hosts.size}`;
      const host = startHost();
      hosts.set(hostId, host);
      onTestFinished(() => host.release('the test is over'));
      // The hostId goes along because the page picks out its own host's notice by it.
      host.subscribeHostExit((exit) => send(':host-exit', { hostId, ...exit }));
      send(':port', { requestId, hostId }, host.messagePort);
    },
    exchangeAbortWord() {},
    releaseRuntimeHost: (hostId, reason) => hosts.get(hostId)?.release(reason),
  };
  return { bridge, page };
}

test('a page works with hosts of its own, and hears how each of them ends', async () => {
  const { bridge, page } = openPage();
  const connect = async () =>
    utilityRuntimeClient({ port: await requestRuntimePort(bridge, {}, page) });
  // Both requests are under way together on one page, so the answers must be told apart by
  // requestId.
  const [first, second] = await Promise.all([connect(), connect()]);
  expect(await first.describe({ source: modelOf() })).toMatchObject({ success: true });
  // Exit code 7 has to reach the caller through the exit notice; a mere closed port would give the
  // wire failure message. The second client must go on working after it.
  await expect(first.describe({ source: modelOf({ dead: true }) })).rejects.toMatchObject({
    message: 'The runtime host exited unexpectedly (exit code 7).',
  });
  expect(await second.describe({ source: modelOf() })).toMatchObject({ success: true });
  await second.terminate();
  await expect(second.connect()).rejects.toMatchObject({ causeKind: 'explicit' });

  const refused = requestRuntimePort(bridge, { purpose: 'forbidden' }, page);
  await expect(refused).rejects.toThrow('It is forbidden.');
});

test('letting go of a client ends its host; the hooks of a port are given away once', async () => {
  const { bridge, page } = openPage();
  const port = await requestRuntimePort(bridge, {}, page);
  // The subscription takes a listener, so it can serve as the promise's executor and resolve it
  // with the exit. It is taken before the client is made, which would otherwise use it up.
  const exit = new Promise(takeRuntimeHostExit(port)!);
  const client = utilityRuntimeClient({ port });
  // This hook went to the client, the exit hook to the test; either way a second taker gets
  // nothing.
  expect(takeRuntimeHostRelease(port)).toBeUndefined();
  expect(takeRuntimeHostExit(port)).toBeUndefined();
  await client.terminate();
  expect(await exit).toMatchObject({ released: true });
});

test('a port that was not relayed gives a working client', async () => {
  const host = startHost();
  onTestFinished(() => host.release('the test is over'));
  const client = utilityRuntimeClient({ port: host.messagePort });
  expect(await client.describe({ source: modelOf() })).toMatchObject({ success: true });
  // No exit subscription exists for this port, so the client learns only that the port closed and
  // reports a wire failure instead of an exit code.
  host.release('unforeseen');
  await expect(client.describe({ source: modelOf({ silent: true }) })).rejects.toMatchObject({
    message: 'Runtime transport closed: The channel is closed: port-closed',
    causeKind: 'transport-closed',
  });
});

test('a utility process works with the port that the main process gave it', async () => {
  const host = startHost();
  const port = host.messagePort as unknown as import('node:worker_threads').MessagePort;
  const transport = utilityMainTransport({
    port: {
      postMessage: (message, ports) => port.postMessage(message, ports as never),
      // A Node.js port hands its listeners the bare data, whereas the wrapped port's handlers
      // expect an event, so the data is put into one.
      on: (event: string, handler: (event: never) => void) =>
        port.on(event as never, (data: unknown) => handler({ data } as never)),
      start: () => port.start(),
      close: () => port.close(),
    },
    release: () => host.release('the client has ended'),
  });
  const client: RuntimeClient = createRuntimeClient({ transport });
  expect(await client.describe({ source: modelOf() })).toMatchObject({ success: true });
  // Subscribed before terminate, so that the exit it brings about is heard.
  const exit = new Promise(host.subscribeHostExit);
  await client.terminate();
  expect(await exit).toMatchObject({ released: true });
});

test('a deferred transport describes itself without connecting', () => {
  // `push` returns the new length, so the results 1 and 2 below prove that each materialize calls
  // the factory anew.
  const made: number[] = [];
  const client = Object.assign((size: number) => made.push(size), {
    describe: (size: number) => `${size} hosts`,
  });
  const clientOptionsSchema = z.number().positive();
  const defer = synthTransportCallable({ id: 'pool', client, clientOptionsSchema });
  const transport = defer(3);
  expect(transport.describe()).toBe('3 hosts');
  expect(made).toEqual([]);
  expect([transport.materialize(), transport.materialize()]).toEqual([1, 2]);
  // Options are checked when the transport is deferred, not when it is materialized.
  expect(() => defer(-1)).toThrow(z.ZodError);
  expect(() => synthTransportCallable({ id: 'pool', client: (() => 1) as never })).toThrow(
    'pool: client factory is missing required static .describe(options)',
  );
});

test('a page can load the client', async () => {
  // There is nothing to expect: a failed build rejects and so fails the test.
  const entry = new URL('../index.ts', import.meta.url).pathname;
  // A module of Node.js would end the build.
  await build({ entryPoints: [entry], bundle: true, platform: 'browser', write: false });
});
