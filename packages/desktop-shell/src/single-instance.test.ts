/*
 * Starts real processes of a fixture on one shared folder and judges them by the lines they print.
 * `start` gathers the output in an array that goes on growing, and `told` polls that array until a
 * line turns up. Processes that still run are killed when their test finishes, and the parent
 * folder is removed after all tests.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { eventually } from '@zorlen/core/testing';
import { afterAll, onTestFinished, test } from 'vitest';

const program = fileURLToPath(new URL('fixtures/instance.ts', import.meta.url));
const parent = mkdtempSync(join(tmpdir(), 'qiv-test-'));
/**
 * 120 letters are more than the 90 bytes that `listenForOthers` accepts, so the socket gets a
 * folder made by `makeSocketFolder` instead.
 */
const folder = join(parent, 'long'.repeat(30)); // no socket can have such a path
afterAll(() => rmSync(parent, { recursive: true }));

test('of simultaneous starts one goes on and gets the arguments of the others, also after a crash', async () => {
  for (const round of ['clean', 'crashed']) {
    const names = Array.from({ length: 6 }, (_, index) => `${round}-${index}`);
    const starts = names.map(start);
    const goesOn = await eventually(() => {
      const first = starts.filter(({ lines }) => lines.includes('first'));
      assert.equal(first.length, 1);
      const greeted = starts.filter(({ name, lines }) => lines.includes(`hello ${name}`));
      assert.equal(greeted.length, 5);
      // The line 'first' and the arguments of the five others make six.
      assert.equal(first[0]!.lines.length, 6);
      return first[0]!;
    });
    const others = names.filter((name) => name !== goesOn.name);
    // `others` is sorted already, as the names end in 0 to 5, while the arguments arrive in any
    // order.
    assert.deepEqual(goesOn.lines.filter((line) => line !== 'first').toSorted(), others);
    // The socket of the one before, which was killed, is gone.
    await eventually(() => assert.equal(readdirSync(parent).length, 2));
    // The mask leaves only the rights, without the bits for the kind of file.
    if (process.platform !== 'win32') assert.equal(statSync(folder).mode & 0o777, 0o700);
    // SIGKILL gives it no chance to tidy up, so the next round finds the address of a dead
    // process. The exit is awaited because the lock is held until then.
    goesOn.process.kill('SIGKILL');
    await once(goesOn.process, 'exit');
  }
});

test('whoever starts it while it ends gets in then, or hands over the arguments if it stays', async () => {
  const first = start('early');
  await told(first, 'first');
  // The order matters: 'ends' kills the first process, which 'stays' still needs.
  for (const name of ['stays', 'ends']) {
    first.process.kill('SIGUSR2');
    await told(first, 'ending');
    // Emptied in place, since `start` pushes to this same array. Otherwise a 'refused' from the
    // round before would pass for a new one.
    first.lines.length = 0;
    const late = start(name);
    await told(late, 'Qiv is just ending. It opens again after that.');
    await told(first, 'refused');
    if (name === 'stays') {
      first.process.kill('SIGUSR2');
      await told(first, 'stays');
      await told(late, 'hello stays');
    } else {
      first.process.kill('SIGKILL');
      await told(late, 'first');
    }
  }
});

function told({ lines }: ReturnType<typeof start>, line: string): Promise<void> {
  return eventually(() => assert.ok(lines.includes(line), lines.join()));
}

function start(name: string) {
  const process = spawn(globalThis.process.execPath, [program, folder, name], {
    env: { ...globalThis.process.env, TMPDIR: parent },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Belongs to the test that is running, so `start` can't be called outside one.
  onTestFinished(() => void process.kill('SIGKILL'));
  const lines: string[] = [];
  process.stdout.setEncoding('utf8').on('data', (text: string) => {
    lines.push(...text.trim().split('\n'));
  });
  return { name, process, lines };
}
