/*
 * Checks that bundling copes with the loss of the engine's process, and that it works where no
 * process may be started. Both use the real engine, and each is skipped where the host lacks what
 * it needs.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { projectOf } from '../fixtures/project-of.ts';
import { createBundlerModuleVm } from '../module-vm.ts';

const { signal } = new AbortController();

test.runIf(canRun('ps'))('bundling goes on after the engine was killed', async () => {
  const vm = createBundlerModuleVm({ filesystem: await projectOf({ 'main.js': '' }) });
  const bundle = () => vm.bundle({ entryPath: 'main.js' }, signal);
  await expect(bundle()).resolves.toMatchObject({ success: true });
  // The first bundle has started the engine, which is found as the child of this process that has
  // `--ping` among its arguments.
  const enginePid = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .find(([, parent, ...args]) => Number(parent) === process.pid && args.includes('--ping'))?.[0];
  process.kill(Number(enginePid), 'SIGKILL');
  await expect(bundle()).resolves.toMatchObject({ success: true });
});

const wasmBuild = join(import.meta.dirname, '../../../../node_modules/esbuild-wasm');

test.skipIf(!existsSync(wasmBuild))(
  'a host without child processes bundles in its own thread',
  () => {
    const program = join(import.meta.dirname, '../fixtures/bundle-in-thread.ts');
    // `--permission` without leave for child processes is what makes the engine choose its
    // in-thread build.
    const output = execFileSync(process.execPath, ['--permission', '--allow-fs-read=*', program], {
      encoding: 'utf8',
    });
    expect(JSON.parse(output)).toContain('var main=size=>size;');
  },
);
