import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Worker } from 'node:worker_threads';
import { eventually } from '@zorlen/core/testing';
import { afterAll, test } from 'vitest';
import { utilityEntry } from './fixtures/stages.ts';
import { openShell } from './shell.ts';

const folder = mkdtempSync(join(tmpdir(), 'qiv-test-'));
afterAll(() => eventually(() => rmSync(folder, { recursive: true, force: true })));

test('a busy utility and the browser end with a main process that is killed', async () => {
  const program = fileURLToPath(new URL('fixtures/main-process.ts', import.meta.url));
  const main = spawn(process.execPath, [program, folder], {
    env: { ...process.env, TMPDIR: folder }, // it can't tidy up
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [utility] = await once(main.stdout.setEncoding('utf8'), 'data');
  const left = () =>
    execFileSync('ps', ['-eo', 'pid=,args='], { encoding: 'utf8' })
      .split('\n')
      .filter((line) => line.includes(folder) || Number.parseInt(line, 10) === Number(utility));
  assert.ok(left().length > 2);

  main.kill('SIGKILL');
  await eventually(() => assert.deepEqual(left(), []));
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
  await worker.terminate();
  await eventually(() => assert.deepEqual(received, ['hello', 'close']));
  await shell.close();
});
