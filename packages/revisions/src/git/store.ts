import { lstat, readFile, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { ObjectFormat } from '../contract/port.ts';
import { RevisionPortError } from '../contract/errors.ts';
import { isObjectFormat } from '../objects/object-format.ts';
import { CommandAbortedError, runGitCommand, type GitCommand, type GitResult } from './command.ts';
import { gitEnvironment, pinnedConfiguration } from './environment.ts';
import { remoteRefusalOf } from './refusals.ts';

export interface RunOptions extends Pick<GitCommand, 'input' | 'signal' | 'deadline' | 'onOutput'> {
  /** Variables that are laid over those of every command. */
  readonly env?: NodeJS.ProcessEnv;
  /** The remote that the command talks to. */
  readonly remote?: string;
}

export interface StoreResult extends Omit<GitResult, 'stderr'> {
  /** Without the passwords that addresses may hold. */
  readonly stderr: string;
}

/** Runs Git on the repository of one project folder, and on no other. */
export type GitStore = ReturnType<typeof openGitStore>;

export interface GitStoreOptions {
  /** The project folder. */
  readonly repositoryPath: string;
  readonly gitExecutable?: string;
}

export function openGitStore({ repositoryPath, gitExecutable = 'git' }: GitStoreOptions) {
  let knownFormat: ObjectFormat | undefined;

  const store = {
    repositoryPath,
    gitFolder: join(repositoryPath, '.git'),

    /** An exit status other than 0 is an answer. Begin with "-C" and a folder for a linked checkout. */
    async run(args: readonly string[], options: RunOptions = {}): Promise<StoreResult> {
      await assertOwnCommonDirectory(repositoryPath, args);
      const folders = args[0] === '-C' ? [repositoryPath, args[1]!] : [repositoryPath];
      const { remote: _, env, ...runOptions } = options;
      try {
        const result = await runGitCommand({
          ...runOptions,
          env: { ...gitEnvironment(folders), ...env },
          gitExecutable,
          cwd: repositoryPath,
          args: [...pinnedConfiguration, ...args],
        });
        return { ...result, stderr: withoutCredentials(result.stderr.toString()) };
      } catch (error) {
        const name = args[0] ?? 'a command';
        throw error instanceof CommandAbortedError
          ? new RevisionPortError('ENGINE_FAILED', `Native Git stopped ${name}: ${error.reason}.`, {
              cause: error,
            })
          : new RevisionPortError('ENGINE_UNAVAILABLE', `Native Git could not start ${name}.`, {
              cause: error,
            });
      }
    },

    async output(args: readonly string[], options: RunOptions = {}): Promise<Buffer> {
      const { exitCode, stdout, stderr } = await store.run(args, options);
      if (exitCode === 0) return stdout;
      throw (
        remoteRefusalOf(stderr, options.remote) ??
        engineFailure(`Native Git failed ${args[0] ?? 'a command'}.`, stderr)
      );
    },

    async text(args: readonly string[], options?: RunOptions): Promise<string> {
      return (await store.output(args, options)).toString().trim();
    },

    /** What it prints, or nothing when it fails. */
    async textIfAny(args: readonly string[], options?: RunOptions): Promise<string | undefined> {
      const { exitCode, stdout } = await store.run(args, options);
      return exitCode === 0 ? stdout.toString().trim() || undefined : undefined;
    },

    async format(): Promise<ObjectFormat> {
      if (knownFormat) return knownFormat;
      const name = await store.text(['rev-parse', '--show-object-format']);
      if (!isObjectFormat(name)) {
        throw new RevisionPortError(
          'INVALID_REPOSITORY',
          'The repository uses an unsupported Git object format.',
        );
      }
      knownFormat = name;
      return name;
    },
  };
  return store;
}

export function engineFailure(message: string, stderr: string): RevisionPortError {
  const cause = stderr.trim();
  return new RevisionPortError('ENGINE_FAILED', message, cause ? { cause: new Error(cause) } : {});
}

/** Failures are logged and reported, and git-lfs prints addresses as they were typed. */
function withoutCredentials(text: string): string {
  return text.replaceAll(/(\b[a-z][a-z0-9+.-]*:\/\/)[^/\s]*@/gi, '$1');
}

/** A Git folder can name another as the place of its objects and refs. Ours is never to write there. */
async function assertOwnCommonDirectory(project: string, args: readonly string[]): Promise<void> {
  const own = join(project, '.git');
  if (await existsAt(join(own, 'commondir'))) throw foreignCommonDirectory();
  if (args[0] !== '-C') return;

  const checkout = args[1]!;
  const pointer = await textAt(join(checkout, '.git'));
  const named = /^gitdir: (.*)$/m.exec(pointer ?? '')?.[1];
  if (named === undefined) return;
  const adminFolder = resolve(checkout, named.trim());
  const common = await textAt(join(adminFolder, 'commondir'));
  const shared = common === undefined ? adminFolder : resolve(adminFolder, common.trim());
  if ((await realPathOf(shared)) !== (await realPathOf(own))) throw foreignCommonDirectory();
}

function foreignCommonDirectory(): RevisionPortError {
  return new RevisionPortError(
    'INVALID_REPOSITORY',
    "The project's Git folder names another folder as its common directory; Qiv reads and writes only its own.",
  );
}

export async function existsAt(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => undefined)) !== undefined;
}

/** Returns nothing when there is no such file. */
export async function textAt(path: string): Promise<string | undefined> {
  return readFile(path, 'utf8').catch(() => undefined);
}

export async function realPathOf(path: string): Promise<string> {
  return realpath(path).catch(() => path);
}
