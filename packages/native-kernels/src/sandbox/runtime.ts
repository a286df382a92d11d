// The sandbox of native kernels. A process has one, which is up while somebody holds a lease on it.

import { fileURLToPath } from 'node:url';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  defaultBwrapPath,
  foldersOfNoProgram,
  foldersOfStrangers,
  readProcessTable,
  refuseLinkCreation,
  refuseSystemSettings,
  startSandboxRuntime,
  terminateOwnedProcesses,
  type SandboxRuntime,
  type SandboxRuntimeConfig,
  type SandboxVector,
} from '@zorlen/contained-processes';
import { messageOf } from '@zorlen/core';
import { processEnvironment } from './environment.ts';

/** Its code is how callers tell that no kernel can start here, whatever the model. */
export class NativeRuntimeUnavailableError extends Error {
  override readonly name = 'NativeRuntimeUnavailableError';
  readonly code = 'NATIVE_RUNTIME_UNAVAILABLE';

  constructor(reason: string, options?: ErrorOptions) {
    super(
      `The native runtime is unavailable because its sandbox could not start: ${reason}`,
      options,
    );
  }
}

export interface NativeSandboxCommand {
  readonly executablePath: string;
  readonly arguments: readonly string[];
  /** What it may read besides the system's own programs and libraries. */
  readonly readablePaths: readonly string[];
  readonly writablePath: string;
  readonly workingDirectory: string;
  readonly commandId: string;
}

let attempt: Promise<SandboxRuntime> | undefined;
let release: Promise<void> | undefined;
let leases = 0;

/** Keeps the sandbox up until the lease is given back. */
export function acquireNativeSandbox(): void {
  leases += 1;
}

export async function releaseNativeSandbox(): Promise<void> {
  leases -= 1;
  if (leases > 0 || !attempt) return release;
  const ending = attempt;
  attempt = undefined;
  const previous = release;
  const released = (async () => {
    await previous;
    const runtime = await ending.catch(() => undefined);
    await runtime?.reset();
  })().finally(() => {
    if (release === released) release = undefined;
  });
  release = released;
  return released;
}

/** Readies the sandbox. One that could not start is tried again at the next call. */
export async function ensureInitialized(): Promise<SandboxRuntime> {
  await release?.catch(() => undefined);
  attempt ??= initialize();
  const current = attempt;
  try {
    return await current;
  } catch (error) {
    if (attempt === current) attempt = undefined;
    if (error instanceof NativeRuntimeUnavailableError) throw error;
    throw new NativeRuntimeUnavailableError(messageOf(error), { cause: error });
  }
}

async function initialize(): Promise<SandboxRuntime> {
  if (process.platform === 'win32') {
    throw new NativeRuntimeUnavailableError(
      'Windows is not yet a supported native runtime platform.',
    );
  }
  const started = await startSandboxRuntime(nativeSandboxPolicy());
  if ('message' in started) throw new NativeRuntimeUnavailableError(started.message);
  await endRelays(started.runtime);
  return started.runtime;
}

/**
 * The sandbox runtime starts relays to its network proxy. Nothing in this sandbox may use them, and they would outlive
 * this process when it is killed. Their socket has to stay.
 */
async function endRelays(runtime: SandboxRuntime): Promise<void> {
  const socket = runtime.getLinuxHttpSocketPath();
  if (socket === undefined) return;
  const children = (await readProcessTable()).filter(({ ppid }) => ppid === process.pid);
  for (const { pid } of children) {
    const command = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '');
    if (command.includes(socket)) {
      // Where that takes too long, they end with the sandbox.
      await terminateOwnedProcesses({ root: pid, group: pid, deadlineMilliseconds: 5000 }).catch(
        () => undefined,
      );
    }
  }
}

/** The command line that runs a command with the network closed, and no folder to write to but its own. */
export async function launchInNativeSandbox(command: NativeSandboxCommand): Promise<SandboxVector> {
  const runtime = await ensureInitialized();
  const { readablePaths, writablePath, workingDirectory, commandId } = command;
  // The sandbox runtime sets variables of its own, for proxies and the like.
  const variables = Object.entries(processEnvironment(writablePath)).map((one) => one.join('='));
  const words = [...variables, command.executablePath, ...command.arguments];
  const line = `exec /usr/bin/env -i ${words.map(quote).join(' ')}`;
  const filesystem = filesystemOf([...readablePaths, writablePath], [writablePath]);
  const wrap = async () => {
    const options = [{ filesystem }, undefined, workingDirectory, { commandId }] as const;
    return (await runtime.wrapWithSandboxArgv(line, '/bin/sh', ...options)).argv;
  };
  const argv = await untilShellIsFound(wrap);
  try {
    return refuseLinkCreation(refuseSystemSettings(argv), { bwrapPath: defaultBwrapPath });
  } catch (error) {
    throw new NativeRuntimeUnavailableError(messageOf(error), { cause: error });
  }
}

const MOST_SEARCHES = 10;

/** The sandbox runtime looks for the shell for a second at most, which a busy computer can take several times. */
async function untilShellIsFound<Result>(wrap: () => Promise<Result>): Promise<Result> {
  for (let search = 1; ; search += 1) {
    try {
      return await wrap();
    } catch (error) {
      if (search === MOST_SEARCHES || !messageOf(error).includes('not found in PATH')) throw error;
    }
  }
}

function nativeSandboxPolicy(): SandboxRuntimeConfig {
  return {
    network: { allowedDomains: [], deniedDomains: ['*'], strictAllowlist: true },
    filesystem: filesystemOf([], []),
    allowPty: false,
    ...(process.platform === 'linux' && {
      bwrapPath: defaultBwrapPath,
      socatPath: '/usr/bin/socat',
    }),
  };
}

function filesystemOf(
  readable: readonly string[],
  writable: readonly string[],
): SandboxRuntimeConfig['filesystem'] {
  const literal = (paths: readonly string[]) =>
    paths.map((path) => ({ path, literal: true }) as const); // "[a]" is a name here
  return {
    denyRead: literal(foldersOfNoProgram()),
    allowRead: literal([...readable, runtimeHelpers()]),
    allowWrite: literal(writable),
    denyWrite: literal(foldersOfStrangers(writable)),
  };
}

/** The sandbox runtime starts programs of its own inside the sandbox. */
function runtimeHelpers(): string {
  const entry = fileURLToPath(import.meta.resolve('@anthropic-ai/sandbox-runtime'));
  return join(dirname(dirname(entry)), 'vendor');
}

function quote(word: string): string {
  return `'${word.replaceAll("'", `'"'"'`)}'`;
}
