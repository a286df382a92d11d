import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import {
  linkRefusalProgram,
  terminateOwnedProcesses,
  type SandboxVector,
} from '@zorlen/contained-processes';

export interface SandboxedChild extends ChildProcess {
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
}

/** Where memory runs out, Linux is to end the model, and not the pages of a browser, which it would prefer. */
const offerMemory = '{ echo 400 >/proc/self/oom_score_adj; } 2>/dev/null; ';

/** Starts the sandbox in place of its shell, so that it ends with this process, and in a process group of its own. */
export function spawnInNativeSandbox(
  [shell, option, line]: SandboxVector,
  { cwd, env }: { readonly cwd: string; readonly env: Readonly<Record<string, string>> },
): SandboxedChild {
  const isLinux = process.platform === 'linux';
  const child = spawn(shell, [option, `${isLinux ? offerMemory : ''}exec ${line}`], {
    cwd,
    env,
    detached: process.platform !== 'win32',
    windowsHide: true,
    stdio: isLinux ? ['pipe', 'pipe', 'pipe', 'pipe'] : ['pipe', 'pipe', 'pipe'],
  }) as SandboxedChild;
  const { pid } = child;
  // What it started would go on without it.
  if (pid !== undefined) child.once('exit', () => signalGroup(pid, 'SIGKILL'));
  const filter = child.stdio[3] as Writable | undefined | null;
  filter?.on('error', () => undefined); // the child has ended, and tells why by itself
  filter?.end(linkRefusalProgram(), () => filter.destroy());
  return child;
}

/**
 * Ends a child with all that it started. Nobody is asked first: that would only reach the sandbox itself, and leave
 * behind what it is just starting.
 */
export async function terminateProcessTree(child: ChildProcess): Promise<void> {
  const { pid } = child;
  if (pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  if (process.platform === 'win32') return killWindowsTree(child, pid);
  // Its group gets the signal in any case. On a busy computer, only nobody may see it end in time.
  await terminateOwnedProcesses({ root: pid, group: pid, deadlineMilliseconds: 10_000 }).catch(
    () => undefined,
  );
}

function signalGroup(group: number, signal: NodeJS.Signals): void {
  try {
    process.kill(-group, signal);
  } catch {
    // it is gone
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
