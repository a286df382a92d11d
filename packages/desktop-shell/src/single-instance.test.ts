import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, test } from 'vitest';
import { eventually } from './fixtures/eventually.ts';

const program = fileURLToPath(new URL('fixtures/instance.ts', import.meta.url));
const folder = mkdtempSync(join(tmpdir(), 'qiv-test-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('of simultaneous starts one goes on and gets the arguments of the others, also after a crash', async () => {
  for (const round of ['clean', 'crashed']) {
    const names = Array.from({ length: 6 }, (_, index) => `${round}-${index}`);
    const starts = names.map(start);
    const goesOn = await eventually(() => {
      const first = starts.filter(({ lines }) => lines.includes('first'));
      assert.equal(first.length, 1);
      assert.equal(starts.filter(({ lines }) => lines.includes('second')).length, 5);
      assert.equal(first[0]!.lines.length, 6);
      return first[0]!;
    });
    const others = names.filter((name) => name !== goesOn.name);
    assert.deepEqual(goesOn.lines.filter((line) => line !== 'first').toSorted(), others);
    goesOn.process.kill('SIGKILL');
    await once(goesOn.process, 'exit');
  }
});

function start(name: string) {
  const process = spawn(globalThis.process.execPath, [program, folder, name], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const lines: string[] = [];
  process.stdout.setEncoding('utf8').on('data', (text: string) => {
    lines.push(...text.trim().split('\n'));
  });
  return { name, process, lines };
}
