/*
 * Runs a client bridge against a real channel server over a pair of in-memory ports. The far side
 * answers calls from a small fixed set of names and hands each stream's queue to the test, which
 * pushes frames into it or closes it. Waiting for a turn of the event loop lets messages cross
 * between the ports before anything is checked. After each test the near port is closed, and the
 * far one must have no listeners left.
 */
import { setImmediate as settled } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import {
  answerBridgeCall,
  bridgeStreams,
  bridgeWatchReadyFrame,
  createBridgeCall,
} from './bridge-call.ts';
import { createChannelClient } from '../client/channel-client.ts';
import { createChannelServer } from '../server/channel-server.ts';
import { createPortPair, type MemoryPort } from '../fixtures/port-pair.ts';
import { createPushQueue, type PushQueue } from '../push-queue.ts';

/**
 * Set by connect, which each test has to call, since the cleanup closes the first port without
 * checking that there is one.
 */
let ports: readonly MemoryPort[];

afterEach(async () => {
  vi.restoreAllMocks();
  ports[0]!.close();
  await settled();
  // Guards against leaks: closing one end has to make the server at the other end let go of its
  // port.
  expect(ports[1]!.listeners).toBe(0);
});

/** A bridge whose far side reads files, and lets the test play its streams. */
function connect() {
  ports = createPortPair();
  const [near, far] = ports as [MemoryPort, MemoryPort];
  const streams = new Map<string, PushQueue<unknown>>();
  createChannelServer({
    port: far,
    sessionKey: 'bridge',
    hello: undefined,
    impl: {
      call: ({ progress }, name, args) =>
        answerBridgeCall(async () => {
          progress('half');
          // Never settles, so only disposing the bridge can end this call.
          if (name === 'sleep') await new Promise(() => undefined);
          if (name === 'readFile') return (args as { bytes: Uint8Array }).bytes.length;
          // Carries one field, reason, that is expected not to cross the bridge, next to the code
          // and metadata that are.
          throw Object.assign(new TypeError('no such file'), {
            code: 'ENOENT',
            reason: 4,
            metadata: { applicationState: 'known-not-applied' },
          });
        }),
      listen(_context, name) {
        const queue = createPushQueue<unknown>();
        // Kept by stream name, so that a test can play the watch and the broadcasts apart. Opening
        // a stream again replaces its queue.
        streams.set(name, queue);
        return queue.iterable;
      },
    },
  });
  const client = createChannelClient({ port: near });
  return { bridge: createBridgeCall(client), streams, client };
}

test('a call moves its buffers, reports progress and gets the value or the whole error', async () => {
  const { bridge } = connect();
  const bytes = new Uint8Array(4);
  const onProgress = vi.fn();
  expect(await bridge.call('readFile', { bytes }, { onProgress })).toBe(4);
  // A length of 0 shows that the buffer was moved and not copied: the sender's array is detached,
  // while the far side counted 4 bytes.
  expect([bytes.length, onProgress.mock.calls]).toEqual([0, [['half']]]);

  const error = await bridge.call('stat', 'a').catch((error: unknown) => error);
  expect(error).toBeInstanceOf(Error);
  expect(error).toMatchObject({
    name: 'TypeError',
    message: 'no such file',
    code: 'ENOENT',
    metadata: { applicationState: 'known-not-applied' },
    stack: expect.stringContaining('bridge-call.test.ts'),
  });
  expect(error).not.toHaveProperty('reason');
});

test('a watch is ready once the far side says so, and hears events before that too', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { bridge, streams } = connect();
  const heard: unknown[] = [];
  const watch = bridge.startWatch({ paths: ['a'] }, (frame) => {
    heard.push(frame);
    throw new Error('a handler of its own');
  });
  // The request to listen must arrive first; before that, the far side has no queue to push into.
  await settled();
  const stream = streams.get(bridgeStreams.watch)!;
  stream.push('early');
  stream.push(bridgeWatchReadyFrame);
  stream.push('late');
  await watch.ready;
  await settled();
  // The handler threw on "early" and still got "late". The ready frame in between is kept from it.
  expect(heard).toEqual(['early', 'late']);

  watch.unsubscribe();
  await watch.closed;
  await settled();
  // Unsubscribing reaches the far side as well, where the queue's iterable is done.
  expect(await stream.iterable.next()).toMatchObject({ done: true });
});

test.each([
  ['ends', undefined, 'Bridge watch closed before registration'],
  ['fails', { error: new Error('ENOTSUP') }, 'ENOTSUP'],
])('a watch that %s early never becomes ready', async (_case, failure, message) => {
  const { bridge, streams } = connect();
  const watch = bridge.startWatch({ paths: ['a'] }, () => undefined);
  await settled();
  streams.get(bridgeStreams.watch)!.close(failure);
  await expect(watch.ready).rejects.toThrow(message);
  // Both cases reject the readiness, but a stream that merely ended closes normally; only a failed
  // one passes its error on.
  if (failure) await expect(watch.closed).rejects.toThrow(message);
  else await watch.closed;
});

test('broadcast events reach the listeners of their name, over one stream', async () => {
  const report = vi.spyOn(console, 'error').mockReturnValue();
  const { bridge, streams } = connect();
  const heard: unknown[] = [];
  bridge.listen('saved', () => {
    throw new Error('a handler of its own');
  });
  // Subscribed after a listener that throws, to show that the failure of one doesn't keep the
  // event from the next.
  const leave = bridge.listen('saved', (event) => heard.push(event));
  await settled();
  const stream = streams.get(bridgeStreams.broadcast)!;
  const broadcast = async (event: string): Promise<void> => {
    stream.push({ eventName: 'saved', event });
    await settled();
  };
  await broadcast('a');
  leave();
  await broadcast('b');
  expect(heard).toEqual(['a']);
  expect(report.mock.calls[0]![0]).toBe("[BridgeCall] Event listener error for 'saved':");
});

test('disposing fails what is pending and closes the channel', async () => {
  const { bridge, client } = connect();
  const closed = vi.fn();
  client.onClose(closed);
  const sleep = bridge.call('sleep', undefined);
  bridge.listen('saved', () => undefined);
  bridge.dispose();
  // The second call must do nothing, which the count of one close at the end confirms.
  bridge.dispose();
  await expect(sleep).rejects.toMatchObject({ code: 'BRIDGE_CLOSED' });
  await expect(bridge.call('stat', 'a')).rejects.toMatchObject({ code: 'BRIDGE_CLOSED' });
  expect(closed).toHaveBeenCalledOnce();
});
