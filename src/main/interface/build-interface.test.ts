/*
 * Checks that a build of the interface rejects with the code ENOSPC when one of its outputs can't
 * be written, on systems that have a device that is always full.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import { buildInterface } from './build-interface.ts';

const fullDisk = '/dev/full';

test.runIf(existsSync(fullDisk))('a build for which the disk has no room says so', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-interface-'));
  // The bundler may still write other files when the build has failed.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  // The page's preload bundle goes to this path, so its write ends in the full device.
  symlinkSync(fullDisk, join(folder, 'preload.js'));
  await assert.rejects(buildInterface(folder), { code: 'ENOSPC' });
});
