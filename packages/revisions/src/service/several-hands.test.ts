import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

/** More of them are tried by hand, with "HANDS=300". */
const trials = Number(process.env['HANDS'] ?? 3);

const program = join(import.meta.dirname, '../fixtures/several-hands.ts');

test.concurrent.each(Array.from({ length: trials }, (_, index) => index + 1))(
  'whoever writes while others save, switch, return and merge loses nothing (%i)',
  async (seed) => {
    const trial = promisify(execFile)(process.execPath, [program, `${seed}`]);
    const { stdout } = await trial.catch((error: { readonly stdout: string }) => error);
    expect(stdout).toBe('');
  },
);
