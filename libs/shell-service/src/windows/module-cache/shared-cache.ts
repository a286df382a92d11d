/*
 * Wraps a shell provider so that its launches share one module cache, which is built in the
 * background between them. The first launch finds the executable and opens a schedule, and later
 * ones reuse it. Each launch then claims the schedule, runs with the cache if there is one, and
 * gives the claim back when its process ends. Where no schedule can be opened, launches go
 * straight to the wrapped provider.
 */
import { join } from 'node:path';
import type { ShellLaunch, ShellLaunchOutcome, ShellProvider } from '../../contract.ts';
import { resolveWindows } from '../../grant/executables.ts';
import {
  buildPowerShellModuleCache,
  moduleCacheVariable,
  type ModuleCacheBuildOptions,
} from './build.ts';
import {
  builtPowerShellModuleCache,
  powerShellModuleCacheLocation,
  powerShellModuleCacheStore,
  type PowerShellModuleCache,
} from './location.ts';
import { createPowerShellModuleCacheSchedule, type ModuleCacheSchedule } from './schedule.ts';

type Schedule = ModuleCacheSchedule<PowerShellModuleCache>;

/** Gives all launches one cache of what modules export, and builds it once the sandbox has proven to work. */
export function withPowerShellModuleCache(
  provider: ShellProvider,
  options: Omit<ModuleCacheBuildOptions, 'provider' | 'executable'>,
): ShellProvider {
  let opening: Promise<Schedule | undefined> | undefined;
  const open = async (): Promise<Schedule | undefined> => {
    const executable = await resolveWindows(options.environment);
    if (executable.status === 'missing') return undefined;
    const store = join(options.sessionBase, powerShellModuleCacheStore);
    const cache = powerShellModuleCacheLocation(store, executable);
    return createPowerShellModuleCacheSchedule({
      initial: (await builtPowerShellModuleCache(cache)) ? cache : undefined,
      build: (signal) => buildPowerShellModuleCache({ ...options, provider, executable }, signal),
    });
  };
  return {
    ...provider,
    async launch(launch) {
      // The promise is kept, not its result, so launches that come at the same time share one
      // schedule. A failure is kept as undefined too and is not tried again.
      opening ??= open().catch(() => undefined);
      const schedule = await opening;
      return schedule ? launchHeld(provider, schedule, launch) : provider.launch(launch);
    },
    async close() {
      // The claim stops a running build, waits for its end and is never released, so no build can
      // begin while the provider closes or afterwards.
      await (await opening)?.claim(); // for ever
      await provider.close?.();
    },
  };
}

/** Has no build run beside a launch, from before its start to its end. */
export async function launchHeld(
  provider: Pick<ShellProvider, 'launch'>,
  schedule: Schedule,
  launch: ShellLaunch,
): Promise<ShellLaunchOutcome> {
  const release = await schedule.claim();
  try {
    // The cache is read after the claim, since a build that was just ending may still have
    // delivered one.
    const outcome = await provider.launch(withCache(launch, schedule.current()));
    if (outcome.status === 'started') {
      // This launch still holds its claim, so nothing is built yet; the release below sets off the
      // idle delay.
      schedule.start();
      // A rejected exit has to release as well, or the count of active launches would never get
      // back to zero.
      outcome.process.exited.then(release, release);
    } else release();
    return outcome;
  } catch (error) {
    release();
    throw error;
  }
}

function withCache(launch: ShellLaunch, cache: PowerShellModuleCache | undefined): ShellLaunch {
  if (!cache) return launch;
  const { filesystem, environment } = launch;
  return {
    ...launch,
    filesystem: {
      ...filesystem,
      readable: [...filesystem.readable, cache.directory],
      readOnly: [...filesystem.readOnly, cache.directory],
    },
    environment: { ...environment, [moduleCacheVariable]: cache.file },
  };
}
