import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { test } from 'vitest';
import { createSystem } from './system.ts';

const system = createSystem({
  copyText: async () => {},
  workAreas: async () => [],
  warn: () => {},
});

test('a relaunched program starts with its arguments and variables after the old one has ended', async () => {
  const program = fileURLToPath(new URL('../fixtures/relaunching.ts', import.meta.url));
  const child = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'inherit'] });
  const lines = (await text(child.stdout)).trim().split('\n');
  assert.deepEqual(lines, [
    'first undefined',
    'first ends',
    '--second for the second',
    '--second ends',
  ]);
});

test('resident memory is told of living processes only', async () => {
  const sizes = await system.residentBytes([process.pid, 2 ** 30]);
  assert.deepEqual([...sizes.keys()], [process.pid]);
  assert.ok(sizes.get(process.pid)! > 10_000_000);
});

test('only web and mail addresses are opened outside', async () => {
  for (const url of ['file:///etc/passwd', 'javascript:alert(1)', 'vscode://x', '/bin/sh']) {
    await assert.rejects(system.openExternal(url));
  }
});
