/*
 * Checks the relay against a fake window that records the arguments of each postMessage call. The
 * source's handlers sit in a map, so the test sends as the main process would by calling the one
 * stored under the tag.
 */
import { expect, test } from 'vitest';
import { relayBridgePorts, type RelaySource } from './relay-ports.ts';

test('what arrives under the tag enters the page with its ports', () => {
  const posted: unknown[] = [];
  const page = {
    origin: 'http://page.test',
    postMessage: (...args: unknown[]) => void posted.push(args),
  };
  const handlers = new Map<string, Parameters<RelaySource['on']>[1]>();
  const source: RelaySource = {
    on(channel, handler) {
      handlers.set(channel, handler);
      return () => void handlers.delete(channel);
    },
  };
  const { port1 } = new MessageChannel();
  const leave = relayBridgePorts('runtime:port', source, page);
  // The expected target origin is the page's own, so the message is addressed to no other origin.
  handlers.get('runtime:port')!({ requestId: 'a' }, [port1]);
  expect(posted).toEqual([
    [{ tag: 'runtime:port', value: { requestId: 'a' } }, 'http://page.test', [port1]],
  ]);
  leave();
  expect(handlers.size).toBe(0);
  port1.close();
});
