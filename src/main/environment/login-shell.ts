import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { after } from '@zorlen/core';

export interface LoginShellImport {
  /** Folders that were not on the PATH before. */
  readonly added: number;
  /** The number of other variables that were taken over. */
  readonly applied: number;
  /** The time that it took, in milliseconds. */
  readonly elapsed: number;
  /** Whether the shell told nothing, and well-known folders took the place of its own. */
  readonly fallback: boolean;
}

export interface LoginShellOptions {
  /** The environment to complete. */
  readonly target?: NodeJS.ProcessEnv;
  readonly fallbackEntries?: readonly string[];
  readonly shell?: string;
  /** The time that the shell may take, in milliseconds. */
  readonly shellTimeout?: number;
}

/** The mark before and after the environment, since start-up files may print anything. */
const pathSentinel = '__QIV_ENV___';

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

/** What a shell sets for itself. */
const shellBookkeepingNames = new Set(['_', 'OLDPWD', 'PWD', 'SHLVL', 'TERM']);

/** What would change how this program runs, and not only what it starts. */
const shellDeniedPrefixes = ['BASH_', 'DYLD_', 'LD_', 'NODE_', 'QIV_', 'ZSH_', 'npm_'];

const fallbackPathEntries = [
  join(homedir(), '.local', 'bin'),
  join(homedir(), 'bin'),
  '/opt/homebrew/bin',
  '/opt/homebrew/sbin',
  '/usr/local/bin',
  '/snap/bin',
];

/**
 * Asks the person's login shell for its environment. Who starts the application from a menu gets a short PATH, and
 * none of what their start-up files set.
 */
export async function loginShellEnvironment({
  target = process.env,
  fallbackEntries = fallbackPathEntries,
  shell = process.env['SHELL'] || '/bin/sh',
  shellTimeout = 5000,
}: LoginShellOptions = {}): Promise<LoginShellImport> {
  if (process.platform === 'win32' || target['QIV_E2E_KEEP_PATH'] === '1') {
    return { added: 0, applied: 0, elapsed: 0, fallback: false };
  }
  const start = performance.now();
  const output = await askShell(shell, target['PATH'], shellTimeout);
  const elapsed = Math.round(performance.now() - start);
  const variables = output && parseEnvironment(output);
  if (!variables) {
    const added = mergePath(target, fallbackEntries.filter(existsSync));
    return { added, applied: 0, elapsed, fallback: true };
  }
  let applied = 0;
  for (const [name, value] of variables) {
    if (name === 'PATH' || target[name] !== undefined || !isTakenOver(name)) continue;
    target[name] = value;
    applied += 1;
  }
  const added = mergePath(target, (variables.get('PATH') ?? '').split(':'));
  return { added, applied, elapsed, fallback: false };
}

/** Gives what the shell printed, or nothing when it failed or took too long. */
function askShell(
  shell: string,
  path: string | undefined,
  timeout: number,
): Promise<string | undefined> {
  const { HOME, USER } = process.env;
  const script = `printf "\\n%s" ${pathSentinel}; env -0; printf %s ${pathSentinel}`;
  const child = spawn(shell, ['-ilc', `/bin/sh -c '${script}'`], {
    env: {
      ...(HOME && { HOME }),
      ...(USER && { USER }),
      ...(path && { PATH: path }),
      TERM: 'dumb',
    },
    stdio: ['ignore', 'pipe', 'ignore'],
    detached: true, // an interactive shell would take over the terminal that the application was started in
  });
  return new Promise((resolve) => {
    const chunks: Buffer[] = [];
    let length = 0;
    const finish = (output?: string) => {
      callOff();
      child.stdout.destroy();
      resolve(output);
    };
    const giveUp = () => {
      if (child.pid !== undefined && child.exitCode === null) process.kill(-child.pid, 'SIGKILL');
      finish();
    };
    const callOff = after(timeout, giveUp);
    // What start-up files left running may hold the output open for ever.
    const finishIfComplete = () => {
      const output = Buffer.concat(chunks).toString();
      if (parseEnvironment(output)) finish(output);
    };
    child.stdout.on('data', (chunk: Buffer) => {
      chunks.push(chunk);
      length += chunk.length;
      if (length > MAX_OUTPUT_BYTES) giveUp();
      else if (child.exitCode === 0) finishIfComplete();
    });
    child.once('error', () => finish());
    child.once('exit', (code) => (code === 0 ? finishIfComplete() : finish()));
    child.once('close', () => finish());
  });
}

function parseEnvironment(output: string): Map<string, string> | undefined {
  const start = output.indexOf(pathSentinel);
  const end = output.lastIndexOf(pathSentinel);
  if (start === end) return undefined;
  const variables = output.slice(start + pathSentinel.length, end).split('\0');
  return new Map(
    variables.flatMap((variable): [string, string][] => {
      const equals = variable.indexOf('=');
      return equals > 0 ? [[variable.slice(0, equals), variable.slice(equals + 1)]] : [];
    }),
  );
}

function isTakenOver(name: string): boolean {
  return (
    !shellBookkeepingNames.has(name) &&
    !shellDeniedPrefixes.some((prefix) => name.startsWith(prefix))
  );
}

/** Puts the entries first, and tells how many are new. */
function mergePath(target: NodeJS.ProcessEnv, entries: readonly string[]): number {
  const before = (target['PATH'] ?? '').split(':');
  const merged = new Set([...entries, ...before].filter((entry) => entry !== ''));
  target['PATH'] = [...merged].join(':');
  return merged.difference(new Set(before)).size;
}
