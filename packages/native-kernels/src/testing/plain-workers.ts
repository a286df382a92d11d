import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { ContainedNativeProcess, NativeLaunch } from '../contract.ts';

/** Starts a worker without a sandbox, for tests with workers that are played. */
export async function startPlainWorker(launch: NativeLaunch): Promise<ContainedNativeProcess> {
  const child = spawn(launch.executablePath, launch.arguments, { cwd: launch.workspacePath });
  const ended = once(child, 'exit').then(([exitCode]) => ({ exitCode: exitCode ?? undefined }));
  // However busy the computer is, no time limit of a test passes while it starts.
  if (!launch.arguments.includes('silent'))
    await Promise.race([once(child.stdout, 'readable'), ended]);
  return {
    stdin: child.stdin,
    stdout: child.stdout,
    stderr: child.stderr,
    ended,
    async terminate() {
      child.kill('SIGKILL');
      await ended;
    },
  };
}
