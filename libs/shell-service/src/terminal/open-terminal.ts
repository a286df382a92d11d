import { execFile } from 'node:child_process';
import { realpath, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { checkAccess, type RequestedAccess } from '../agent/access.ts';
import { finishExecution } from '../agent/recovery.ts';
import { unavailableOf } from '../agent/refusals.ts';
import type { ProviderRefusal, ShellExit, ShellProvider, TerminalSize } from '../contract.ts';
import { baseEnvironment, searchPath } from '../environment.ts';
import { compileShellFilesystem } from '../grant/compile.ts';
import { toolchainFolders } from '../grant/toolchain.ts';
import { rememberCommonDirectories } from '../leftovers/common-directories.ts';
import { disableNew } from '../leftovers/known-before.ts';
import { protectedPathsOf } from '../protected-paths.ts';
import { prepareExecution, type SessionRoots } from '../session-roots.ts';
import { resolveTerminalShell } from '../system-shell.ts';
import type { TerminalRefusal } from '@zorlen/types';

export interface TerminalSession extends AsyncDisposable {
  readonly id: string;
  /** What the terminal may use besides the project. */
  readonly access: RequestedAccess;
  /** Whether a program works there from the beginning, in place of a shell that waits for a line. */
  readonly runsProgram?: boolean;
  /** Tells the ids of all its processes, where the system does. */
  readonly processes?: (() => Promise<ReadonlySet<number>>) | undefined;
  readonly output: AsyncIterable<Uint8Array>;
  write(bytes: Uint8Array): void;
  resize(size: TerminalSize): void;
  readonly exited: Promise<ShellExit>;
}

export type OpenTerminalAnswer =
  | ({ readonly status: 'refused' } & TerminalRefusal)
  | { readonly status: 'opened'; readonly session: TerminalSession };

export interface TerminalRequest {
  readonly projectRoot: string;
  readonly size: TerminalSize;
  readonly signal: AbortSignal;
  readonly access?: RequestedAccess;
}

export interface TerminalHost {
  readonly provider: ShellProvider;
  readonly sessionBase: string;
  readonly projectRoots: () => readonly string[];
  readonly appDataRoots: readonly string[];
}

const lookMilliseconds = 1000;

const noAccess: RequestedAccess = { read: [], write: [], domains: [] };

/** Opens a shell for the person, contained as the agent's commands are, but with the whole repository. */
export async function openContainedTerminal(
  request: TerminalRequest,
  { provider, sessionBase, projectRoots, appDataRoots }: TerminalHost,
): Promise<OpenTerminalAnswer> {
  const { size, signal } = request;
  const checkout = await realpath(request.projectRoot);
  const checked = await checkAccess(request.access ?? noAccess, appDataRoots, checkout);
  if (checked.status === 'refused') {
    const recovery = 'Ask for another file or folder.';
    return { status: 'refused', code: 'invalid-access', message: checked.message, recovery };
  }
  const { access } = checked;
  const { shell, words } = await resolveTerminalShell();
  if (shell.status === 'missing') {
    return refused({ status: 'sandbox-unavailable', message: shell.message });
  }

  // The execution names no folder that it works on: nobody waits for a person's terminal to save the project.
  const { roots, executionId } = await prepareExecution(provider, sessionBase);
  const finish = () =>
    finishExecution(provider, { executionId, sessionBase, privateRoot: roots.root });
  try {
    const [checkoutProtected] = await Promise.all([
      protectedPathsOf(checkout, 'person'),
      writeGitSettings(checkout, roots),
    ]);
    const { guarded = [] } = checkoutProtected;
    const known = { commonDirectories: await rememberCommonDirectories(guarded) };
    const disable = () => disableNew(known);
    const toolchain = toolchainFolders(searchPath(), homedir());
    const outcome = await provider.launch({
      executionId,
      executablePath: shell.path,
      arguments: words,
      workingDirectory: checkout,
      commandId: 'terminal',
      filesystem: await compileShellFilesystem({
        checkout,
        session: [roots.home, roots.temporary],
        toolchain,
        access,
        host: { platform: process.platform, projectRoots: projectRoots(), appDataRoots },
        checkoutProtected,
      }),
      network: { domains: access.domains },
      environment: terminalEnvironment(roots, shell.path),
      stdio: { kind: 'terminal', size },
      signal,
      leftovers: { known, end: disable },
      ...(process.platform === 'darwin' && {
        startupFiles: 'zsh',
        toolchainBins: searchPath().split(':'),
      }),
    });
    if (outcome.status !== 'started') {
      await finish();
      return refused(outcome);
    }
    const { process: program } = outcome;
    if (program.kind !== 'terminal') throw new Error('The provider started no terminal.');
    // The person's editor may look at any time, and a terminal stays open for long.
    let look: Promise<void> | undefined; // takes longer where a program has made thousands of checkouts
    const looking = setInterval(() => {
      look ??= disable().finally(() => {
        look = undefined;
      });
    }, lookMilliseconds).unref();
    const exited = program.exited.finally(async () => {
      clearInterval(looking);
      await finish();
    });
    exited.catch(() => undefined);
    const { output, write, resize, processes } = program;
    const dispose = async () => {
      await program.terminate().catch(() => undefined);
      await exited.catch(() => undefined);
    };
    const session = { id: executionId, access, output, write, resize, processes, exited };
    return { status: 'opened', session: { ...session, [Symbol.asyncDispose]: dispose } };
  } catch (error) {
    await finish();
    throw error;
  }
}

function refused(refusal: ProviderRefusal): OpenTerminalAnswer {
  const { code, message, recovery } = unavailableOf(refusal);
  return { status: 'refused', code, message, recovery };
}

const bashPrompt = String.raw`\[\e[32m\]\W\[\e[0m\] \$ `;

function terminalEnvironment(roots: SessionRoots, shell: string): Record<string, string> {
  return {
    ...baseEnvironment(roots),
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    ...(process.platform !== 'win32' && { SHELL: shell, PS1: bashPrompt }),
  };
}

/** The person's own settings lie outside of the sandbox, and Git makes no commit without a name. */
async function writeGitSettings(checkout: string, { home }: SessionRoots): Promise<void> {
  const read = async (name: string) => {
    const words = ['-C', checkout, 'config', '--get', name];
    // On Windows, a "git.exe" in the folder where it starts would run in place of Git.
    const asked = promisify(execFile)('git', words, { cwd: home });
    const { stdout } = await asked.catch(() => ({ stdout: '' }));
    return stdout.trim();
  };
  const [name, email] = await Promise.all([read('user.name'), read('user.email')]);
  const lines = Object.entries({ name, email }).flatMap(([key, value]) =>
    value === '' ? [] : `\t${key} = ${JSON.stringify(value)}\n`,
  );
  // Other checkouts of the repository can't be seen from here, and Git would forget them when it tidies up.
  const tidying = '[gc]\n\tworktreePruneExpire = never\n';
  await writeFile(join(home, '.gitconfig'), `[user]\n${lines.join('')}${tidying}`);
}
