/*
 * Decides from the description of a launch whether the sandbox can take it on. The checks run in
 * order and the first objection is the answer; `undefined` means there is none. `launchRefusal`
 * doesn't look at `guardedStores`, which has a check of its own, so a launch with such stores
 * needs both.
 */
import { isAbsolute } from 'node:path';
import { liesWithin } from '@zorlen/filesystem/location';
import type { ShellLaunch, UnsupportedLaunch } from '../contract.ts';

type Requirement = UnsupportedLaunch['requirement'];

/**
 * Paths are compared as exact text, so /usr/local/bin/bash is refused even if it is a link to one
 * of these.
 */
const executables: ReadonlySet<string> = new Set([
  '/bin/bash',
  '/usr/bin/bash',
  '/bin/zsh',
  '/bin/sh',
]);

/** Variables that would have the shells around the sandbox run something. */
const refusedVariables = /^(?:BASH_ENV|ENV|LD_.*|DYLD_.*|BASH_FUNC_.*|SHELLOPTS|PS4)$/;

/** What the sandbox can't contain of a launch. Nothing when it can all of it. */
export function launchRefusal(
  launch: ShellLaunch,
  platform: NodeJS.Platform,
): UnsupportedLaunch | undefined {
  const { executablePath, workingDirectory, environment, filesystem, stdio } = launch;
  const { startupFiles, toolchainBins } = launch;
  if (!executables.has(executablePath)) {
    return refusal('environment', `${executablePath} is not a shell of the system.`);
  }
  for (const [name, value] of Object.entries(environment)) {
    // The name must be a plain identifier, which refuses "1A" and "A-B". Entries of the
    // environment are C strings, so a value can't hold a NUL.
    if (!/^[A-Za-z_]\w*$/.test(name) || refusedVariables.test(name) || value.includes('\0')) {
      return refusal('environment', `the variable ${name} cannot be passed into the sandbox.`);
    }
  }
  const isZshTerminal =
    platform === 'darwin' && stdio.kind === 'terminal' && executablePath === '/bin/zsh';
  // An empty `toolchainBins` array is truthy, so it counts as a request too.
  if ((startupFiles || toolchainBins) && !isZshTerminal) {
    return refusal('environment', 'only a Terminal with Zsh on macOS reads start-up files.');
  }
  const { readable, writable, readOnly, denied } = filesystem;
  const paths = [workingDirectory, ...readable, ...writable, ...readOnly, ...denied];
  if (!paths.every((path) => isAbsolute(path) && !path.includes('\0'))) {
    return refusal('filesystem-mask', 'each path of a launch must be absolute.');
  }
  const closed = [...readOnly, ...denied];
  // Only one direction is refused. A writable /p with a denied /p/.git is the normal case, but a
  // writable /p/.git/x below that denied folder would contradict it.
  const hidden = writable.find((root) => closed.some((path) => liesWithin(root, path)));
  if (hidden !== undefined) {
    return refusal('filesystem-mask', `${hidden} lies inside a protected path.`);
  }
  if (stdio.kind === 'terminal') {
    const { columns, rows } = stdio.size;
    // `isSafeInteger` also refuses NaN, infinity and fractions such as 80.5.
    if (![columns, rows].every((count) => Number.isSafeInteger(count) && count > 0)) {
      return refusal('terminal', 'a terminal needs a positive whole size.');
    }
  }
  return undefined;
}

/** What the sandbox can't contain of repositories that the launch may write in part. */
export function guardedStoresRefusal(
  launch: Pick<ShellLaunch, 'filesystem' | 'stdio'>,
  platform: NodeJS.Platform,
): UnsupportedLaunch | undefined {
  const { guardedStores, writable, readOnly, denied } = launch.filesystem;
  // Without guarded stores there is nothing to object to, on any platform.
  if (!guardedStores) return undefined;
  if (platform !== 'linux' || launch.stdio.kind !== 'terminal') {
    const reason = 'only a Linux Terminal launch with the store guard may write guarded stores.';
    return refusal('filesystem-mask', reason);
  }
  const { stores, protect } = guardedStores;
  const closed = [...readOnly, ...denied];
  // A writable root can't itself be a store; the store must lie below one. Closed paths are
  // compared both ways, as a store may neither lie inside one nor contain one.
  const isStore = (store: string) =>
    isAbsolute(store) &&
    !store.includes('\0') &&
    writable.some((root) => root !== store && liesWithin(store, root)) &&
    !closed.some((path) => liesWithin(path, store) || liesWithin(store, path));
  // A name is a single step of a path: ".git" passes, while "", ".", ".." and "a/b" don't.
  const isName = (name: string) => !/[/\0]|^\.{0,2}$/.test(name);
  // `every` is true for an empty list, so both lengths are checked as well.
  const isPlain =
    stores.length > 0 && protect.length > 0 && stores.every(isStore) && protect.every(isName);
  if (isPlain) return undefined;
  return refusal(
    'filesystem-mask',
    'each guarded store must lie inside a writable root, outside every read-only and denied path, with a plain policy.',
  );
}

export function refusal(requirement: Requirement, message: string): UnsupportedLaunch {
  return { status: 'unsupported', requirement, message };
}
