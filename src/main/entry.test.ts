import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { afterAll, beforeAll, test } from 'vitest';
import type { BootHealth } from './health/boot-ledger.ts';

let folder: string;
let userData: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'qiv-app-'));
  userData = join(folder, 'data');
  mkdirSync(join(folder, 'Documents'));
});
afterAll(() => eventually(() => rmSync(folder, { recursive: true, force: true })));

function start(...args: string[]): ChildProcess {
  const { PATH } = process.env;
  return spawn(process.execPath, [join(import.meta.dirname, 'entry.ts'), ...args], {
    env: { PATH, HOME: folder, QIV_USER_DATA: userData, QIV_HEADLESS: '1' },
    stdio: 'ignore', // who waits for our output would wait for the application's too
    detached: true, // a process group of its own, as in a terminal
  });
}

const ledger = () =>
  JSON.parse(readFileSync(join(userData, 'boot-health.json'), 'utf8')) as BootHealth;

test('the application starts once, ends in order, and goes into safe mode after two bad starts', async () => {
  const first = start();
  await eventually(() => assert.equal(ledger().last?.stage, 'home-ready'));
  assert.equal(existsSync(join(folder, 'Documents', 'Qiv')), true);

  const second = start();
  assert.deepEqual(await once(second, 'exit'), [0, null]);
  assert.equal(first.exitCode, null);
  process.kill(-first.pid!, 'SIGINT'); // Ctrl+C, which reaches all its processes
  assert.deepEqual(await once(first, 'exit'), [0, null]);
  const { last } = ledger();
  assert.equal(last?.ended, 'clean');
  assert.equal(existsSync(join(userData, 'window-state.json')), true);

  let { launchId } = last;
  for (const mode of ['normal', 'normal', 'safe-auto']) {
    const broken = start();
    await eventually(() => assert.notEqual(ledger().last?.launchId, launchId));
    broken.kill('SIGKILL');
    await once(broken, 'exit');
    assert.equal(ledger().last?.mode, mode);
    launchId = ledger().last!.launchId;
  }
});
