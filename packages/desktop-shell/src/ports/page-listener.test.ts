import assert from 'node:assert/strict';
import { request } from 'node:http';
import type { OutgoingHttpHeaders } from 'node:http';
import { test } from 'vitest';
import { endsOf } from './end-names.ts';
import { LocalPorts } from './local-ports.ts';
import { listenForPages } from './page-listener.ts';

test('only our page reaches a port of a process, by its name and once', async () => {
  const origin = 'http://qiv.localhost:20000';
  let channel = '';
  const ports = new LocalPorts({
    report: (report) => {
      if (report.type === 'create') ({ channel } = report);
    },
    dial: () => Promise.reject(new Error('Pages dial.')),
  });
  const { port1 } = ports.createChannel();
  const { address, admit } = await listenForPages(ports);
  const { host, port } = new URL(address);
  const connect = (headers: OutgoingHttpHeaders): Promise<number | undefined> =>
    new Promise((resolve, reject) => {
      const upgrade = {
        connection: 'upgrade',
        upgrade: 'websocket',
        'sec-websocket-version': '13',
        'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==',
      };
      request({ host: '127.0.0.1', port, agent: false, headers: { ...upgrade, host, ...headers } })
        .on('response', ({ statusCode }) => resolve(statusCode))
        .on('upgrade', ({ statusCode }) => resolve(statusCode))
        .on('error', reject)
        .end();
    });

  const ours = { origin, 'sec-websocket-protocol': `qiv, ${endsOf(channel)[1]}` };
  assert.equal(await connect(ours), 403); // nobody uses the port yet
  port1.start();
  assert.equal(await connect(ours), 403); // nor is its origin known
  admit(origin);
  for (const change of [
    { host: `evil.example:${port}` },
    { origin: 'http://qiv.localhost:20001' },
    { 'sec-websocket-protocol': 'qiv, another' },
    { 'sec-websocket-protocol': `other, ${endsOf(channel)[1]}` },
  ]) {
    assert.equal(await connect({ ...ours, ...change }), 403);
  }
  assert.equal(await connect(ours), 101);
  assert.equal(await connect(ours), 403);
});
