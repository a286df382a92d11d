import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import {
  linkRefusalProgram,
  terminateOwnedProcesses,
  type SandboxVector,
} from '@zorlen/contained-processes';
import { waitAtMost } from '@zorlen/core';

export interface SandboxedChild extends ChildProcess {
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
}

const terminationGraceMilliseconds = 2000;

/** Starts the sandbox in place of its shell, so that it ends with this process, and in a process group of its own. */
export function spawnInNativeSandbox(
  [shell, option, line]: SandboxVector,
  { cwd, env }: { readonly cwd: string; readonly env: Readonly<Record<string, string>> },
): SandboxedChild {
  const takesFilter = process.platform === 'linux';
  const child = spawn(shell, [option, `exec ${line}`], {
    cwd,
    env,
    detached: process.platform !== 'win32',
    windowsHide: true,
    stdio: takesFilter ? ['pipe', 'pipe', 'pipe', 'pipe'] : ['pipe', 'pipe', 'pipe'],
  }) as SandboxedChild;
  const { pid } = child;
  // What it started would go on without it.
  if (pid !== undefined) child.once('exit', () => signalGroup(pid, 'SIGKILL'));
  const filter = child.stdio[3] as Writable | undefined | null;
  filter?.on('error', () => undefined); // the child has ended, and tells why by itself
  filter?.end(linkRefusalProgram(), () => filter.destroy());
  return child;
}

/** Ends a child with all that it started. What ignores the first signal is killed. */
export async function terminateProcessTree(child: ChildProcess): Promise<void> {
  const { pid } = child;
  if (pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  if (process.platform === 'win32') return killWindowsTree(child, pid);
  if (!signalGroup(pid, 'SIGTERM')) return;
  await waitAtMost(terminationGraceMilliseconds, once(child, 'exit'));
  if (child.exitCode !== null || child.signalCode !== null) return;
  await terminateOwnedProcesses({ root: pid, group: pid, deadlineMilliseconds: 5000 });
}

function signalGroup(group: number, signal: NodeJS.Signals): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false; // it is gone
  }
}

async function killWindowsTree(child: ChildProcess, pid: number): Promise<void> {
  const { SystemRoot } = process.env;
  if (SystemRoot === undefined) return void child.kill();
  const { promise, resolve } = Promise.withResolvers<void>();
  const killer = spawn(`${SystemRoot}\\System32\\taskkill.exe`, ['/pid', String(pid), '/T', '/F'], {
    stdio: 'ignore',
    windowsHide: true,
  });
  killer.once('close', () => resolve());
  killer.once('error', () => {
    child.kill();
    resolve();
  });
  return promise;
}
