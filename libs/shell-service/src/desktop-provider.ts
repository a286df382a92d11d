import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ShellProvider } from './contract.ts';
import { createShellCustody } from './custody/custody.ts';
import { createSandboxShellProvider } from './provider.ts';

export interface DesktopShellProviderOptions {
  readonly platform?: NodeJS.Platform;
  /** Where the application keeps its own records. */
  readonly dataFolder: string;
  readonly supervisor: string;
  readonly home?: string;
  readonly bwrapPath?: string;
}

/** What contains programs on this computer. Nothing where nothing can. */
export function desktopShellProvider(
  options: DesktopShellProviderOptions,
): ShellProvider | undefined {
  const { platform = process.platform, dataFolder, ...rest } = options;
  if (platform !== 'linux' && platform !== 'darwin') return undefined;
  const folder = join(dataFolder, 'shell');
  const custody = createShellCustody({
    directory: join(folder, 'executions'),
    sessionDirectory: tmpdir(),
  });
  return createSandboxShellProvider({
    ...rest,
    custody,
    ...(platform === 'linux' && { standInJournal: join(folder, 'stand-ins.json') }),
  });
}
