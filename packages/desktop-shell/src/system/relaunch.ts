import { spawn } from 'node:child_process';

/**
 * Starts the program again once this process has ended. Before that, the new one would only hand its
 * arguments to this one.
 */
export function relaunch(
  args: readonly string[],
  environment: Readonly<Record<string, string>> = {},
): void {
  const program = [process.execPath, ...process.execArgv, process.argv[1]!, ...args];
  const waiter = spawn(process.execPath, ['-e', `(${startLater.toString()})()`, '--', ...program], {
    detached: true,
    env: { ...process.env, ...environment },
    stdio: ['pipe', 'inherit', 'inherit'],
  });
  waiter.unref();
}

// Runs in the waiting process, whose input ends with the process that started it.
function startLater(): void {
  const { spawn } = process.getBuiltinModule('node:child_process');
  const [program, ...args] = process.argv.slice(1);
  process.stdin.resume().once('end', () => {
    spawn(program!, args, { detached: true, stdio: ['ignore', 'inherit', 'inherit'] }).unref();
  });
}
