import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  defaultBwrapPath,
  foldersOfNoProgram,
  foldersOfStrangers,
} from '@zorlen/contained-processes';
import { reservedQivDirectory } from '@zorlen/filesystem';
import { liesWithin, realPathOf } from '@zorlen/filesystem/location';
import type { ShellLaunch } from '../contract.ts';
import { shellBaselineDenied, zshStartupFiles } from '../grant/baseline.ts';
import { caselessGlobs } from '../grant/control-directories.ts';
import type { SandboxProfile } from '../supervisor/protocol.ts';

export interface ProfileOptions {
  readonly home: string;
  readonly platform?: NodeJS.Platform;
  readonly ripgrepPath?: string | undefined;
  readonly bwrapPath?: string | undefined;
  readonly socatPath?: string | undefined;
  /** Where the runtime keeps the socket of its network proxy. */
  readonly runtimeFolder?: string | undefined;
}

type Launch = Pick<ShellLaunch, 'filesystem' | 'network' | 'startupFiles'>;

export function shellSandboxProfile(launch: Launch, options: ProfileOptions): SandboxProfile {
  const { home, platform = process.platform, ripgrepPath = 'rg', runtimeFolder } = options;
  const { filesystem, network, startupFiles: readsStartupFiles } = launch;
  const { domains } = network;
  const startupFiles = readsStartupFiles ? zshStartupFiles.map((name) => join(home, name)) : [];
  const baseline = shellBaselineDenied(platform, home, process.env).filter(
    (path) => !startupFiles.includes(path),
  );
  const denied = bothForms([...filesystem.denied, ...baseline]);
  // These are real paths. One that leads elsewhere by now was replaced after the person had agreed to it.
  const { readable, writable } = filesystem;
  const isOpen = (path: string) =>
    writable.some((root) => liesWithin(path, root)) &&
    !filesystem.denied.some((folder) => liesWithin(path, folder));
  const readOnly = bothForms([
    ...filesystem.readOnly.filter((path) => !isOpen(path)),
    ...startupFiles,
  ]);
  // What is open anyway needs no opening: a link among these must not open the place that it leads to.
  const fixed = bothForms(filesystem.readOnly.filter(isOpen)).filter(
    (path) => platform !== 'linux' || isOpen(realPathOf(path)), // no other place can be held there
  );
  const { stores = [], protect = [] } = filesystem.guardedStores ?? {};
  const guarded = stores.flatMap((store) => protect.map((name) => join(store, name)));
  const absent = platform === 'darwin' ? filesystem.directories.flatMap(inAnyCase) : [];
  const literal = (paths: readonly string[]) =>
    [...new Set(paths)].map((path) => ({ path, literal: true }) as const); // "[a]" is a name here

  return {
    network: {
      allowedDomains: [...domains],
      deniedDomains: domains.length > 0 ? [] : ['*'],
      strictAllowlist: true,
    },
    filesystem: {
      denyRead: literal([...foldersOfNoProgram(platform), ...denied]),
      allowRead: literal([
        ...readable,
        ...writable,
        ...readOnly,
        ...runtimeReadRoots(),
        ...(runtimeFolder ? [runtimeFolder] : []),
      ]),
      allowWrite: literal(writable),
      denyWrite: [
        ...literal([
          ...denied,
          ...readOnly,
          ...fixed,
          ...bothForms(guarded),
          ...foldersOfStrangers(writable),
        ]),
        ...absent,
      ],
    },
    allowPty: false,
    ripgrep: { command: ripgrepPath },
    ...(platform === 'linux' && {
      bwrapPath: options.bwrapPath ?? defaultBwrapPath,
      socatPath: options.socatPath ?? '/usr/bin/socat',
    }),
  };
}

/** The runtime starts a helper of its own inside the sandbox. */
function runtimeReadRoots(): string[] {
  const entry = fileURLToPath(import.meta.resolve('@anthropic-ai/sandbox-runtime'));
  return [join(dirname(dirname(entry)), 'vendor')];
}

/** Paths as they are written and where they really lead, since programs may take either way. */
function bothForms(paths: readonly string[]): string[] {
  return paths.flatMap((path) => [path, realPathOf(path)]);
}

/** Most disks of macOS take any letter case for the same name. */
function inAnyCase(path: string): string[] {
  const parent = dirname(path);
  // This folder may be missing as well.
  const parents = basename(parent) === reservedQivDirectory ? inAnyCase(parent) : [parent];
  const names = caselessGlobs(basename(path));
  return parents.flatMap((folder) => names.map((name) => join(folder, name)));
}
