// Starting programs in the sandbox: workers that stay, and commands that end by themselves.

import { once } from 'node:events';
import { createOutputTail } from '@zorlen/contained-processes';
import type { ContainedNativeProcess, NativeLaunch, NativeProcessEnd } from '../contract.ts';
import { processEnvironment } from './environment.ts';
import { sampleLinuxResident } from './resident.ts';
import {
  acquireNativeSandbox,
  launchInNativeSandbox,
  releaseNativeSandbox,
  type NativeSandboxCommand,
} from './runtime.ts';
import { spawnInNativeSandbox, terminateProcessTree, type SandboxedChild } from './spawn.ts';

/** Starts a worker, whose files have been checked. Whoever calls holds a lease on the sandbox. */
export async function spawnContained(launch: NativeLaunch): Promise<ContainedNativeProcess> {
  // A given `sandboxRoot` takes the place of the workspace as readable path and of the artifact
  // folder as writable path. The working directory and the environment still use the two separate
  // paths.
  const { sandboxRoot, workspacePath, artifactPath, runtimePath } = launch;
  const vector = await launchInNativeSandbox({
    executablePath: launch.executablePath,
    arguments: launch.arguments,
    readablePaths: [runtimePath, sandboxRoot ?? workspacePath],
    writablePath: sandboxRoot ?? artifactPath,
    workingDirectory: workspacePath,
    commandId: launch.commandId,
  });
  const child = spawnInNativeSandbox(vector, {
    cwd: workspacePath,
    env: processEnvironment(artifactPath),
  });
  const { pid, stdin, stdout, stderr } = child;
  child.stdin.on('error', () => undefined); // its end is told by `ended`
  // The listeners are added in the same turn as the start, so even a failed start, which Node
  // reports later through `error`, is caught.
  const ended = endOf(child);
  trackProcessGroup(pid, ended);
  return {
    stdin,
    stdout,
    stderr,
    ended,
    terminate: () => terminateProcessTree(child),
    ...(process.platform === 'linux' &&
      pid !== undefined && {
        // Asks at each call whether the child still runs, because the system may give the PID of
        // an ended process to another one.
        sampleResident: async () => (isRunning(child) ? sampleLinuxResident(pid) : undefined),
      }),
  };
}

export interface NativeCommandResult {
  readonly exitCode?: number;
  readonly signal?: string;
  /** The ends of the outputs. */
  readonly stdout: string;
  readonly stderr: string;
}

const tailCharacters = 64 * 1024;

/** Runs a command to its end. */
export async function runInNativeSandbox({
  signal,
  ...command
}: NativeSandboxCommand & { readonly signal?: AbortSignal }): Promise<NativeCommandResult> {
  // Comes before the lease is taken, so an aborted call has nothing to release.
  signal?.throwIfAborted();
  acquireNativeSandbox();
  try {
    const vector = await launchInNativeSandbox(command);
    // An abort during the launch would otherwise go unnoticed: its event has passed before the
    // listener below is added. From here to that listener nothing waits, so no abort can slip
    // between.
    signal?.throwIfAborted();
    const child = spawnInNativeSandbox(vector, {
      cwd: command.workingDirectory,
      env: processEnvironment(command.writablePath),
    });
    // Commands get no input; closing it at once lets one that reads see the end instead of
    // waiting.
    child.stdin.on('error', () => undefined).end();
    const [stdout, stderr] = [child.stdout, child.stderr].map((stream) => {
      const tail = createOutputTail(tailCharacters);
      stream.on('data', tail.push);
      return tail;
    });
    const stop = () => void terminateProcessTree(child);
    signal?.addEventListener('abort', stop, { once: true });
    try {
      // `close` follows the end of both outputs, which `exit` does not promise, so the tails are
      // complete. A failed start emits `error`, which makes `once` reject.
      const [exitCode, endSignal] = (await once(child, 'close')) as [number | null, string | null];
      // After an abort the caller gets its reason, not a result that looks like an ordinary end by
      // signal.
      signal?.throwIfAborted();
      return {
        ...(exitCode !== null && { exitCode }),
        ...(endSignal !== null && { signal: endSignal }),
        stdout: stdout!.end(),
        stderr: stderr!.end(),
      };
    } finally {
      signal?.removeEventListener('abort', stop);
    }
  } finally {
    await releaseNativeSandbox();
  }
}

/**
 * Settles with whichever event comes first and never rejects; a failed start resolves to `{ error
 * }`.
 */
function endOf(child: SandboxedChild): Promise<NativeProcessEnd> {
  const { promise, resolve } = Promise.withResolvers<NativeProcessEnd>();
  child.once('error', (error) => resolve({ error }));
  child.once('exit', (exitCode, signal) =>
    resolve({ ...(exitCode !== null && { exitCode }), ...(signal !== null && { signal }) }),
  );
  return promise;
}

function isRunning(child: SandboxedChild): boolean {
  return child.exitCode === null && child.signalCode === null;
}

/**
 * The listener for the end of this process is attached exactly while this set has members, so many
 * workers share one listener.
 */
const runningGroups = new Set<number>();

/** The process that started a worker may end in a hurry, and then takes it along. */
function trackProcessGroup(group: number | undefined, ended: Promise<unknown>): void {
  if (group === undefined) return;
  if (runningGroups.size === 0) process.on('exit', endRunningGroups);
  runningGroups.add(group);
  void ended.finally(() => {
    runningGroups.delete(group);
    if (runningGroups.size === 0) process.off('exit', endRunningGroups);
  });
}

function endRunningGroups(): void {
  for (const group of runningGroups) {
    try {
      // The minus sign addresses the whole process group, so children of the worker that stayed in
      // it end too. Handlers of `exit` cannot wait for anything, and this call needs no waiting.
      process.kill(-group, 'SIGKILL');
    } catch {
      // it has ended just now
    }
  }
}
