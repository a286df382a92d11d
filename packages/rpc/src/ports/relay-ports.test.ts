/*
 * Checks the relay against a plain EventTarget as the page and a hand-made source. The source
 * keeps its handlers in a map, so the test can play the main process by calling one directly.
 * Dispatch is synchronous, so everything has been heard when that call returns.
 */
import { expect, test } from 'vitest';
import { relayBridgePorts, type RelaySource } from './relay-ports.ts';

test('what arrives under the tag enters the page with the very ports that came with it', () => {
  const page = Object.assign(new EventTarget(), { origin: 'http://page.test' });
  const heard: unknown[] = [];
  page.addEventListener('message', (event) => {
    const { data, origin, ports } = event as MessageEvent;
    heard.push({ data, origin }, ...ports);
  });
  const handlers = new Map<string, Parameters<RelaySource['on']>[1]>();
  const source: RelaySource = {
    on(channel, handler) {
      handlers.set(channel, handler);
      return () => void handlers.delete(channel);
    },
  };
  const { port1 } = new MessageChannel();
  const leave = relayBridgePorts('runtime:port', source, page);
  handlers.get('runtime:port')!({ requestId: 'a' }, [port1]);
  const data = { tag: 'runtime:port', value: { requestId: 'a' } };
  expect(heard).toEqual([{ data, origin: 'http://page.test' }, port1]);
  // toEqual compares structure and could accept another port that looks alike, so identity is
  // checked on its own.
  expect(heard[1]).toBe(port1);
  leave();
  expect(handlers.size).toBe(0);
  port1.close();
});
