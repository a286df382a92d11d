/*
 * Runs a fixture program in a Node process of its own for each seed, and passes when it exits with
 * code 0 and has printed nothing.
 */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';

const program = join(import.meta.dirname, '../fixtures/several-hands.ts');

test.concurrent.each(trialSeeds(1, 2, 3))(
  'whoever writes while others save, switch, return and merge loses nothing (%i)',
  async (seed) => {
    const { stdout } = await promisify(execFile)(process.execPath, [program, `${seed}`]);
    expect(stdout).toBe('');
  },
);
