import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, test, vi } from 'vitest';
import type { Shell, ShellPort, Utility } from './contract.ts';
import { utilityEntry } from './fixtures/stages.ts';
import { openShell } from './shell.ts';

// What a process may send that runs other people's code. It may lose its connections by it, and nobody else anything.

const rogueEntry = fileURLToPath(new URL('fixtures/rogue.ts', import.meta.url));
const env = { PATH: process.env['PATH']! };
let folder: string;
let shell: Shell;
let other: Utility;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'qiv-test-'));
  vi.stubEnv('TMPDIR', folder); // where the sockets are
  vi.spyOn(console, 'error').mockReturnValue();
  shell = openShell({ dataFolder: folder, headless: true });
  other = shell.forkUtility(utilityEntry, { serviceName: 'qiv-test', env });
});
afterAll(async () => {
  await shell.close();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

/** A frame's head, as it crosses a socket. */
function frame(head: string): Buffer {
  const length = Buffer.alloc(4);
  length.writeUInt32LE(Buffer.byteLength(head));
  return Buffer.concat([length, Buffer.from(head)]);
}

const message = (value: unknown) => frame(JSON.stringify([[], [], [[], value]]));

const frames: readonly [what: string, bytes: Uint8Array][] = [
  ['no frame', frame('null')],
  ['no list of ports', frame('[[],null,[[],0]]')],
  ['a port without a name', frame('[[],["x"],[[],0]]')],
  ['a map without an end', frame('[[],[],[[[[],"Map"]],{"length":1e300}]]')],
  ['nothing', message(null)],
  ['an unknown report', message({ type: 'constructor' })],
  ['a report without its port', message({ type: 'ship', ticket: 'a.1' })],
  ['a greeting without its name', message({ end: null })],
  ['a length of 4 GB', Buffer.alloc(99, 255)],
];

test.each(frames)('%s harms only the connection that it comes on', async (_, bytes) => {
  const rogue = shell.forkUtility(rogueEntry, { serviceName: 'qiv-test', env });
  const { port1, port2 } = shell.createChannel();
  other.port.postMessage({ do: 'echo' }, [port1]);
  rogue.port.postMessage('use this', [port2]);
  assert.equal(await answerOf(rogue.port), 'connected');
  const ended = once(rogue as never, 'exit');
  rogue.port.postMessage(bytes);
  await ended;
  for (const address of sockets()) {
    const socket = connect(address).on('error', () => {}); // one that has ended leaves its address
    const closed = new Promise((resolve) => socket.on('close', resolve));
    socket.resume().write(bytes);
    await closed;
  }

  other.port.postMessage('still there');
  assert.equal(await answerOf(other.port), 'still there');
});

function sockets(): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isSocket())
    .map(({ parentPath, name }) => join(parentPath, name));
}

function answerOf(port: ShellPort): Promise<unknown> {
  return new Promise((resolve) => {
    port.once('message', ({ data }) => resolve(data));
    port.start();
  });
}
