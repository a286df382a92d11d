import { join } from 'node:path';
import { finishExecution } from '../../agent/recovery.ts';
import type { PipedProcess, ShellProvider } from '../../contract.ts';
import type { ResolvedShell, WindowsEnvironment } from '../../grant/executables.ts';
import { prepareExecution, type SessionRoots } from '../../session-roots.ts';
import { powerShellEnvironment } from '../environment.ts';
import { powerShellArguments } from '../power-shell.ts';
import {
  adoptPowerShellModuleCache,
  builtPowerShellModuleCache,
  powerShellModuleCacheFile,
  powerShellModuleCacheLocation,
  powerShellModuleCacheStore,
  type PowerShellModuleCache,
} from './location.ts';

export interface ModuleCacheBuildOptions {
  readonly provider: ShellProvider;
  readonly executable: ResolvedShell;
  readonly platform: NodeJS.Platform;
  /** Where the private folders of executions are made, and the store beside them. */
  readonly sessionBase: string;
  /** Where the application keeps its own records. */
  readonly appDataRoots: readonly string[];
  /** The environment of the host. */
  readonly environment: WindowsEnvironment;
}

export const moduleCacheVariable = 'PSModuleAnalysisCachePath';

const moduleCacheMilliseconds = 5 * 60_000;

/**
 * Looking for a command that no module has makes PowerShell analyse them all. It writes the cache some ten seconds later,
 * and not when it ends, so the command waits until the file has stopped growing.
 */
const powerShellModuleCacheCommand = [
  "$ErrorActionPreference = 'Ignore'",
  'Get-Command -Name Find-NoSuchCommand | Out-Null',
  '$size = -1',
  'for ($i = 0; $i -lt 120; $i++) {',
  '  Start-Sleep -Seconds 1',
  `  $file = Get-Item -LiteralPath $env:${moduleCacheVariable}`,
  '  if ($file -and $file.Length -gt 0 -and $file.Length -eq $size) { exit 0 }',
  '  if ($file) { $size = $file.Length }',
  '}',
  'exit 1',
].join('\n');

/** Has a contained PowerShell analyse its modules. Nothing when there is no cache afterwards. */
export async function buildPowerShellModuleCache(
  options: ModuleCacheBuildOptions,
  signal: AbortSignal,
  milliseconds = moduleCacheMilliseconds,
): Promise<PowerShellModuleCache | undefined> {
  const { provider, executable, platform, sessionBase } = options;
  const store = join(sessionBase, powerShellModuleCacheStore);
  const cache = powerShellModuleCacheLocation(store, executable);
  if (await builtPowerShellModuleCache(cache)) return cache;
  if (signal.aborted) return undefined;
  const prepared = await prepareExecution(provider, sessionBase, { platform }).catch(
    () => undefined,
  );
  if (!prepared) return undefined;
  const { roots, executionId } = prepared;
  try {
    const written = join(roots.temporary, powerShellModuleCacheFile);
    const limit = AbortSignal.any([signal, AbortSignal.timeout(milliseconds)]);
    const shell = await launchBuild(options, { executionId, roots, written, signal: limit });
    if (!shell) return undefined;
    const [{ exitCode }] = await Promise.all([
      shell.exited,
      discard(shell.stdout),
      discard(shell.stderr),
    ]);
    const isBuilt = exitCode === 0 && (await adoptPowerShellModuleCache(written, cache));
    return isBuilt ? cache : undefined;
  } catch {
    return undefined; // the shell works without it
  } finally {
    await finishExecution(provider, { executionId, sessionBase, privateRoot: roots.root });
  }
}

interface BuildLaunch {
  readonly executionId: string;
  readonly roots: SessionRoots;
  /** The file that PowerShell is to write. */
  readonly written: string;
  readonly signal: AbortSignal;
}

async function launchBuild(
  { provider, executable, appDataRoots, environment }: ModuleCacheBuildOptions,
  { executionId, roots, written, signal }: BuildLaunch,
): Promise<PipedProcess | undefined> {
  const { home, temporary } = roots;
  const outcome = await provider.launch({
    executionId,
    executablePath: executable.path,
    arguments: powerShellArguments(powerShellModuleCacheCommand),
    workingDirectory: home,
    commandId: 'shell:module-cache',
    filesystem: {
      readable: [],
      writable: [home, temporary],
      readOnly: [],
      denied: appDataRoots,
      directories: [],
    },
    network: { domains: [] },
    environment: {
      ...powerShellEnvironment(roots, environment),
      [moduleCacheVariable]: written,
    },
    stdio: { kind: 'pipes' },
    signal,
  });
  if (outcome.status !== 'started') return undefined;
  const { process: shell } = outcome;
  if (shell.kind === 'pipes') return shell;
  await shell.terminate().catch(() => undefined);
  return undefined;
}

async function discard(output: AsyncIterable<Uint8Array>): Promise<void> {
  for await (const _ of output);
}
