/*
 * Checks that making a folder sweeps away what an ended process left, and nothing else. The sweep
 * runs once per process, so every folder must be there before the only call of `ownFolder`.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ownFolder } from './own-folder.ts';

test.runIf(process.platform !== 'win32')('folders go with the process that made them', () => {
  const temporary = mkdtempSync(join(tmpdir(), 'qiv-own-'));
  // `tmpdir()` reads this variable, which keeps the sweep inside the test's own folder.
  vi.stubEnv('TMPDIR', temporary);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(temporary, { recursive: true });
  });
  // `spawnSync` returns after the program has ended, so its id belongs to no running process.
  const { pid: ended } = spawnSync('true');
  const make = (name: string, mode: number) => {
    const folder = join(temporary, name);
    mkdirSync(join(folder, 'socket'), { recursive: true });
    chmodSync(folder, mode);
    return folder;
  };
  const left = make(`qiv-shell-own-${ended}-a`, 0o700);
  const kept = [
    make(`qiv-shell-own-${ended}-b`, 0o777), // others could change it while it is removed
    make(`qiv-shell-own-${process.ppid}-c`, 0o700),
    make(`qiv-shell-${ended}`, 0o700),
  ];
  const folder = ownFolder();
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  expect(existsSync(left)).toBe(false);
  expect(kept.filter((path) => !existsSync(path))).toEqual([]);
});
