/*
 * Checks which Python is chosen and what a refusal says, without depending on what this computer
 * has installed. Shell scripts in a temporary folder play the Pythons and the system programs, and
 * PATH is cut down to that folder, so a program that a case doesn't list is missing.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findPython } from './find-python.ts';

/**
 * Python 3.11 to 3.14 are in range, so the cases use 10 and 15 as the versions just outside.
 */
const needs = {
  models: 'Models in Python',
  oldest: 11,
  newest: 14,
  libraries: { 'libGL.so.1': 'libgl1' },
};
const all = ['bwrap', 'socat', 'rg', 'apt-get'];
const pip = 'Python 3.11 to 3.14 with pip';

/** A computer with these Pythons, by their names, and these programs. */
function computerWith(pythons: Readonly<Record<string, object>>, programs: readonly string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-needs-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const write = (name: string, text: string) => {
    // The script ignores its arguments and prints a fixed answer, so the question that findPython
    // passes is never run here.
    writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`);
    chmodSync(join(folder, name), 0o755);
  };
  for (const [name, answer] of Object.entries(pythons)) {
    // The answer is spread last, so a case names only what differs from a Python with pip and all
    // libraries.
    write(name, `echo '${JSON.stringify({ hasPip: true, lacking: [], ...answer })}'`);
  }
  for (const name of programs) write(name, '');
  mkdirSync(join(folder, 'empty'));
  vi.stubEnv('PATH', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  return folder;
}

test.each([
  [{ python3: { minor: 13 } }, 'python3'],
  [
    { python3: { minor: 15 }, 'python3.14': { minor: 14 }, 'python3.12': { minor: 12 } },
    'python3.14',
  ],
  [{ python3: { minor: 11, hasPip: false }, 'python3.12': { minor: 12 } }, 'python3.12'],
])('the Python %j is taken that can do it', async (pythons, name) => {
  const folder = computerWith(pythons, all);
  expect(await findPython(needs, [folder])).toEqual({ python: join(folder, name) });
});

// A Python in range that lacks pip needs only the pip package, while one that is too old also
// needs python3.11. Without apt-get the advice names no command.
test.each([
  [{}, all, `${pip}. Install it: sudo apt install python3-pip`],
  [
    { python3: { minor: 11, hasPip: false } },
    all,
    `${pip}. Install it: sudo apt install python3-pip`,
  ],
  [
    { python3: { minor: 10 } },
    all,
    `${pip}. Install them: sudo apt install python3.11 python3-pip`,
  ],
  [
    { python3: { minor: 11, lacking: ['libGL.so.1'] } },
    ['socat', 'apt-get'],
    'libGL.so.1, bubblewrap, and ripgrep. Install them: sudo apt install libgl1 bubblewrap ripgrep',
  ],
  [
    { python3: { minor: 12 } },
    ['bwrap', 'rg'],
    'socat. Install it with the package manager of your system.',
  ],
])('what %j lacks with %j is told at once', async (pythons, programs, told) => {
  const folder = computerWith(pythons, programs);
  expect(await findPython(needs, [folder])).toMatchObject({
    refusal: { message: `Models in Python need ${told}` },
  });
});
