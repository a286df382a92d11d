import { execFileSync } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Confinement } from '@zorlen/desktop-shell';
import { expect, onTestFinished, test } from 'vitest';

test('a kernel host reads the program also where its folder was typed in other letters', () => {
  const root = realpathSync(fileURLToPath(new URL('../../..', import.meta.url)));
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-typed-')));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // A link that Node.js leaves alone is to Linux what other letters are to Windows.
  const typed = join(folder, 'Program');
  symlinkSync(root, typed);
  const run = (args: readonly string[]) =>
    execFileSync(process.execPath, ['--preserve-symlinks', '--preserve-symlinks-main', ...args], {
      encoding: 'utf8',
      stdio: 'pipe',
    });
  const cache = JSON.stringify(join(folder, 'cache'));
  const { read }: Confinement = JSON.parse(
    run([
      '--input-type=module',
      `--eval=import { kernelHostConfinement } from '${typed}/src/main/brokers/kernel-host-confinement.ts';
        console.log(JSON.stringify(kernelHostConfinement({ compileCache: ${cache} })));`,
    ]),
  );
  expect(read).toEqual(expect.arrayContaining([typed, root]));
  const allowed = read.map((path) => `--allow-fs-read=${path}`);
  run(['--permission', ...allowed, `${typed}/libs/core/src/errors.ts`]);
  expect(() => run(['--permission', ...allowed, '--eval=fs.readdirSync("/")'])).toThrow(
    'ERR_ACCESS_DENIED',
  );
});
