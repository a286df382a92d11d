/*
 * Runs `fetchPart` against a real HTTP server on the loopback address that notes each path asked
 * for, so that both the results and the requests behind them can be checked.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished, test } from 'vitest';
import { fetchPart } from './fetch-part.ts';

/**
 * 32 hex digits each, as `fetchPart` demands before it sends anything.
 */
const [lent, short, long, elsewhere] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(32)) as [
  string,
  string,
  string,
  string,
];
/**
 * Measured against a part of 4 bytes: 'abcd' fills it, 'abcde' leaves one byte for the read after
 * the last, and the 'ab' for other paths ends 2 bytes early.
 */
const bodies = new Map([
  [`/${lent}`, 'abcd'],
  [`/${long}`, 'abcde'],
]);

test('a part is filled by who lends it, and nobody else is asked', async () => {
  const asked: string[] = [];
  const server = createServer(({ url }, response) => {
    asked.push(url!);
    if (url === `/${elsewhere}`) response.writeHead(302, { location: '/secret' });
    response.end(bodies.get(url!) ?? 'ab');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const fetched = (name: string) =>
    fetchPart(address, name, new Uint8Array(4), new AbortController().signal);

  assert.deepEqual(await fetched(lent), new Uint8Array(Buffer.from('abcd')));
  await assert.rejects(fetched(short), /ended early/);
  await assert.rejects(fetched(long), /too long/);
  await assert.rejects(fetched(elsewhere));
  // Resolved as a URL, the second name would replace the host.
  for (const name of ['secret', '//other.example/secret']) {
    await assert.rejects(fetched(name), /names no lent part/);
  }
  // '/secret' is absent, so the redirect wasn't followed either.
  assert.deepEqual(
    asked,
    [lent, short, long, elsewhere].map((name) => `/${name}`),
  );
});
