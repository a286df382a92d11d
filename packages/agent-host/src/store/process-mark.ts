import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';

/**
 * Tells a process from a later one with the same id. Nothing where the system doesn't say when a process began, or
 * when there is none.
 */
export async function processMarkOf(pid: number): Promise<string | undefined> {
  try {
    return process.platform === 'linux' ? await linuxMarkOf(pid) : await startTimeOf(pid);
  } catch {
    return undefined;
  }
}

async function linuxMarkOf(pid: number): Promise<string> {
  const [stat, boot] = await Promise.all([
    readFile(`/proc/${pid}/stat`, 'utf8'),
    readFile('/proc/sys/kernel/random/boot_id', 'utf8'),
  ]);
  // The second field is the program's name in parentheses, and may hold blanks and parentheses itself.
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  return `${boot.trim()}:${fields[19]}`; // the start in ticks since the boot
}

async function startTimeOf(pid: number): Promise<string | undefined> {
  if (process.platform === 'win32') return undefined;
  const options = { env: { LC_ALL: 'C' } }; // or two programs would write one time in two languages
  const { stdout } = await promisify(execFile)(
    '/bin/ps',
    ['-o', 'lstart=', '-p', `${pid}`],
    options,
  );
  return stdout.trim() || undefined;
}
