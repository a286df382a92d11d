// Drives the library that starts bubblewrap or sandbox-exec. A process has one of it, with one policy at a time.

import { existsSync, readdirSync } from 'node:fs';
import { access, constants } from 'node:fs/promises';
import type { SandboxManager, SandboxRuntimeConfig } from '@anthropic-ai/sandbox-runtime';

export type SandboxRuntime = typeof SandboxManager;
export type { SandboxRuntimeConfig };

export const defaultBwrapPath = '/usr/bin/bwrap';

const startAttempts = 20; // each waits for a second

/** Returns why the sandbox can't be used on this computer, where that can be told. */
export async function startSandboxRuntime(
  config: SandboxRuntimeConfig,
): Promise<{ readonly runtime: SandboxRuntime } | { readonly message: string }> {
  const { platform } = process;
  const { SandboxManager: runtime } = await import('@anthropic-ai/sandbox-runtime');
  if ((platform !== 'linux' && platform !== 'darwin') || !runtime.isSupportedPlatform()) {
    return { message: `${platform} has no supported sandbox backend.` };
  }
  const { applyPath } = config.seccomp ?? {};
  if (applyPath !== undefined) await access(applyPath, constants.X_OK);
  const start = () => runtime.initialize(config);
  let failure = await start().then(() => undefined, asError);
  // Only now does the check know the paths of the configuration.
  const check = () =>
    missingDependencies(runtime.checkDependencies({ command: config.ripgrep?.command ?? 'rg' }));
  // It looks for each program for a second at most, which a busy computer can take.
  const message = check() && check() && check();
  if (message !== undefined) return { message };
  // On a busy computer, its bridge to the network takes longer than it waits.
  for (let attempt = 1; failure && attempt < startAttempts; attempt += 1) {
    await runtime.reset();
    failure = await start().then(() => undefined, asError);
  }
  if (failure) throw failure;
  return { runtime };
}

export function missingDependencies(found: {
  readonly errors: readonly string[];
  readonly warnings: readonly string[];
}): string | undefined {
  const fatal = [...found.errors, ...found.warnings.filter((warning) => /seccomp/i.test(warning))];
  return fatal.length > 0 ? fatal.join('; ') : undefined;
}

/** The folders of a computer that programs don't need to run at all. People keep their data in any of them. */
export function foldersOfNoProgram(platform: NodeJS.Platform = process.platform): string[] {
  if (platform !== 'linux') return ['/Users', '/Volumes', '/private/tmp', '/private/var/folders'];
  const needed = /^(?:bin|sbin|usr|etc|lib.*|opt|dev|proc|sys|var|nix|gnu|boot)$/;
  const others = readdirSync('/').filter((name) => !needed.test(name));
  const within = ['/var/tmp', '/var/mail', '/var/spool', '/var/backups'].filter(existsSync);
  return [...others.map((name) => `/${name}`), ...within];
}

/**
 * Folders that the library lets every program write, though anybody may have made them: by them, a program could hand on
 * what it reads. Those around a folder that is to be written are left out.
 */
export function foldersOfStrangers(writable: readonly string[]): string[] {
  return ['/tmp/claude', '/private/tmp/claude'].filter(
    (folder) => !writable.some((path) => path.startsWith(`${folder}/`)),
  );
}

function asError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}
