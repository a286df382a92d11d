// Whether a project folder has a repository that can keep its revisions, and how it gets one.

import { chmod, lstat, mkdir, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { qivPathPolicy } from '@zorlen/filesystem';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { projectIdentityPath } from '@zorlen/project';
import { RevisionPortError } from '../contract/errors.ts';
import type { InitStoreOptions } from '../contract/port.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import {
  firstIgnoreContent,
  generatedIgnoreContent,
  hasGeneratedBlock,
  installedFolders,
} from '../large-objects/generated-blocks.ts';
import { existsAt, realPathOf, textAt } from './files.ts';
import { findOddFile, hasLinkedHooks, pipeInGitFolder } from './odd-files.ts';
import { recordsOf, textOf } from './output.ts';
import { foreignOwnerIn } from './refusals.ts';
import { isRepositorysOwn, isSwitchedOn, settingIn } from './settings.ts';
import type { GitStore } from './store.ts';
import { isEndless, tooManyFiles } from './tree-sizes.ts';

export interface StoreState {
  /** The folder is the top of its own repository. */
  readonly owned: boolean;
  /** The person made the repository, and it records revisions now. */
  readonly adopted: boolean;
  /** The person's own Git needs the filters of large files, as the attributes name them. */
  readonly needsFilters: boolean;
}

const initialBranch = 'main';

export type StoreSetup = ReturnType<typeof createStoreSetup>;

export function createStoreSetup(
  store: GitStore,
  hooks: {
    readonly forgetSettings: () => void;
    readonly refreshIndex: () => Promise<void>;
  },
) {
  const { repositoryPath, gitFolder } = store;
  let opened: Promise<StoreState> | undefined;

  const openState = (): Promise<StoreState> => {
    opened ??= readState(store).catch((error: unknown) => {
      opened = undefined;
      throw error;
    });
    return opened;
  };

  return {
    openState,

    async initStore({
      createSetupFiles = true,
      additionalIgnores = [],
    }: InitStoreOptions = {}): Promise<void> {
      const { owned, adopted, needsFilters } = await openState();
      if (owned && (await isEndless(store, 'HEAD'))) {
        throw unusable(`its latest revision has ${tooManyFiles}.`);
      }
      if (adopted) await assertAdoptable(store);
      if (!owned) {
        if (createSetupFiles) {
          await createFile(
            join(repositoryPath, '.gitignore'),
            firstIgnoreContent(undefined, additionalIgnores),
          );
        }
        await store.output(['init', '--quiet', `--initial-branch=${initialBranch}`]);
        opened = undefined;
        hooks.forgetSettings();
      } else if (await forgetModes(store)) hooks.forgetSettings();
      const exclude = join(gitFolder, 'info', 'exclude');
      const existing = await textAt(exclude);
      // Whoever opens a clone gets an id for the folder, and no branch may change by that.
      const ownIgnores = adopted ? [`/${projectIdentityPath}`] : [];
      const installed = owned && !adopted ? await installedIgnores(store, existing) : [];
      const wanted = generatedIgnoreContent(existing, [
        ...ownIgnores,
        ...installed,
        ...additionalIgnores,
      ]);
      if (wanted !== existing) {
        await mkdir(dirname(exclude), { recursive: true });
        await writeFileAtomic(exclude, wanted);
      }
      // Git LFS takes ten times as long as any other command here, and says nothing of the index.
      await Promise.all([needsFilters && installLargeObjectFilters(store), hooks.refreshIndex()]);
    },
  };
}

/**
 * Git never makes its settings executable. Where they are, the project was copied over a disk that calls everything so, as one
 * with exFAT does, and each file would be saved anew for its mode alone.
 */
async function forgetModes(store: GitStore): Promise<boolean> {
  const path = join(store.gitFolder, 'config');
  const mode = (await lstat(path).catch(() => undefined))?.mode ?? 0;
  if (!(mode & 0o111) || isSwitchedOn(await store.settings(), 'core.filemode') === false) {
    return false;
  }
  const { exitCode } = await store.run(['config', '--local', 'core.fileMode', 'false']);
  if (exitCode !== 0) return false; // as where the settings are locked
  // From now on, the person's own choice holds. Some disks refuse this.
  await chmod(path, mode & 0o666).catch(() => undefined);
  return true;
}

/**
 * Projects that earlier versions began don't leave out installed packages by their ignore file. They do from now on, unless their
 * history has some.
 */
async function installedIgnores(store: GitStore, exclude = ''): Promise<string[]> {
  const lines = installedFolders.map((folder) => `/${folder}/`);
  const ignores = await textAt(join(store.repositoryPath, '.gitignore'));
  if (ignores?.includes(lines[0]!)) return [];
  if (lines.every((line) => exclude.split('\n').includes(line))) return lines;
  const log = ['log', '--all', '--full-history', '--max-count=1', '--format=%H'];
  const search = [...log, '--no-show-signature', '--', ...installedFolders];
  const { exitCode, stdout } = await store.run(search);
  return exitCode === 0 && stdout.length === 0 ? lines : [];
}

async function readState(store: GitStore): Promise<StoreState> {
  const owned = await ownsStore(store);
  const [isBegunHere, hasLargeFiles] = await Promise.all(
    ['.gitignore', attributesFileName].map(async (name) =>
      hasGeneratedBlock(await textAt(join(store.repositoryPath, name))),
    ),
  );
  // Only projects that began here have our lines in their ignore file. Attributes get some with the first large file.
  const adopted = owned && !isBegunHere;
  return { owned, adopted, needsFilters: !adopted || hasLargeFiles === true };
}

async function ownsStore(store: GitStore): Promise<boolean> {
  const git = await lstat(store.gitFolder).catch(() => undefined);
  if (git && !git.isDirectory()) {
    throw new RevisionPortError('INVALID_REPOSITORY', await whereHistoryIs(store.gitFolder));
  }
  const odd = git && (await findOddFile(store.gitFolder));
  if (odd?.kind === 'link') throw unusable(`its .git/${odd.path} is a link to another place.`);
  if (odd) throw pipeInGitFolder(odd.path);
  const { stdout, stderr } = await store.run([
    'rev-parse',
    '--is-bare-repository',
    '--show-toplevel', // which a bare one refuses
  ]);
  const [isBare, ...topLines] = stdout.toString().replace(/\n$/, '').split('\n');
  if (isBare === 'true') {
    throw new RevisionPortError(
      'INVALID_REPOSITORY',
      'The project path is a bare repository; a revision store needs a work tree.',
    );
  }
  const top = topLines.join('\n'); // names of folders may have line breaks
  if (top && (await realPathOf(top)) === (await realPathOf(store.repositoryPath))) return true;
  const foreign = foreignOwnerIn(stderr);
  if (foreign !== undefined) throw new RevisionPortError('INVALID_REPOSITORY', foreign);
  // "git init" would take over what belongs to somebody else, or what has to be repaired first.
  if (await existsAt(join(store.gitFolder, 'HEAD'))) {
    throw unusable(
      top
        ? 'its settings name another folder for its files.'
        : `Git does not open it. ${stderr.trim()}`,
    );
  }
  return false;
}

/** What stands in place of a Git folder leads to that of another folder. */
async function whereHistoryIs(pointer: string): Promise<string> {
  const named = /^gitdir: (.*)$/m.exec((await textAt(pointer)) ?? '')?.[1];
  const place = named === undefined ? await realPathOf(pointer) : resolve(dirname(pointer), named);
  const folder = /^(.+)[/\\]\.git(?:[/\\](?:worktrees|modules)[/\\].*)?$/s.exec(place)?.[1];
  return folder === undefined || place === pointer
    ? 'The history of this folder is kept in another one, so Qiv can’t save it here. Open a folder with a repository of its own.'
    : `The history of this folder is kept in ${folder}, so Qiv can’t save it here. Open that folder instead.`;
}

/** Git can hold what a revision can't, and what would be lost when it was saved. */
async function assertAdoptable(store: GitStore): Promise<void> {
  if (!(await store.textIfAny(['rev-parse', '--verify', '--quiet', 'HEAD^{commit}']))) return;
  const listing = await store.output(['ls-tree', '-r', '-z', '--full-tree', 'HEAD']);
  for (const record of recordsOf(listing)) {
    const path = textOf(record.subarray(record.indexOf('\t') + 1));
    if (!qivPathPolicy.classify(path).versioned) {
      throw unusable(`${path} is a path Qiv reserves for its own records.`);
    }
  }
}

function unusable(reason: string): RevisionPortError {
  return new RevisionPortError(
    'INVALID_REPOSITORY',
    `Qiv cannot record revisions in this repository: ${reason}`,
  );
}

/** With these filters, the person's own Git works with large objects too, and uploads them when it pushes. */
export async function installLargeObjectFilters(store: GitStore): Promise<void> {
  const hasForeignHooks = await hasLinkedHooks(store.gitFolder);
  const own = (await store.settings()).filter(isRepositorysOwn);
  const hasHook = hasForeignHooks || (await existsAt(join(store.gitFolder, 'hooks', 'pre-push')));
  const isInstalled = settingIn(own, 'filter.lfs.process') !== undefined && hasHook;
  if (isInstalled) return; // Git LFS takes its time to find that out
  const withoutHooks = hasForeignHooks ? ['--skip-repo'] : [];
  // It writes hooks where Git is told to look for them, so it has to run without the pin.
  const command = ['-c', 'core.hooksPath=.git/hooks', 'lfs', 'install', '--local'];
  await store.run([...command, ...withoutHooks]);
}

async function createFile(path: string, text: string): Promise<void> {
  await writeFile(path, text, { flag: 'wx' }).catch((error: unknown) => {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  });
}
