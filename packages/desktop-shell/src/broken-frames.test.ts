/*
 * Sends malformed bytes to processes of the shell and checks that another one still answers. One
 * shell and one process, other, serve both tests, while each faulty frame gets a rogue process of
 * its own, which is linked to other by a channel and has to end after the bytes. The same bytes,
 * and in the second test greetings with random changes, go straight to the sockets in the
 * temporary folder. Each test ends with a question to other.
 */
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
  // TMPDIR has to be set before the shell opens, since sockets() looks for the sockets in this
  // folder.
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
  // The length counts bytes and starts with the lowest: 'null' becomes 4, 0, 0, 0 and then its
  // four letters.
  const length = Buffer.alloc(4);
  length.writeUInt32LE(Buffer.byteLength(head));
  return Buffer.concat([length, Buffer.from(head)]);
}

const message = (value: unknown) => frame(JSON.stringify([[], [], [[], value]]));

/**
 * In the last entry the first four bytes read as a length of 4,294,967,295, with just 95 bytes
 * behind them.
 */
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
  // Listens before the bytes are sent, or a quick exit could go unheard.
  const ended = once(rogue as never, 'exit');
  rogue.port.postMessage(bytes, []);
  await ended;
  await Promise.all(sockets().map((address) => greet(address, bytes)));

  await assertAlive(other);
});

test('greetings with random faults harm nobody', async () => {
  let state = 1; // always the same ones
  // The product stays near 10^14 at most, below 2^53, so the sequence is exact on each run; the
  // first state is 48,271.
  const random = (end: number) => (state = (state * 48_271) % 2_147_483_647) % end;
  const signs = '[]{}",:-.019eEnul\\\0';
  const greeting =
    '[[3,0],["a0.1"],[[[["key"],"Map"],[["end"],"Uint8Array",0]],{"key":[1,2],"end":0}]]';
  const broken = () => {
    const letters = [...greeting];
    // random(3) is drawn anew each turn: the first fault is certain, a second follows in about two
    // of three cases, a third in one of three after that, and a fourth never.
    for (let fault = 0; fault <= random(3); fault += 1) {
      letters[random(letters.length)] = signs[random(signs.length)]!;
    }
    // Up to 8 zero bytes follow, like a piece of a next frame: four of them make a length of 0.
    return Buffer.concat([frame(letters.join('')), Buffer.alloc(random(9))]);
  };
  for (const address of sockets()) {
    for (let round = 0; round < 20; round += 1) {
      await Promise.all(Array.from({ length: 20 }, () => greet(address, broken())));
    }
  }
  await assertAlive(other);
});

/** Settles when the connection is closed. One that waits for the rest of a frame is closed from here. */
function greet(address: string, bytes: Uint8Array): Promise<unknown> {
  const socket = connect(address).on('error', () => {}); // a process that has ended leaves its address
  // Unread data would hold back the close event that greet waits for, so what arrives is drained.
  socket.resume().end(bytes);
  return new Promise((resolve) => socket.on('close', resolve));
}

function sockets(): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isSocket())
    .map(({ parentPath, name }) => join(parentPath, name));
}

async function assertAlive({ port }: Utility): Promise<void> {
  port.postMessage('still there');
  assert.equal(await answerOf(port), 'still there');
}

function answerOf(port: ShellPort): Promise<unknown> {
  return new Promise((resolve, reject) => {
    // The listeners are in place before start lets the messages flow; whichever event comes first
    // settles the promise.
    port.once('message', ({ data }) => resolve(data));
    port.once('close', () => reject(new Error('The process has ended.')));
    port.start();
  });
}
