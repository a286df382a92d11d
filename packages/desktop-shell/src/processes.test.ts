/*
 * Tests what becomes of utilities, a browser and worker threads when one side is killed or ends,
 * and what confined utilities can still do, with real processes and threads. The tests share one
 * temporary folder, as the place for data and in some of them as TMPDIR, and it is removed at the
 * end. What another process brings about is awaited with eventually or an event, because a kill
 * returns before its effects can be seen.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { globSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Worker } from 'node:worker_threads';
import { canRun, eventually } from '@zorlen/core/testing';
import { afterAll, onTestFinished, test, vi } from 'vitest';
import type { PortEvents, Utility } from './contract.ts';
import type { UtilityTask } from './fixtures/play-utility.ts';
import { utilityEntry } from './fixtures/stages.ts';
import { openShell } from './shell.ts';

const folder = mkdtempSync(join(tmpdir(), 'qiv-test-'));
afterAll(() => eventually(() => rmSync(folder, { recursive: true, force: true })));

test('a busy utility and the browser end with a main process that is killed', async (context) => {
  context.skip(!canRun('chromium', 'ps'));
  const program = fileURLToPath(new URL('fixtures/main-process.ts', import.meta.url));
  const main = spawn(process.execPath, [program, folder], {
    env: { ...process.env, TMPDIR: folder }, // it can't tidy up
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [utility] = await once(main.stdout.setEncoding('utf8'), 'data');
  // The utility is found by its pid, as its command line need not name the folder; parseInt reads
  // a line like "  812 node x" as 812.
  const left = () =>
    execFileSync('ps', ['-eo', 'pid=,args='], { encoding: 'utf8' })
      .split('\n')
      .filter((line) => line.includes(folder) || Number.parseInt(line, 10) === Number(utility));
  // The main process, which has the folder as an argument, and the utility make two. More than
  // that means that the browser runs too, so the empty list below proves something.
  assert.ok(left().length > 2);

  // SIGKILL can't be caught, so the main process has no chance to end its children itself.
  main.kill('SIGKILL');
  await eventually(() => assert.deepEqual(left(), []));
});

test('a busy utility sees its shared word change, but only from what the word reads', async () => {
  const shell = openShell({ dataFolder: folder, headless: true });
  const utility = shell.forkUtility(utilityEntry, { serviceName: 'busy' });
  const received: unknown[] = [];
  utility.port.on('message', ({ data }) => received.push(data)).start();
  utility.port.postMessage({ do: 'hang', untilWord: -2 } satisfies UtilityTask, []);
  await eventually(() => assert.deepEqual(received, ['hanging']));
  utility.exchangeWord(0, 1);
  // The word reads 1 by now, so this must change nothing. Were 5 written, the next exchange, which
  // expects 1, would fail and the utility would hang on.
  utility.exchangeWord(0, 5);
  utility.exchangeWord(1, -2);
  await eventually(() => assert.deepEqual(received, ['hanging', 'free']));
  utility.kill();
  await once(utility as never, 'exit');
  // The process that shared the word has ended; the call must still not throw.
  utility.exchangeWord(0, 1);
  await shell.close();
});

test('a utility that was killed leaves no socket behind', async () => {
  vi.stubEnv('TMPDIR', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const shell = openShell({ dataFolder: folder, headless: true });
  const sockets = () => globSync('qiv-sockets-*/*', { cwd: folder }).map((path) => basename(path));
  // Not necessarily empty, since the main process killed in the first test had its TMPDIR here as
  // well. Hence the comparisons with this list.
  const before = sockets();
  const utility = shell.forkUtility(utilityEntry, { serviceName: 'busy' });
  utility.port.postMessage({ do: 'hang', untilWord: -2 } satisfies UtilityTask, []);
  utility.port.start();
  await once(utility.port as never, 'message'); // it is connected
  assert.equal(sockets().length, before.length + 1);
  utility.kill();
  await eventually(() => assert.deepEqual(sockets(), before));
  await shell.close();
});

test('an invited worker thread has a parent port, and its end closes it', async () => {
  const shell = openShell({ dataFolder: folder, headless: true });
  const { port, workerData } = shell.inviteWorker();
  const worker = new Worker(utilityEntry, { workerData });
  const received: unknown[] = [];
  port.on('message', ({ data }) => received.push(data));
  port.on('close', () => received.push('close'));
  port.postMessage('hello');
  port.start();
  await eventually(() => assert.deepEqual(received, ['hello']));
  // This stops the thread wherever it is, without letting it close its port, so the close has to
  // follow from its end alone.
  await worker.terminate();
  await eventually(() => assert.deepEqual(received, ['hello', 'close']));
  await shell.close();
});

test('two utilities without a network speak with each other, and one hears of the end of the other', async () => {
  const shell = openShell({ dataFolder: folder, headless: true });
  // The folder that holds packages, so that the confined utilities may read their entry and what
  // it imports.
  const program = fileURLToPath(new URL('../../..', import.meta.url));
  const [one, other] = ['one', 'other'].map((serviceName) =>
    shell.forkUtility(utilityEntry, { serviceName, confinement: { read: [program], write: [] } }),
  ) as [Utility, Utility];
  const { port1, port2 } = shell.createChannel();
  const bytes = 2 ** 20;
  one.port.postMessage({ do: 'post', bytes } satisfies UtilityTask, [port1]);
  other.port.postMessage({ do: 'hand back', after: 1 } satisfies UtilityTask, [port2]);

  // Listens before the port starts, or the message could be missed.
  const handedBack = once(other.port as never, 'message');
  other.port.start();
  const [{ data, ports }] = (await handedBack) as PortEvents['message'];
  // The first utility posted 2 ** 20 bytes of 1. The other collected that one message and sent it
  // here in a list, along with the port it came on.
  assert.deepEqual(data, [new Uint8Array(bytes).fill(1)]);
  const closed = once(ports[0] as never, 'close');
  ports[0]!.start();
  one.kill();
  await closed;
  await shell.close();
});

test.runIf(process.platform === 'linux')(
  'where memory runs out, the system ends a confined utility before the pages of a browser',
  async () => {
    const shell = openShell({ dataFolder: folder, headless: true });
    const confinement = { read: [], write: [] };
    const { pid } = shell.forkUtility(utilityEntry, { serviceName: 'large', confinement });
    // Linux ends processes with a higher value sooner, on a scale from -1000 to 1000. It is read
    // before the shell closes, as the entry in /proc goes with the process.
    assert.ok(Number(readFileSync(`/proc/${pid}/oom_score_adj`, 'utf8')) > 300);
    await shell.close();
  },
);
