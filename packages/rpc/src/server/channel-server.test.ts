/*
 * Drives a real channel server over an in-memory port pair, with the test writing the client's
 * frames itself. Each test starts a server through serve(), which also consumes the hello, and
 * then uses send() to post frames and collect what comes back within one turn of the event loop.
 * The two ends of the pair are shared variables that serve() replaces, so serve() must run before
 * send(). After each test the far end leaves, and the server must have taken its listeners off the
 * port.
 */
import { setImmediate as settled } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import { createChannelServer, type ChannelImplementation } from './channel-server.ts';
import { createPortPair, type MemoryPort } from '../fixtures/port-pair.ts';
import { createPushQueue } from '../push-queue.ts';

// The client is played by hand here; `channel.test.ts` has both real ends.

const protocolSchemas = {
  hello: z.unknown(),
  calls: { size: { args: z.string(), result: z.number() } },
  listens: {},
  notifies: { look: z.string() },
};
let port: MemoryPort;
let far: MemoryPort;

afterEach(async () => {
  vi.restoreAllMocks();
  far.close();
  // The server unsubscribes in a promise continuation after the far end closes, so a turn of the
  // event loop has to pass before the listeners are counted.
  await settled();
  expect(port.listeners).toBe(0);
});

async function serve(impl: Partial<ChannelImplementation>) {
  [port, far] = createPortPair();
  const server = createChannelServer({
    port,
    sessionKey: 'test',
    hello: 'hi',
    keepaliveInterval: Infinity, // a sign of life would stand among the answers on a busy machine
    protocolSchemas,
    impl: { call: () => undefined, ...impl },
  });
  await settled();
  // The constructor posts the hello without being asked. Waiting for it here keeps it out of the
  // answers that send() returns.
  expect(far.received).toEqual([{ v: 1, k: 'lh', o: 1, d: 'hi' }]);
  return server;
}

/** Sends the frames and gives what the server answers to them. */
async function send(...frames: object[]): Promise<object[]> {
  // Remembering the length first leaves out the frames of earlier exchanges. With no frames given,
  // send() just waits and returns what arrives meanwhile.
  const before = far.received.length;
  for (const frame of frames) far.postMessage({ v: 1, ...frame }, []);
  await settled();
  return far.received.slice(before);
}

test('each call is answered once', async () => {
  await serve({
    async call({ sessionKey, progress }, name, args) {
      // This returns before any progress is reported, so the answer to a valid size call stands
      // alone.
      if (name === 'size') return String(args).length;
      progress(sessionKey);
      if (name === 'fail') throw Object.assign(new Error('gone'), { code: 'X' });
      if (name === 'broken') throw 'a text';
      if (name === 'bare') throw Object.create(null);
      // A symbol cannot be cloned, so posting the result throws inside the server's try block and
      // the caller gets an error answer instead of none.
      return Symbol('no copy of this');
    },
  });
  const request = { k: 'rq', i: '1' };
  expect(await send({ ...request, n: 'size', a: 'four' })).toEqual([
    { v: 1, k: 'rs', i: '1', o: 1, d: 4 },
  ]);
  // The number 4 fails the string schema of size before the implementation runs, hence no progress
  // frame for it. The other names have no schema, reach the implementation and report the session
  // key first.
  for (const [name, args, error] of [
    ['size', 4, { c: 'WIRE_VALIDATION_FAILED' }],
    ['fail', 0, { m: 'gone', c: 'X' }],
    ['broken', 0, { m: 'a text', c: 'REMOTE_ERROR' }],
    ['bare', 0, { m: 'Something without a text was thrown.' }],
    ['uncloneable', 0, { m: expect.stringContaining('could not be cloned') }],
  ] as const) {
    const answers = await send({ ...request, n: name, a: args });
    const progress = name === 'size' ? [] : [{ v: 1, k: 'rp', i: '1', d: 'test' }];
    expect(answers).toMatchObject([...progress, { k: 'rs', i: '1', o: 0, e: error }]);
  }
  // A request without name and payload still carries its id, so the refusal can reach the caller
  // that waits for it. A broken subscription is refused likewise, but with a stream error.
  expect(await send({ k: 'rq', i: '1' })).toMatchObject([
    { k: 'rs', e: { c: 'FRAME_UNREADABLE' } },
  ]);
  expect(await send({ k: 'ss', i: '1' })).toMatchObject([
    { k: 'se', e: { c: 'FRAME_UNREADABLE' } },
  ]);
});

test('an aborted call is still answered, once', async () => {
  await serve({
    call: (_context, _name, _args, signal) =>
      new Promise((resolve) => signal.addEventListener('abort', () => resolve('stopped'))),
  });
  expect(await send({ k: 'rq', i: '1', n: 'wait', a: 0 })).toEqual([]);
  // Dropping a call only aborts its signal; the answer still comes from the implementation's own
  // result. The second drop changes nothing, as a signal aborts once.
  const answers = await send({ k: 'su', i: '1' }, { k: 'su', i: '1' });
  expect(answers).toEqual([{ v: 1, k: 'rs', i: '1', o: 1, d: 'stopped' }]);
});

test('an envelope posts its very value and moves the rest', async () => {
  const bytes = new Uint8Array(4);
  const envelope = { value: { bytes }, transferables: [bytes.buffer] };
  const server = await serve({ call: () => envelope });
  // The spy sees the very object handed to the port, so the check by identity shows that the
  // server unwrapped the envelope without copying its value.
  const post = vi.spyOn(port, 'postMessage');
  await send({ k: 'rq', i: '1', n: 'read', a: 0 });
  expect((post.mock.calls[0]![0] as { d: unknown }).d).toBe(envelope.value);
  // Moving a buffer detaches it at the sender, which leaves the view with a length of 0.
  expect(bytes.byteLength).toBe(0);

  server.notify('saved', { value: 'a', transferables: [] });
  // The additional key keeps this from being taken for an envelope, so the whole object travels as
  // the payload.
  server.notify('saved', { value: 'a', transferables: [], unit: 'mm' }); // plain data of that look
  expect(await send()).toMatchObject([{ a: 'a' }, { a: { unit: 'mm' } }]);
});

test('notifications arrive in order, and one that fails stops nothing', async () => {
  const report = vi.spyOn(console, 'error').mockReturnValue();
  const heard: unknown[] = [];
  await serve({
    notify(_context, _name, args) {
      heard.push(args);
      if (args === 'a') throw new Error('no');
    },
  });
  const looks = ['a', 5, 'b'].map((args) => ({ k: 'nt', n: 'look', a: args }));
  // The first look throws in the handler and the 5 fails its schema before reaching it. Each is
  // reported to the console, which makes two, and neither gets an answer.
  expect(await send(...looks)).toEqual([]);
  expect(heard).toEqual(['a', 'b']);
  expect(report).toHaveBeenCalledTimes(2);
});

test('a stream stops its source while the reader is behind', async () => {
  let made = 0;
  await serve({
    async *listen() {
      while (made < 8) yield (made += 1);
    },
  });
  const subscribe = { k: 'ss', i: '1', n: 'count', a: 0 };
  // The limits go first so that they are in place when the stream opens. With 4 credits, every
  // second event carries the mark m, and each acknowledgement lets two more events through.
  const events = await send({ k: 'fw', c: 4, b: 1000 }, subscribe);
  expect(events).toEqual([
    { v: 1, k: 'sn', i: '1', d: 1 },
    { v: 1, k: 'sn', i: '1', d: 2, m: 1 },
    { v: 1, k: 'sn', i: '1', d: 3 },
    { v: 1, k: 'sn', i: '1', d: 4, m: 1 },
  ]);
  // The source is not asked for a fifth value while no credit is left, so the generator rests
  // instead of filling a buffer.
  expect(made).toBe(4);
  expect(await send({ k: 'fa', i: '1' })).toMatchObject([{ d: 5 }, { d: 6, m: 1 }]);
  const rest = await send({ k: 'fa', i: '1' }, { k: 'fa', i: '1' });
  expect(rest).toMatchObject([{ d: 7 }, { d: 8, m: 1 }, { k: 'sc', i: '1' }]);
});

test('a stream counts the bytes that its reader has not read', async () => {
  await serve({
    async *listen() {
      for (;;) yield new Uint8Array(60);
    },
  });
  const subscribe = { k: 'ss', i: '1', n: 'chunks', a: 0 };
  // The first chunk leaves 60 of 100 bytes in use, so a second may go and brings it to 120, which
  // stops the stream. An acknowledgement makes room for one more.
  expect(await send({ k: 'fw', c: 100, b: 100 }, subscribe)).toHaveLength(2);
  expect(await send({ k: 'fa', i: '1' })).toHaveLength(1);
  // The acknowledgement comes after the stream was dropped and must not revive it.
  expect(await send({ k: 'su', i: '1' }, { k: 'fa', i: '1' })).toEqual([]);
});

test('a dropped stream stops its source, also one that waits for its next event', async () => {
  const stopped = vi.fn();
  const queue = createPushQueue<string>(stopped);
  // After its first event the source hangs in next(). The return() of an async generator would
  // queue behind that, while the queue's own acts at once and calls the spy.
  await serve({ listen: () => queue.iterable });
  queue.push('a');
  expect(await send({ k: 'ss', i: '1', n: 'changes', a: 0 })).toMatchObject([{ d: 'a' }]);
  expect(await send({ k: 'su', i: '1' })).toEqual([]);
  expect(stopped).toHaveBeenCalledOnce();
});

test('a stream that fails says so and stops its source', async () => {
  const stopped = vi.fn();
  await serve({
    async *listen(_context, name) {
      try {
        if (name === 'fail') throw Object.assign(new Error('gone'), { code: 'X' });
        yield Symbol('no copy of this');
      } finally {
        // In the first case the generator's own throw leads here; in the second the server must
        // end the generator after the symbol could not be posted.
        stopped();
      }
    },
  });
  const subscribe = { k: 'ss', i: '1', a: 0 };
  expect(await send({ ...subscribe, n: 'fail' })).toEqual([
    { v: 1, k: 'se', i: '1', e: { m: 'gone', c: 'X' } },
  ]);
  expect(await send({ ...subscribe, n: 'uncloneable' })).toMatchObject([{ k: 'se' }]);
  expect(stopped).toHaveBeenCalledTimes(2);
});

test('disposing says goodbye, aborts what runs and waits until the far end has left', async () => {
  const signals: AbortSignal[] = [];
  const server = await serve({
    // Neither this promise nor the one in the stream ever settles, so closing may not depend on
    // the implementation finishing; only the signals tell it to stop.
    call: (_context, _name, _args, signal) => new Promise(() => signals.push(signal)),
    async *listen(_context, _name, _args, signal) {
      signals.push(signal);
      yield await new Promise(() => undefined);
    },
  });
  await send({ k: 'rq', i: '1', n: 'wait', a: 0 }, { k: 'ss', i: '2', n: 'wait', a: 0 });
  const closed = vi.fn();
  server.onClose(closed);
  let isClosed = false;
  void server.closed.then(() => (isClosed = true));

  server.dispose('enough');
  server.dispose('again');
  // Once closing has begun, posts are dropped, so the goodbye with the first reason is the last
  // frame the far end receives.
  server.notify('saved', 'too late');
  expect(await send()).toEqual([{ v: 1, k: 'lb', r: 'enough' }]);
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, true]);
  expect(closed.mock.calls).toEqual([[{ code: 'CLOSED', reason: 'enough' }]]);
  // The port stays open for the goodbye to arrive. It is released when the far end closes or the
  // flush timeout of 250 ms runs out, whichever comes first.
  expect(isClosed).toBe(false);
  far.close();
  await server.closed;
});

test('a far end that ignores the goodbye is left after a while', async () => {
  const server = await serve({});
  server.dispose('enough');
  // The far end stays open here, so only the flush timeout can settle this promise. The listeners
  // are removed before it does, so they can be counted straight away.
  await server.closed;
  expect(port.listeners).toBe(0);
});
