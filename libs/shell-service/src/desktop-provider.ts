/*
 * Chooses by platform what contains shell commands and how a terminal's shell is made ready. Linux
 * and macOS get the sandbox provider with custody over its processes; Windows gets its own
 * provider, wrapped with a PowerShell module cache, if the helper exists. On other platforms, or
 * on Windows without the helper, there is no provider, and the caller must be ready for undefined.
 */
import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ShellProvider } from './contract.ts';
import { createShellCustody } from './custody/custody.ts';
import { createSandboxShellProvider } from './provider.ts';
import type { PreparedShell, TerminalShell } from './terminal/concern.ts';
import { withPowerShellModuleCache } from './windows/module-cache/shared-cache.ts';
import { prepareWindowsShell } from './windows/prepared-shell.ts';
import { createWindowsShellProvider } from './windows/provider.ts';

export interface DesktopShellProviderOptions {
  readonly platform?: NodeJS.Platform;
  /** Where the application keeps its own records. */
  readonly dataFolder: string;
  /** Folders of the application that no command may see. */
  readonly appDataRoots: readonly string[];
  /**
   * Used on Linux and macOS only; the Windows branch doesn't pass it on.
   */
  readonly supervisor: string;
  /** The program that contains commands on Windows, if it was installed. */
  readonly windowsHelper?: string | undefined;
  readonly home?: string;
  readonly bwrapPath?: string;
}

/** What contains programs on this computer. Nothing where nothing can. */
export function desktopShellProvider(
  options: DesktopShellProviderOptions,
): ShellProvider | undefined {
  const { platform = process.platform, dataFolder, appDataRoots, windowsHelper, ...rest } = options;
  const folder = join(dataFolder, 'shell');
  // Custody accepts only private folders that lie directly in sessionDirectory, so whatever makes
  // them must use the same tmpdir().
  const places = { directory: join(folder, 'executions'), sessionDirectory: tmpdir() };
  switch (platform) {
    case 'linux':
    case 'darwin':
      return createSandboxShellProvider({
        ...rest,
        custody: createShellCustody(places),
        ...(platform === 'linux' && { standInJournal: join(folder, 'stand-ins.json') }),
      });
    case 'win32': {
      if (windowsHelper === undefined || !existsSync(windowsHelper)) return undefined;
      const provider = createWindowsShellProvider({
        helperPath: windowsHelper,
        custody: places,
        ...(rest.home !== undefined && { home: rest.home }),
      });
      const { sessionDirectory: sessionBase } = places;
      const { env: environment } = process;
      return withPowerShellModuleCache(provider, {
        platform,
        sessionBase,
        appDataRoots,
        environment,
      });
    }
    default:
      return undefined;
  }
}

export function prepareDesktopShell(
  shell: TerminalShell,
  {
    platform = process.platform,
    windowsHelper,
  }: Pick<DesktopShellProviderOptions, 'platform' | 'windowsHelper'>,
): PreparedShell {
  if (platform === 'win32' && windowsHelper !== undefined) {
    return prepareWindowsShell(windowsHelper, shell);
  }
  // Without a Windows helper there is nothing to install, so asking and providing are the same
  // function, and both answer ready with the shell as given.
  const probe = async () => ({ status: 'ready', shell }) as const;
  return { probe, provision: probe };
}
