// Packages of the system that people have to install themselves.

import { access } from 'node:fs/promises';
import { delimiter, join } from 'node:path';

/** What the sandbox runs on Linux, with the packages that have it. */
const sandboxPrograms = { bwrap: 'bubblewrap', socat: 'socat', rg: 'ripgrep' };

/** The packages without which this computer has no sandbox. */
export async function missingSandboxPackages(): Promise<string[]> {
  const missing: string[] = [];
  for (const [program, name] of Object.entries(sandboxPrograms)) {
    if (!(await isOnPath(program))) missing.push(name);
  }
  return missing;
}

/** Tells a person how to install packages, with the command where it is known. */
export async function wayToInstall(packages: readonly string[]): Promise<string> {
  const install = `Install ${packages.length > 1 ? 'them' : 'it'}`;
  return (await isOnPath('apt-get'))
    ? `${install}: sudo apt install ${packages.join(' ')}`
    : `${install} with the package manager of your system.`;
}

async function isOnPath(program: string): Promise<boolean> {
  const tried = (process.env['PATH'] ?? '').split(delimiter).map((path) =>
    access(join(path, program)).then(
      () => true,
      () => false,
    ),
  );
  return (await Promise.all(tried)).includes(true);
}
