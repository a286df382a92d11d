/*
 * Tests the client against a far end whose frames are written by hand, over a pair of ports in
 * memory. `open` gives a client still waiting for its hello, `connect` one that has had it, and
 * `answer` posts frames and lets them arrive. The literal ids in the frames rely on the client
 * counting calls and streams together from "1". What the client sent is read from `far.received`.
 */
import { getEventListeners } from 'node:events';
import { setImmediate as settled } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import { createChannelClient } from './channel-client.ts';
import { createPortPair, type MemoryPort } from '../fixtures/port-pair.ts';

// The far end is played by hand here, so that it can misbehave; `channel.test.ts` has both real ends.

const protocolSchemas = {
  hello: z.object({ build: z.string() }),
  calls: { size: { result: z.number() } },
  listens: { changes: { event: z.string() } },
  notifies: { saved: z.string() },
};
const hello = { v: 1, k: 'lh', o: 1, d: { build: 'a' } };
let port: MemoryPort;
let far: MemoryPort;

afterEach(async () => {
  vi.restoreAllMocks();
  // Closing the far end closes any client still open, and after that no listener of it may be left
  // on the port.
  far.close();
  await settled();
  expect(port.listeners).toBe(0);
});

function open() {
  [port, far] = createPortPair();
  return createChannelClient({ port, protocolSchemas });
}

async function connect() {
  const client = open();
  await answer(hello);
  return client;
}

async function answer(...frames: object[]): Promise<void> {
  for (const frame of frames) far.postMessage(frame, []);
  // Waits one turn of the event loop, so that the frames are delivered and handled before the test
  // goes on.
  await settled();
}

test('what is sent before the hello waits for it, in order', async () => {
  const client = open();
  const size = client.call('size', 'a');
  client.notify('look', 'b');
  await settled();
  expect(far.received).toEqual([]);

  // The second hello has another payload, which must neither replace the first nor send the queue
  // again.
  await answer(hello, { ...hello, d: { build: 'a second hello' } });
  expect(far.received).toMatchObject([
    { k: 'rq', n: 'size', a: 'a' },
    { k: 'nt', n: 'look', a: 'b' },
  ]);
  expect(await client.ready).toEqual({ build: 'a' });
  await answer({ v: 1, k: 'rs', i: '1', o: 1, d: 4 });
  expect(await size).toBe(4);
});

test('a channel that closes before the hello never sent its calls', async () => {
  const client = open();
  const size = client.call('size', 'a');
  far.close();
  await expect(size).rejects.toMatchObject({ code: 'CHANNEL_CLOSED', requestSent: false });
  await expect(client.ready).rejects.toMatchObject({ info: { code: 'PORT_CLOSED' } });
  // A call made after the closing is told the same as one that was waiting: it never left.
  await expect(client.call('size', 'b')).rejects.toMatchObject({ requestSent: false });
  expect(far.received).toEqual([]);
});

test.each([
  ['refused', { v: 1, k: 'lh', o: 0, e: { m: 'full', c: 'BUSY' } }, 'BUSY'],
  ['of another form', { v: 1, k: 'lh', o: 1, d: { build: 7 } }, 'WIRE_VALIDATION_FAILED'],
])('a hello that is %s closes the channel', async (_case, frame, code) => {
  const client = open();
  const closed = vi.fn();
  client.onClose(closed);
  // The two cases fail in different places, the refusal by its own error and the payload by its
  // schema, but both reject `ready` with that error and not with the closing one.
  await answer(frame);
  await expect(client.ready).rejects.toMatchObject({ code });
  expect(closed).toHaveBeenCalledWith({ code: 'CLOSED', reason: 'hello-error' });
});

test.each([
  ['an error', { v: 1, k: 'rs', o: 0, e: { m: 'gone', c: 'X' } }, { message: 'gone', code: 'X' }],
  ['a result of another form', { v: 1, k: 'rs', o: 1, d: 'big' }, { site: 'client-call-result' }],
  ['an unreadable answer', { v: 1, k: 'rs' }, { code: 'FRAME_UNREADABLE' }],
  ['an answer of another version', { v: 2, k: 'rs' }, { code: 'WIRE_VERSION_UNSUPPORTED' }],
])('%s fails the call and nothing else', async (_case, frame, error) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const client = await connect();
  const [failing, waiting] = [client.call('size', 'a'), client.call('size', 'b')];
  // The expectation is attached before the answer comes, or the rejection would for a moment have
  // no handler.
  const failure = expect(failing).rejects.toMatchObject(error);
  // The first frame fails call "1", and the valid answer after it comes too late to matter. The
  // last two name no id, so they can't be tied to a call and must leave "2" waiting.
  await answer({ ...frame, i: '1' }, { v: 1, k: 'rs', i: '1', o: 1, d: 1 }, { v: 3 }, { k: 'rs' });
  await failure;
  await answer({ v: 1, k: 'rs', i: '2', o: 1, d: 2 });
  expect(await waiting).toBe(2);
});

test('an aborted call tells the server, keeps its reason and ignores the late answer', async () => {
  const client = await connect();
  const controller = new AbortController();
  const size = client.call('size', 'a', { signal: controller.signal });
  controller.abort(new Error('enough'));
  await expect(size).rejects.toThrow('enough');
  await answer({ v: 1, k: 'rs', i: '1', o: 1, d: 4 });
  // The first frame received is the request itself; after it comes just the withdrawal.
  expect(far.received.slice(1)).toEqual([{ v: 1, k: 'su', i: '1' }]);

  const { signal } = new AbortController();
  const second = client.call('size', 'b', { signal });
  await answer({ v: 1, k: 'rs', i: '2', o: 1, d: 4 });
  await second;
  // An answered call must take its listener off the signal, which may live much longer than the
  // call.
  expect(getEventListeners(signal, 'abort')).toEqual([]);
});

test('a call or stream that is dropped before the hello is never sent', async () => {
  const client = open();
  const controller = new AbortController();
  const size = client.call('size', 'a', { signal: controller.signal });
  const changes = client.listen('changes', 'a', { signal: controller.signal });
  controller.abort();
  await expect(size).rejects.toThrow('aborted');
  // The same abort rejects the call but merely ends the stream.
  expect(await changes.next()).toEqual({ done: true, value: undefined });
  await answer(hello);
  expect(far.received).toEqual([]);
});

test('a value that the port refuses fails only what it was for', async () => {
  const client = await connect();
  const uncloneable = Symbol('no copy of this');
  await expect(client.call('size', uncloneable)).rejects.toThrow('could not be cloned');
  await expect(client.listen('changes', uncloneable).next()).rejects.toThrow('could not be cloned');
  expect(() => client.notify('look', uncloneable)).toThrow('could not be cloned');

  const size = client.call('size', 'a');
  // The id is "3": the refused call used "1" and the refused stream "2", while a notification
  // takes none.
  await answer({ v: 1, k: 'rs', i: '3', o: 1, d: 4 });
  expect(await size).toBe(4);
});

test.each([
  ['an event of another form', { v: 1, k: 'sn', d: 5 }, 'WIRE_VALIDATION_FAILED'],
  ['an unreadable event', { v: 1, k: 'sn' }, 'FRAME_UNREADABLE'],
])('%s fails the stream and stops the server', async (_case, frame, code) => {
  const client = await connect();
  const changes = client.listen('changes', undefined);
  await answer({ v: 1, k: 'sn', i: '1', d: 'a' }, { ...frame, i: '1' });
  // Arrives after the stream has failed and must not reach the reader.
  await answer({ v: 1, k: 'sn', i: '1', d: 'too late' });
  expect(await changes.next()).toEqual({ done: false, value: 'a' });
  await expect(changes.next()).rejects.toMatchObject({ code });
  // The error is given once, after the event that came before it; from then on the sequence is
  // simply at its end.
  expect(await changes.next()).toEqual({ done: true, value: undefined });
  // Exactly one withdrawal, though the stream both fails and is read to its end.
  expect(far.received.slice(1)).toEqual([{ v: 1, k: 'su', i: '1' }]);
});

test.each([
  ['says goodbye', () => answer({ v: 1, k: 'lb', r: 'bye' }), 'PEER_CLOSED'],
  ['vanishes', async () => far.close(), 'PORT_CLOSED'],
])('a server that %s settles all that is open', async (_case, leave, code) => {
  const client = await connect();
  // Gathered before the server leaves, so that both rejections have a handler in time. The calls
  // have ids "1" and "2", the stream therefore "3".
  const failures = Promise.allSettled([client.call('size', 'a'), client.call('size', 'b')]);
  const changes = client.listen('changes', undefined);
  await answer({ v: 1, k: 'sn', i: '3', d: 'a' });
  await leave();
  expect(await changes.next()).toEqual({ done: false, value: 'a' });
  // An event that came before the closing is read in either case; only the goodbye makes what
  // follows a regular end.
  if (code === 'PEER_CLOSED') expect(await changes.next()).toMatchObject({ done: true });
  else await expect(changes.next()).rejects.toMatchObject({ info: { code } });

  const [first, second] = (await failures) as PromiseRejectedResult[];
  expect(first!.reason).toMatchObject({ code: 'CHANNEL_CLOSED', info: { code } });
  expect(first!.reason.requestSent).toBeUndefined();
  // The very same object: calls that were already sent share one error.
  expect(second!.reason).toBe(first!.reason);
});

test('a reader that stops early stops the server', async () => {
  const client = await connect();
  const changes = client.listen('changes', undefined);
  await answer({ v: 1, k: 'sn', i: '1', d: 'a' });
  for await (const change of changes) {
    expect(change).toBe('a');
    // Leaving the loop calls the iterator's `return`, which is what withdraws the stream.
    break;
  }
  await settled();
  expect(far.received.slice(1)).toEqual([{ v: 1, k: 'su', i: '1' }]);
});

test('a stream refuses an event larger than it takes', async () => {
  [port, far] = createPortPair();
  const client = createChannelClient({
    port,
    streamFlowControl: { initialCredits: 2, maxFrameBytes: 10, maxOwnedBytes: 20 },
  });
  const chunks = client.listen('chunks', undefined);
  // 11 bytes against a limit of 10. The stream was opened before the hello, so its subscription is
  // sent after the window.
  await answer(hello, { v: 1, k: 'sn', i: '1', d: new Uint8Array(11) });
  await expect(chunks.next()).rejects.toMatchObject({ code: 'STREAM_FRAME_TOO_LARGE' });
  // The window is the first frame and carries the credits and the total bytes, not the limit for a
  // single event.
  expect(far.received[0]).toEqual({ v: 1, k: 'fw', c: 2, b: 20 });
});

test('notifications reach whoever listens, checked', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const client = await connect();
  const heard: string[] = [];
  const leave = client.onNotify('saved', () => {
    throw new Error('a handler of its own');
  });
  client.onNotify('saved', (name) => heard.push(name));
  // Only the first frame is valid. The second has a payload of the wrong form and is dropped
  // without a word; the other two have names outside the protocol and account for the two
  // warnings.
  await answer(
    { v: 1, k: 'nt', n: 'saved', a: 'a' },
    { v: 1, k: 'nt', n: 'saved', a: 5 },
    { v: 1, k: 'nt', n: 'unheard-of', a: 5 },
    { v: 1, k: 'nt', n: 'toString', a: 5 },
  );
  leave();
  // Unsubscribing twice must do no harm.
  leave();
  await answer({ v: 1, k: 'nt', n: 'saved', a: 'b' });
  // The second handler hears "a" although the one before it threw.
  expect(heard).toEqual(['a', 'b']);
  expect(warn).toHaveBeenCalledTimes(2);
});

test('an unsubscribe leaves a later listener of the same name alone', async () => {
  const client = await connect();
  const heard: string[] = [];
  const leave = client.onNotify('saved', () => undefined);
  leave();
  client.onNotify('saved', (name) => heard.push(name));
  // Called again when "saved" has a new listener, which this spent unsubscribe must not remove.
  leave();
  await answer({ v: 1, k: 'nt', n: 'saved', a: 'a' });
  expect(heard).toEqual(['a']);
});
