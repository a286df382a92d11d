/*
 * Runs the client against a real server in a worker thread and in a child process, through one
 * scenario: early messages, transfer, abort, flow control and finally a crash. Each kind supplies
 * a function that starts its peer, returns the port to it and sets `endPeer` for the cleanup.
 */
import { fork } from 'node:child_process';
import { Worker } from 'node:worker_threads';
import { eventually } from '@zorlen/core/testing';
import { afterEach, expect, test, vi } from 'vitest';
import { createChannelClient } from './client/channel-client.ts';
import { wrapMessagePort, wrapMessagePortMain, type ChannelPort } from './ports/channel-port.ts';
import { exampleProtocol } from './fixtures/example-protocol.ts';
import { processPort } from './fixtures/process-port.ts';

// Both ends over real ports, the server in a worker thread and in a process of its own.

const peer = new URL('./fixtures/peer.ts', import.meta.url);
let endPeer: () => void;
afterEach(() => endPeer());

const kinds: [string, () => ChannelPort][] = [
  [
    'worker thread',
    () => {
      const { port1, port2 } = new MessageChannel();
      const worker = new Worker(peer, { workerData: port2, transferList: [port2] });
      endPeer = () => void worker.terminate();
      return wrapMessagePort(port1);
    },
  ],
  [
    'child process',
    () => {
      // Advanced serialization uses structured cloning, so byte arrays survive the crossing; the
      // default JSON would not keep them.
      const child = fork(peer, { serialization: 'advanced' });
      endPeer = () => void child.kill();
      return wrapMessagePortMain(processPort(child));
    },
  ],
];

test.each(kinds)(
  'a %s is called, listened to and notified until it crashes',
  async (kind, start) => {
    const client = createChannelClient({
      port: start(),
      protocolSchemas: exampleProtocol,
      livenessTimeout: 10_000,
    });
    const pong = vi.fn();
    client.onNotify('pong', pong);
    client.notify('ping', 7);
    const box = { name: 'box', sizes: [2, 3] };
    expect(await client.call('measure', box)).toEqual({ ...box, volume: 6 });
    // The ping was sent before the call and frames keep their order, so its pong has arrived by
    // the time the answer has.
    expect(pong.mock.calls).toEqual([[7]]);
    await client.ready;

    const bytes = new Uint8Array([1, 2, 3]);
    const transfer = [bytes.buffer];
    expect(await client.call('echo', { bytes, move: true }, { transfer })).toEqual(
      new Uint8Array([1, 2, 3]),
    );
    expect(bytes.length).toBe(kind === 'worker thread' ? 0 : 3); // between processes bytes are copied

    const sleeper = new AbortController();
    const sleep = client.call('sleep', undefined, { signal: sleeper.signal });
    sleeper.abort();
    await expect(sleep).rejects.toThrow('aborted');
    // Only one event is read, so the server has to stop short of the 200 and wait.
    const chunks = client.listen('chunks', { count: 200, size: 10 });
    await chunks.next();
    await eventually(async () => {
      const { aborted, chunks } = await client.call('census', undefined);
      expect({ aborted, chunks }).toEqual({ aborted: 1, chunks: 64 }); // it waits for its reader
    });
    // Starts at 1 for the chunk taken by `next()`. Each chunk has length 10 and adds 1, so 200
    // proves that none was lost.
    let read = 1;
    for await (const chunk of chunks) read += chunk.length / 10;
    expect(read).toBe(200);

    // Left half-read, so that the crash hits an open stream as well as a call.
    const open = client.listen('chunks', { count: 200, size: 10 });
    await open.next();
    await expect(client.call('crash', undefined)).rejects.toMatchObject({
      info: { code: 'PORT_CLOSED' },
    });
    await expect(Array.fromAsync(open)).rejects.toMatchObject({ code: 'CHANNEL_CLOSED' });
  },
);
