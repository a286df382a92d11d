// Commands that talk to remotes work in a small repository of Qiv's own. The settings of a project's repository may come
// from somebody else, and there are more ways than anybody can list in which they name programs and other addresses. The
// objects are the project's: Git reads and writes them where they are.

import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import type { Attendance, NamedHead, ObjectFormat, RemoteAddress } from '../contract/port.ts';
import {
  gitEnvironment,
  pinnedConfiguration,
  remoteSettings,
  transports,
  withoutSignIn,
} from './environment.ts';
import { textAt } from './files.ts';
import { settingVariables, withoutHooks, type GitSetting, type SettingPairs } from './settings.ts';

/** A remote, and how a command gets to it. */
export interface RemoteSession extends Attendance {
  readonly address: RemoteAddress;
  /** The value of the header that signs the person in, where their own Git can't. */
  readonly authorization?: string | undefined;
  /** A repository that `withRefs` has lent. */
  readonly folder?: string;
}

/** What the remote is called in commands that take no address. */
export const relayedRemote = 'qiv-relayed';

/** Where a command works, and what it gets to know. */
export interface WorkingPlace {
  readonly folder: string;
  /** The options that it begins with. */
  readonly configuration: readonly string[];
  readonly env: NodeJS.ProcessEnv;
}

export interface RelayOptions {
  /** A folder for this project alone, outside of all projects. Whatever lies there is replaced. */
  readonly directory: string;
  /** The project's own Git folder. */
  readonly gitFolder: string;
  readonly format: () => Promise<ObjectFormat>;
  /** Reads the settings that hold in the project. */
  readonly settings: () => Promise<readonly GitSetting[]>;
}

export type Relay = ReturnType<typeof openRelay>;

export function openRelay({ directory, gitFolder, format, settings }: RelayOptions) {
  const common = join(directory, 'common.git');
  let prepared: Promise<void> | undefined;

  const createRepository = async (folder: string) => {
    await mkdir(join(folder, 'objects'), { recursive: true, mode: 0o700 });
    await mkdir(join(folder, 'refs'));
    await writeFile(join(folder, 'HEAD'), 'ref: refs/heads/none\n');
    await writeFile(join(folder, 'config'), configOf(await format(), join(gitFolder, 'lfs')));
  };

  /** A process that was killed may have left locks. */
  const prepare = async () => {
    await rm(directory, { recursive: true, force: true });
    await createRepository(common);
  };
  const ready = (): Promise<void> => {
    prepared ??= prepare().catch((error: unknown) => {
      prepared = undefined;
      throw error;
    });
    return prepared;
  };

  return {
    async placeFor({
      address,
      authorization,
      folder = common,
      isAsked,
    }: RemoteSession): Promise<WorkingPlace> {
      await ready();
      await copyShallowness(gitFolder, folder);
      const known = await settings();
      const isConditional = known.some(isPersonsCondition);
      return {
        folder,
        configuration: [...pinnedConfiguration, ...untidied, ...withoutFiles],
        env: {
          ...gitEnvironment([folder]),
          ...transports,
          ...(isConditional && { GIT_CONFIG_GLOBAL: join(directory, 'replaced-by-variables') }),
          ...settingVariables([
            ...(isConditional ? personsSettings(known) : []),
            ...withoutHooks(known),
            ...remoteSettings(address, authorization),
            ...(isAsked ? [] : withoutSignIn),
            [`remote.${relayedRemote}.url`, address.url],
            ['remote.lfsdefault', relayedRemote],
          ]),
          GIT_OBJECT_DIRECTORY: join(gitFolder, 'objects'),
        },
      };
    },

    /**
     * Lends a repository that has these refs. By them, a fetch tells the remote what is here already, and knows afterwards
     * which objects are new and have to be looked through.
     */
    async withRefs<Result>(
      refs: readonly NamedHead[],
      use: (folder: string) => Promise<Result>,
    ): Promise<Result> {
      await ready();
      const folder = join(directory, `${randomUuid()}.git`);
      try {
        await createRepository(folder);
        const lines = refs.map(({ name, head }) => `${head} ${name}\n`);
        await writeFile(join(folder, 'packed-refs'), lines.join(''));
        return await use(folder);
      } finally {
        await rm(folder, { recursive: true, force: true });
      }
    },
  };
}

/** These repositories have few refs or none. Git would take the project's objects for waste, and delete them. */
const untidied = ['-c', 'gc.auto=0', '-c', 'maintenance.auto=false'];

/** The person may have told Git to use no repository that lies in a folder without files of its own. */
const withoutFiles = ['-c', 'safe.bareRepository=all'];

/** Git LFS has to find its folder here: given with a command, it would hold for a backup in a folder too. */
function configOf(format: ObjectFormat, largeObjectsFolder: string): string {
  const extensions = format === 'sha1' ? '' : `[extensions]\n\tobjectFormat = ${format}\n`;
  return [
    `[core]\n\trepositoryFormatVersion = ${format === 'sha1' ? 0 : 1}\n\tbare = true\n`,
    extensions,
    `[lfs]\n\tstorage = ${JSON.stringify(largeObjectsFolder)}\n`, // quoted as Git quotes
  ].join('');
}

/** A clone may lack its older commits, and has a list of where it ends. */
async function copyShallowness(gitFolder: string, folder: string): Promise<void> {
  const [wanted, existing] = await Promise.all(
    [gitFolder, folder].map((place) => textAt(join(place, 'shallow'))),
  );
  if (wanted === existing) return;
  if (wanted === undefined) await rm(join(folder, 'shallow'), { force: true });
  else await writeFile(join(folder, 'shallow'), wanted);
}

/** The person's own Git may have other settings in some folders, such as a key for work. */
function isPersonsCondition({ scope, name }: GitSetting): boolean {
  return scope === 'global' && name.startsWith('includeif.');
}

/** All that the person's Git knows in the project's folder, but for what describes a repository. */
function personsSettings(known: readonly GitSetting[]): SettingPairs {
  const isRepositorys =
    /^(?:include\.|includeif\.|extensions\.|core\.(?:bare|worktree)$|lfs\.storage$)/;
  return known
    .filter(({ scope, name }) => scope === 'global' && !isRepositorys.test(name))
    .map(({ name, value }) => [name, value]);
}
