/*
 * Runs the fixture program in a process of its own for each seed. Anything it prints fails the
 * test, and so does a failing exit, which rejects the promise.
 */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';

const program = join(import.meta.dirname, '../fixtures/branch-hands.ts');

test.concurrent.each(trialSeeds(7, 9, 12))(
  'each change stays on the branch that it was made for, however many change the branches (%i)',
  async (seed) => {
    const { stdout } = await promisify(execFile)(process.execPath, [program, `${seed}`]);
    expect(stdout).toBe('');
  },
);
