/*
 * Builds module caches in temporary folders with a provider that runs a Bash script where
 * PowerShell would run. The script stands for what the shell leaves behind, and the tests look at
 * the returned cache, the provider calls in their order and the files that remain. They also cover
 * handing a cache to a later launch and adopting a written file over an existing one. Bash and
 * symbolic links are needed, although the options name win32.
 */
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ShellLaunch, ShellProvider } from '../../contract.ts';
import { buildPowerShellModuleCache, moduleCacheVariable } from './build.ts';
import { adoptPowerShellModuleCache, powerShellModuleCacheLocation } from './location.ts';
import { launchHeld } from './shared-cache.ts';
import { createPowerShellModuleCacheSchedule } from './schedule.ts';

/**
 * Registers its own cleanup, so it has to be called from within a running test. The folder goes
 * even when the test fails.
 */
async function createBase() {
  const sessionBase = await mkdtemp(join(tmpdir(), 'qiv-module-cache-'));
  onTestFinished(() => rm(sessionBase, { recursive: true, force: true }));
  return sessionBase;
}

/** Runs these words of Bash in place of every launch, uncontained. */
function plainProvider(command: string, changes: Partial<ShellProvider> = {}) {
  // Filled by the default methods below. A method given in changes replaces its default and
  // records nothing, which is why a failing prepare leaves calls empty.
  const calls: string[] = [];
  const launches: ShellLaunch[] = [];
  const provider: ShellProvider = {
    name: 'plain',
    async prepare() {
      calls.push('prepare');
      return { executionId: 'one' };
    },
    inventory: async () => [],
    async recover([executionId = '']) {
      calls.push('recover');
      return [{ executionId, status: 'stopped' }];
    },
    release: async () => void calls.push('release'),
    async launch(launch) {
      launches.push(launch);
      const { promise, resolve } = Promise.withResolvers<{ exitCode: number }>();
      // The launch environment is the whole environment of the script, which finds the file to
      // write through it. It has no PATH here, since the host environment is empty, so Bash is
      // named by its full path.
      const { environment: env, signal } = launch;
      // Any error, an abort included, counts as exit code 1, so exited resolves and doesn't
      // reject.
      execFile('/bin/bash', ['-c', command], { env, signal }, (error) =>
        resolve({ exitCode: error ? 1 : 0 }),
      );
      // The build reads both outputs to their end before it goes on, so these end at once.
      const nothing = async function* () {};
      return {
        status: 'started',
        process: {
          kind: 'pipes',
          stdout: nothing(),
          stderr: nothing(),
          exited: promise,
          // Ends nothing; it merely waits for the script.
          terminate: () => promise,
          [Symbol.asyncDispose]: async () => undefined,
        },
      };
    },
    ...changes,
  };
  return { provider, calls, launches };
}

/**
 * The digest names the cache's folder in the store, so builds with the same base share one cache.
 * '/data' is there to be found again among the denied folders.
 */
function build(sessionBase: string, provider: ShellProvider, signal?: AbortSignal) {
  const options = {
    provider,
    executable: { status: 'found', path: 'pwsh.exe', realPath: 'pwsh.exe', digest: 'abc' } as const,
    platform: 'win32' as const,
    sessionBase,
    appDataRoots: ['/data'],
    environment: {},
  };
  return buildPowerShellModuleCache(options, signal ?? new AbortController().signal);
}

test('a cache is written by a contained shell, kept by the host, and given to later launches', async () => {
  const sessionBase = await createBase();
  const { provider, calls, launches } = plainProvider(`printf modules > "$${moduleCacheVariable}"`);
  const cache = await build(sessionBase, provider);
  expect(await readFile(cache!.file, 'utf8')).toBe('modules');
  // Recovery comes before release, and both follow a successful build too.
  expect(calls).toEqual(['prepare', 'recover', 'release']);
  expect(launches).toMatchObject([{ filesystem: { denied: ['/data'] }, network: { domains: [] } }]);
  // The private folder of the execution is gone and the store alone is left.
  expect(await readdir(sessionBase)).toEqual(['qiv-powershell-cache']);
  // The finished cache is found before anything is prepared, so the number of launches stays at
  // one.
  expect(await build(sessionBase, provider)).toEqual(cache);
  expect(launches).toHaveLength(1);

  const schedule = createPowerShellModuleCacheSchedule({
    initial: cache!,
    build: async () => undefined,
  });
  const outcome = await launchHeld(provider, schedule, launches[0]!);
  // The provider runs the same script for this launch, now aimed at the cache file. Without
  // waiting, it could still be writing while the folder is being removed.
  if (outcome.status === 'started') await outcome.process.exited; // it writes there too
  expect(launches[1]).toMatchObject({
    filesystem: { readable: [cache!.directory], readOnly: [cache!.directory] },
    environment: { [moduleCacheVariable]: cache!.file },
  });
});

// Exit code 0 isn't enough: the file must exist, have content and not be a link. In the third case
// the file is fine, but exit code 1 rules it out before adoption is tried.
test.each([
  ['writes nothing', 'true'],
  ['writes an empty file', `: > "$${moduleCacheVariable}"`],
  ['fails', `printf x > "$${moduleCacheVariable}"; exit 1`],
  ['links to another file', `ln -s /etc/passwd "$${moduleCacheVariable}"`],
])('a shell that %s gives no cache, and leaves nothing', async (_, command) => {
  const sessionBase = await createBase();
  const { provider, calls } = plainProvider(command);
  expect(await build(sessionBase, provider)).toBeUndefined();
  expect(calls).toEqual(['prepare', 'recover', 'release']);
  expect(await readdir(sessionBase)).toEqual([]);
});

test('what could not be started leaves nothing', async () => {
  const sessionBase = await createBase();
  const refusing = plainProvider('', {
    launch: async () => ({ status: 'sandbox-unavailable', message: 'no' }),
  });
  // The execution was prepared by then, so it is still recovered and released although no shell
  // ran.
  expect(await build(sessionBase, refusing.provider)).toBeUndefined();
  expect(refusing.calls).toEqual(['prepare', 'recover', 'release']);
  const unprepared = plainProvider('', {
    prepare: async () => {
      throw new Error('no');
    },
  });
  // Nothing was prepared, so there is nothing to finish.
  expect(await build(sessionBase, unprepared.provider)).toBeUndefined();
  expect(unprepared.calls).toEqual([]);
  expect(await readdir(sessionBase)).toEqual([]);
});

test('a cache takes the place of a half one, and never that of another host’s', async () => {
  const base = await createBase();
  const cache = powerShellModuleCacheLocation(join(base, 'store'), { digest: 'abc' });
  const written = join(base, 'written');
  await writeFile(written, 'first');
  await mkdir(cache.directory, { recursive: true });
  // The folder exists but holds a link instead of a cache file, which counts as half a cache and
  // gets replaced.
  await symlink('/etc/passwd', cache.file);
  expect(await adoptPowerShellModuleCache(written, cache)).toBe(true);
  await writeFile(written, 'second');
  // True means that a usable cache is in place, not that this file became it: the content stays
  // 'first'.
  expect(await adoptPowerShellModuleCache(written, cache)).toBe(true);
  expect(await readFile(cache.file, 'utf8')).toBe('first');
  // No intermediate folder is left beside the cache.
  expect(await readdir(join(base, 'store'))).toEqual(['abc']);
});
