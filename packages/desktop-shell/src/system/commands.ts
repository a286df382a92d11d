import { execFile, spawn, type ChildProcess } from 'node:child_process';

export type Command = readonly [program: string, ...args: string[]];

/** What a dialog of the system answers would reach nobody any more. */
const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of running) child.kill();
});

/** What a command printed, and whether it succeeded; nothing when it can't be started, as when it isn't installed. */
export function outputOf([program, ...args]: Command): Promise<
  { text: string; succeeded: boolean } | undefined
> {
  return new Promise((resolve) => {
    const options = { encoding: 'utf8', windowsHide: true } as const;
    const child = execFile(program, args, options, (error, text) => {
      running.delete(child);
      // A path for programs that leads through another user's folder gives EACCES in place of ENOENT.
      const hasStarted = !(error as NodeJS.ErrnoException | null)?.syscall?.startsWith('spawn');
      resolve(hasStarted ? { text, succeeded: !error } : undefined);
    });
    running.add(child);
  });
}

/** Tries the commands until one succeeds. */
export async function runFirst(
  commands: readonly Command[],
  input: string | Uint8Array = '',
): Promise<void> {
  for (const command of commands) if (await succeeds(command, input)) return;
  const names = commands.map(([program]) => program).join(' or ');
  throw new Error(`This needs ${names}, and none of them worked.`);
}

function succeeds([program, ...args]: Command, input: string | Uint8Array): Promise<boolean> {
  return new Promise((resolve) => {
    // Nobody reads the command's output: what keeps the clipboard goes on in the background.
    const child = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
    child.stdin.on('error', () => {}).end(input); // not every command reads it
    child.once('error', () => resolve(false));
    child.once('exit', (code) => resolve(code === 0));
  });
}
