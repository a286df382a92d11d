/*
 * Tries the system's functions on real processes: a fixture that relaunches itself, the test's own
 * process, and small shell scripts in place of installed programs. The help of the pages is
 * stubbed, as nothing here copies text or asks for work areas. Tests that need such scripts or
 * file modes don't run on Windows.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { onTestFinished, test, vi } from 'vitest';
import { outputOf } from './commands.ts';
import { createSystem } from './system.ts';

const system = createSystem({
  copyText: async () => {},
  workAreas: async () => [],
  warn: () => {},
});

test('a relaunched program starts with its arguments and variables after the old one has ended', async () => {
  const program = fileURLToPath(new URL('../fixtures/relaunching.ts', import.meta.url));
  const child = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'inherit'] });
  // The relaunched process inherits this output, so the text is complete only when both have
  // ended.
  const lines = (await text(child.stdout)).trim().split('\n');
  assert.deepEqual(lines, [
    'first undefined',
    'first ends',
    '--second for the second',
    '--second ends',
  ]);
});

test('resident memory is told of living processes only', async () => {
  // 2 ** 30 is an id that no process should have; on Linux they stay below 4,194,305.
  const sizes = await system.residentBytes([process.pid, 2 ** 30]);
  assert.deepEqual([...sizes.keys()], [process.pid]);
  // Also notices a wrong unit: in kilobytes, this would take some 10 GB.
  assert.ok(sizes.get(process.pid)! > 10_000_000);
});

test.runIf(process.platform !== 'win32')(
  'a document reaches the printer that was chosen, as it is',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'qiv-printing-'));
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    });
    // The folder is still empty, so `lpstat` can't be started, which has to give an empty list and
    // no error.
    vi.stubEnv('PATH', folder); // so that no real printer is found
    assert.deepEqual(await system.printers(), []);

    // The script inherits the stubbed `PATH`, so it sets its own to find `cat`.
    const play = (name: string, script: string) =>
      writeFileSync(join(folder, name), `#!/bin/sh\nPATH=/usr/bin:/bin\n${script}`, {
        mode: 0o700,
      });
    play('lpstat', 'echo Office; echo Big_Laser');
    // Other arguments fail the comparison and with it the script, which is how 'Broken' gets
    // rejected below.
    play('lp', `[ "$*" = "-d Big_Laser" ] && cat > '${folder}/printed'`);
    assert.deepEqual(await system.printers(), ['Office', 'Big_Laser']);
    // Values wrap at 256, so every byte occurs and decoding as text would spoil them. The length
    // exceeds the usual 64 KiB of a pipe.
    const pdf = Uint8Array.from({ length: 300_000 }, (_, index) => index);
    await system.print(pdf, 'Big_Laser');
    assert.ok(readFileSync(join(folder, 'printed')).equals(pdf));
    await assert.rejects(system.print(pdf, 'Broken'), /lp/);
  },
);

test.runIf(process.platform !== 'win32')(
  'a program that may not be run counts as none',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'qiv-programs-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const program = join(folder, 'zenity');
    // Without the right to execute, the start itself fails. With it, the script runs and fails,
    // and its output is kept.
    writeFileSync(program, '#!/bin/sh\necho chosen; exit 1', { mode: 0o600 });
    assert.equal(await outputOf([program]), undefined);
    chmodSync(program, 0o700);
    assert.deepEqual(await outputOf([program]), { text: 'chosen\n', succeeded: false });
  },
);

test('only web and mail addresses are opened outside', async () => {
  // The last one is no URL, so parsing it throws; the others parse and are refused for their
  // protocol.
  for (const url of ['file:///etc/passwd', 'javascript:alert(1)', 'vscode://x', '/bin/sh']) {
    await assert.rejects(system.openExternal(url));
  }
});
