import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { canRun, eventually } from '@zorlen/core/testing';
import { afterAll, beforeAll, onTestFinished, test } from 'vitest';
import type { BootHealth } from './health/boot-ledger.ts';

let folder: string;
let userData: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'qiv-app-'));
  userData = join(folder, 'data');
  mkdirSync(join(folder, 'Documents'));
});
afterAll(() => eventually(() => rmSync(folder, { recursive: true, force: true })));

const program = join(import.meta.dirname, 'entry.ts');
const env = () => ({
  PATH: process.env['PATH'],
  HOME: folder,
  TMPDIR: tmpdir(),
  QIV_USER_DATA: userData,
});

function start(...args: string[]): ChildProcess {
  return spawn(process.execPath, [program, ...args], {
    env: { ...env(), QIV_HEADLESS: '1' },
    stdio: 'ignore', // who waits for our output would wait for the application's too
    detached: true, // a process group of its own, as in a terminal
  });
}

const ledger = () =>
  JSON.parse(readFileSync(join(userData, 'boot-health.json'), 'utf8')) as BootHealth;

const stateOf = ({ last }: BootHealth) => [last?.stage, last?.ended];

test('the application starts once, ends in order, and goes into safe mode after two bad starts', async (context) => {
  context.skip(!canRun('chromium'));
  const first = start();
  await eventually(() => assert.equal(ledger().last?.stage, 'home-ready'));
  assert.equal(existsSync(join(folder, 'Documents', 'Qiv')), true);

  const second = start();
  assert.deepEqual(await once(second, 'exit'), [0, null]);
  assert.equal(first.exitCode, null);
  process.kill(-first.pid!, 'SIGINT'); // Ctrl+C, which reaches all its processes
  assert.deepEqual(await once(first, 'exit'), [0, null]);
  assert.equal(ledger().last?.ended, 'clean');
  assert.equal(existsSync(join(userData, 'window-state.json')), true);

  const third = start();
  await eventually(() => assert.deepEqual(stateOf(ledger()), ['home-ready', undefined]));
  process.kill(-third.pid!, 'SIGHUP'); // the terminal is closed
  assert.deepEqual(await once(third, 'exit'), [0, null]);
  assert.equal(ledger().last?.ended, 'clean');

  let { launchId } = ledger().last!;
  for (const mode of ['normal', 'normal', 'safe-auto']) {
    const broken = start();
    await eventually(() => assert.notEqual(ledger().last?.launchId, launchId));
    broken.kill('SIGKILL');
    await once(broken, 'exit');
    assert.equal(ledger().last?.mode, mode);
    launchId = ledger().last!.launchId;
  }
});

test('an image that has waited for the end of another start begins again, as the newest that lies there', async () => {
  const holder = join(import.meta.dirname, '../../packages/desktop-shell/src/fixtures/instance.ts');
  const holding = join(folder, 'held');
  const earlier = spawn(process.execPath, [holder, holding], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void earlier.kill('SIGKILL'));
  await once(earlier.stdout, 'data'); // it is the first
  earlier.kill('SIGUSR2');
  await once(earlier.stdout, 'data'); // it is ending
  const image = join(folder, 'Qiv.AppImage');
  writeFileSync(image, `#!/bin/sh\necho "$@" > '${image}.args'\n`, { mode: 0o700 });
  const late = spawn(process.execPath, [program, 'part.step'], {
    env: { ...env(), QIV_USER_DATA: holding, QIV_HEADLESS: '1', APPIMAGE: image },
    stdio: 'ignore',
  });
  await once(earlier.stdout, 'data'); // it has refused
  earlier.kill('SIGKILL');
  assert.deepEqual(await once(late, 'exit'), [0, null]);
  await eventually(() => assert.equal(readFileSync(`${image}.args`, 'utf8'), 'part.step\n'));
});

test('where no window can appear, each start gives a link of its own', async () => {
  const first = spawn(process.execPath, [program], {
    env: env(),
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void first.kill('SIGKILL'));
  const linkIn = (text: unknown) => /http:\S+~k=\w+/.exec(String(text))![0];
  const [firstText] = await once(first.stdout, 'data');
  const second = spawnSync(process.execPath, [program], { env: env(), encoding: 'utf8' });
  assert.notEqual(linkIn(second.stdout), linkIn(firstText));
  first.kill('SIGINT');
  await once(first, 'exit');
});
