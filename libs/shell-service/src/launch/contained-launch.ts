/*
 * Writes the Zsh wrappers into a temporary folder of their own and points the launch at it; other
 * launches pass unchanged. The original launch isn't altered, and the caller has to call `remove`
 * once the shell no longer needs the folder.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ShellLaunch } from '../contract.ts';
import { zshStartupWrappers } from './zsh-wrappers.ts';

export interface ContainedLaunch {
  readonly launch: ShellLaunch;
  /** Removes what was written for the launch. */
  remove(): Promise<void>;
}

/** Gives a launch that reads the person's start-up files of Zsh a folder with wrappers around them. */
export async function containedLaunch(launch: ShellLaunch, home: string): Promise<ContainedLaunch> {
  if (launch.startupFiles !== 'zsh') return { launch, remove: async () => undefined };
  const folder = await mkdtemp(join(tmpdir(), 'qiv-shell-zsh-'));
  const remove = () => rm(folder, { recursive: true, force: true });
  const { filesystem, environment, toolchainBins = [] } = launch;
  try {
    const wrappers = zshStartupWrappers({ folder, home, toolchainBins });
    for (const [name, text] of Object.entries(wrappers)) {
      // With "wx" an existing file makes the write fail instead of being replaced.
      await writeFile(join(folder, name), text, { mode: 0o600, flag: 'wx' });
    }
  } catch (error) {
    // The caller gets no `remove` when this throws, so the folder has to go here.
    await remove();
    throw error;
  }
  // The shell may read its wrappers but not rewrite them. Zsh looks for its start-up files in
  // `ZDOTDIR`.
  const readOnly = [...filesystem.readOnly, folder];
  return {
    launch: {
      ...launch,
      filesystem: { ...filesystem, readOnly },
      environment: { ...environment, ZDOTDIR: folder },
    },
    remove,
  };
}
