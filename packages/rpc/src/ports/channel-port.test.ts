/*
 * Checks the two port wrappers, `wrapMessagePort` on real message channels and
 * `wrapMessagePortMain` on a fake whose events are emitted by hand. Real channels deliver later,
 * so those tests wait for what they expect, while the fake emits at once. For both wrappers, a
 * port closed from its own side must not report that to its own handlers.
 */
import { EventEmitter } from 'node:events';
import { setImmediate as settled } from 'node:timers/promises';
import { eventually } from '@zorlen/core/testing';
import { expect, test, vi } from 'vitest';
import { wrapMessagePort, wrapMessagePortMain, type MainMessagePort } from './channel-port.ts';

// A transferred buffer is detached, so the sender's view falls from 8 bytes to 0. With `copyOnly`
// the sender keeps all 8.
test.each([
  [false, 0],
  [true, 8],
])('a page port with copyOnly %s leaves %i of 8 bytes with the sender', async (copyOnly, left) => {
  const { port1, port2 } = new MessageChannel();
  const [near, far] = [wrapMessagePort(port1, { copyOnly }), wrapMessagePort(port2)];
  const extra = new MessageChannel();
  const bytes = new Uint8Array(8);
  const received = new Promise<any>((resolve) => far.onMessage(resolve));
  far.start?.();
  // A port can't be cloned, so it has to be transferred even with `copyOnly`; only the buffer is
  // copied then.
  near.postMessage({ bytes, port: extra.port1 }, [bytes.buffer, extra.port1]);

  expect((await received).bytes.byteLength).toBe(8);
  expect(bytes.byteLength).toBe(left);
  for (const port of [near, extra.port2]) port.close();
});

test('each close handler of a page port runs once, unless it left', async () => {
  const { port1, port2 } = new MessageChannel();
  const near = wrapMessagePort(port1);
  const [first, second, gone] = [vi.fn(), vi.fn(), vi.fn()];
  near.onClose(first);
  near.onClose(second);
  // The second pair of brackets unsubscribes at once, before the port closes.
  near.onClose(gone)();
  near.start?.();
  port2.close();
  await eventually(() => expect(second).toHaveBeenCalledOnce());
  expect([first.mock.calls.length, gone.mock.calls.length]).toEqual([1, 0]);
});

test('closing a page port is no report to its own handlers', async () => {
  const { port1, port2 } = new MessageChannel();
  const [near, far] = [wrapMessagePort(port1), wrapMessagePort(port2)];
  const [nearClosed, farClosed] = [vi.fn(), vi.fn()];
  near.onClose(nearClosed);
  far.onClose(farClosed);
  for (const port of [near, far]) port.start?.();
  near.close();
  await eventually(() => expect(farClosed).toHaveBeenCalledOnce());
  // One more turn of the event loop gives a mistaken report time to arrive.
  await settled();
  expect(nearClosed).not.toHaveBeenCalled();
});

/** The main process's port as far as it is told of: it emits, starts on demand and moves only ports. */
class FakeMainPort extends EventEmitter implements MainMessagePort {
  readonly postMessage = vi.fn();
  readonly start = vi.fn();
  readonly close = vi.fn();
}

test('a main port starts with its first handler and moves only ports', async () => {
  const main = new FakeMainPort();
  const port = wrapMessagePortMain(main);
  const heard: unknown[] = [];
  port.onMessage((data) => heard.push(data));
  port.onMessage((data) => heard.push(data));
  main.emit('message', { data: 'a' });
  expect(heard).toEqual(['a', 'a']);
  expect(main.start).toHaveBeenCalledOnce();

  const { port1 } = new MessageChannel();
  port.postMessage('a', [new ArrayBuffer(8)]);
  port.postMessage('b', [new ArrayBuffer(8), port1]);
  // Buffers drop out of the list. With none but a buffer in it, the port gets no list at all; with
  // `port1` beside it, `port1` stays.
  expect(main.postMessage.mock.calls).toEqual([['a'], ['b', [port1]]]);

  const [bytes, postSteady] = [new ArrayBuffer(8), vi.fn()];
  wrapMessagePortMain(Object.assign(new FakeMainPort(), { postSteady })).postMessage('c', [
    bytes,
    port1,
  ]);
  // A port that has `postSteady` is sent through it, with the ports alone first and then the whole
  // list.
  expect(postSteady).toHaveBeenCalledExactlyOnceWith('c', [port1], [bytes, port1]);
  port1.close();
  await settled();
});

test('a main port whose far end left reports it once and is silent', () => {
  const main = new FakeMainPort();
  const port = wrapMessagePortMain(main);
  const [heard, closed, late] = [vi.fn(), vi.fn(), vi.fn()];
  port.onMessage(heard);
  port.onClose(closed);
  main.emit('close');
  main.emit('close');
  main.emit('message', { data: 'a' });
  port.postMessage('b');
  port.close();
  port.onClose(late);
  // `late` joined after the close and is still told, without any wait. The second `close` event
  // adds no call, and the message after it goes unheard.
  expect([closed, late, heard].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 0]);
  expect([main.postMessage, main.close].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
});

test('closing a main port is no report to its own handlers, and a failure has a name', () => {
  const main = new FakeMainPort();
  const port = wrapMessagePortMain(main, { label: 'relay' });
  const closed = vi.fn();
  port.onClose(closed);
  main.close.mockImplementation(() => {
    throw new Error('busy');
  });
  expect(() => port.close()).toThrow('relay close failed');
  // The attempt to close counts even though it threw, so the event that follows is not reported.
  main.emit('close');
  expect(closed).not.toHaveBeenCalled();
});
