/*
 * Checks that the index lock can be taken over from an ended process, is refused to a second taker
 * and goes on release, all while playScanner runs.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { playScanner } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { takeIndexLock } from './index-lock.ts';

test('locks come and go also while a virus scanner has them open', async () => {
  const index = join(temporaryFolder(), 'index');
  const { pid } = spawnSync(process.execPath, ['--version']); // it has ended
  // A fresh lock in our own form gives way at once only because its process has ended on this
  // computer.
  writeFileSync(`${index}.lock`, `qiv ${pid} ${hostname()}\n`);
  onTestFinished(playScanner());
  const release = await takeIndexLock(index);
  expect(await takeIndexLock(index)).toBeUndefined();
  await release!();
  expect(existsSync(`${index}.lock`)).toBe(false);
});
