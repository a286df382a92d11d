import { join, resolve } from 'node:path';
import type { NamedHead, ObjectFormat } from '../contract/port.ts';
import { RevisionPortError } from '../contract/errors.ts';
import { isObjectFormat } from '../objects/object-format.ts';
import { CommandAbortedError, runGitCommand, type GitCommand, type GitResult } from './command.ts';
import { gitEnvironment, pinnedConfiguration } from './environment.ts';
import { existsAt, realPathOf, textAt } from './files.ts';
import { createHookSwitch } from './hook-switch.ts';
import { createKnownSettings } from './known-settings.ts';
import { removeLeftLocks } from './left-locks.ts';
import { isPipeAt, pipeInGitFolder } from './odd-files.ts';
import { findProgram } from './program.ts';
import { remoteRefusalOf } from './refusals.ts';
import { openRelay, type Relay, type RemoteSession, type WorkingPlace } from './relay.ts';
import { listingOfSettings, objectFormatIn, parseSettings, type GitSetting } from './settings.ts';
import { hostOf } from './transport-values.ts';

export interface RunOptions extends Pick<
  GitCommand,
  | 'input'
  | 'signal'
  | 'deadline'
  | 'patience'
  | 'maxBuffer'
  | 'hasGoneOn'
  | 'onOutput'
  | 'endsWithHost'
> {
  /** Variables that are laid over those of every command. */
  readonly env?: NodeJS.ProcessEnv;
  /** The remote that the command talks to. Then it works outside of the project, and none of its settings hold. */
  readonly remote?: RemoteSession;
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
  /** A whole path. Absent: the one in PATH. */
  readonly gitExecutable?: string;
  /** A folder of Qiv's own for this project, where commands work that talk to remotes. Without it, none may. */
  readonly relayFolder?: string | undefined;
}

export function openGitStore({ repositoryPath, gitExecutable, relayFolder }: GitStoreOptions) {
  const gitFolder = join(repositoryPath, '.git');
  let knownFormat: ObjectFormat | undefined;
  let git = gitExecutable;

  const start = async (
    { folder, configuration, env }: WorkingPlace,
    args: readonly string[],
    options: RunOptions = {},
  ): Promise<StoreResult> => {
    try {
      git ??= await findProgram('git');
      const result = await runGitCommand({
        ...options,
        env: { ...env, ...options.env },
        gitExecutable: git,
        cwd: folder,
        args: [...configuration, ...args],
      });
      return { ...result, stderr: withoutCredentials(result.stderr.toString()) };
    } catch (error) {
      const name = commandIn(args);
      throw error instanceof CommandAbortedError
        ? new RevisionPortError('ENGINE_FAILED', `Native Git stopped ${name}: ${error.reason}.`, {
            cause: error,
          })
        : new RevisionPortError('ENGINE_UNAVAILABLE', `Native Git could not start ${name}.`, {
            cause: error,
          });
    }
  };

  const knownSettings = createKnownSettings();
  const hooksOff = createHookSwitch(gitFolder);
  const placeOf = (checkout: readonly string[] = []): WorkingPlace => ({
    folder: repositoryPath,
    configuration: [...pinnedConfiguration, ...withoutAliases],
    env: gitEnvironment([repositoryPath, ...checkout]),
  });
  const runInProject = async (
    args: readonly string[],
    options: RunOptions,
  ): Promise<StoreResult> => {
    await assertReadable(gitFolder);
    await assertOwnCommonDirectory(repositoryPath, args);
    const checkout = args[0] === '-C' ? [args[1]!] : [];
    const place = placeOf(checkout);
    const inCheckout = checkout.flatMap((folder) => ['-C', folder]);
    const { variables, failure } = await hooksOff(() =>
      start(place, [...inCheckout, ...listingOfSettings]),
    );
    if (failure) return failure; // no other command can read them either
    const run = () => start({ ...place, env: { ...place.env, ...variables } }, args, options);
    const result = await run();
    const isLocked =
      result.exitCode !== 0 && /\.lock': File exists|could not lock config/.test(result.stderr);
    return isLocked && !options.input && (await removeLeftLocks(gitFolder)) ? run() : result;
  };

  const relay = (): Relay => {
    if (relayFolder === undefined) {
      const message = 'This project was opened without a place for commands that talk to remotes.';
      throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
    }
    const { format, settings } = store;
    opened ??= openRelay({ directory: relayFolder, gitFolder, format, settings });
    return opened;
  };
  let opened: Relay | undefined;

  const store = {
    repositoryPath,
    gitFolder,

    /** An exit status other than 0 is an answer. Begin with "-C" and a folder for a linked checkout. */
    async run(args: readonly string[], options: RunOptions = {}): Promise<StoreResult> {
      if (!options.remote) return runInProject(args, options);
      return start(await relay().placeFor(options.remote), args, options);
    },

    async output(args: readonly string[], options: RunOptions = {}): Promise<Buffer> {
      const { exitCode, stdout, stderr } = await store.run(args, options);
      if (exitCode === 0) return stdout;
      throw (
        remoteRefusalOf(stderr, options.remote && hostOf(options.remote.address)) ??
        engineFailure(`Native Git failed ${commandIn(args)}.`, stderr)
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

    /** All settings that hold in the project, the person's and its own. Or those of another Git folder. */
    settings: (folder = gitFolder): Promise<readonly GitSetting[]> =>
      knownSettings(folder, async () => {
        await assertReadable(folder);
        if (folder === gitFolder) await assertOwnCommonDirectory(repositoryPath, []);
        const repository = folder === gitFolder ? [] : [`--git-dir=${folder}`];
        const listed = await start(placeOf(), [...repository, ...listingOfSettings]);
        if (listed.exitCode === 0) return parseSettings(listed.stdout);
        throw engineFailure('Native Git failed config.', listed.stderr);
      }),

    /** Lends a repository for commands that talk to remotes, with these refs and the project's objects. */
    withRefs: <Result>(
      refs: readonly NamedHead[],
      use: (folder: string) => Promise<Result>,
    ): Promise<Result> => relay().withRefs(refs, use),

    async format(): Promise<ObjectFormat> {
      if (knownFormat) return knownFormat;
      const name =
        objectFormatIn(await store.settings().catch(() => [])) ??
        (await store.text(['rev-parse', '--show-object-format']));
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

/** The name of the command, behind options such as "-c" and their values. */
function commandIn(args: readonly string[]): string {
  const isValue = (index: number) => /^-c$/i.test(args[index - 1] ?? '');
  return args.find((arg, index) => !arg.startsWith('-') && !isValue(index)) ?? 'a command';
}

/** Where Git LFS is missing, Git looks for something else that is called so. */
const withoutAliases = ['-c', 'alias.lfs=', '-c', 'alias.lfs.command='];

export function engineFailure(message: string, stderr: string): RevisionPortError {
  const cause = stderr.trim();
  return new RevisionPortError('ENGINE_FAILED', message, cause ? { cause: new Error(cause) } : {});
}

/** Failures are logged and reported, and git-lfs prints addresses as they were typed. */
function withoutCredentials(text: string): string {
  return text.replaceAll(/(\b[a-z][a-z0-9+.-]*:\/\/)[^/\s]*@/gi, '$1');
}

/** Every command reads these two files first, also those that run before the whole folder was looked through. */
async function assertReadable(gitFolder: string): Promise<void> {
  for (const name of ['HEAD', 'config']) {
    if (await isPipeAt(join(gitFolder, name))) throw pipeInGitFolder(name);
  }
}

/** A Git folder can name another as the place of its objects and refs. Ours is never to write there. */
async function assertOwnCommonDirectory(project: string, args: readonly string[]): Promise<void> {
  const own = join(project, '.git');
  if (await existsAt(join(own, 'commondir'))) throw foreignCommonDirectory();
  if (args[0] !== '-C') return;

  // A Git folder also names its checkouts, and any other repository may lie there.
  const checkout = resolve(project, args[1]!);
  const git = join(checkout, '.git');
  if (!(await existsAt(git))) return; // so Git finds no repository either
  const named = /^gitdir: (.*)$/m.exec((await textAt(git)) ?? '')?.[1] ?? '.git';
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
