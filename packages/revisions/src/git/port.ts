/*
 * Puts together one object that answers for the revisions of a project folder. Its parts are made
 * on the same store, and some also share the large object store, the index refresh and a few
 * answers remembered in closures. Most methods come straight from the parts by spreading; those
 * written out here join several parts or put a step before one. Setting up the store clears the
 * remembered settings, so that later questions read them again.
 */
import { join } from 'node:path';
import type { LargeFileKeepers, RevisionPort, RevisionPortDescription } from '../contract/port.ts';
import type { ProjectDecisions } from '@zorlen/types';
import { largeObjectsFolder, openLargeObjectStore } from '../large-objects/store.ts';
import { createCheckouts, type CheckoutsOptions } from './checkouts.ts';
import { existsAt, textAt } from './files.ts';
import { recentObjectsHook } from './folder-remotes.ts';
import { createContentStore } from './contents.ts';
import { createIgnoreListing } from './ignored.ts';
import { createIndexRefresh } from './indexes.ts';
import { createLargeObjectTransfer, type TransferOptions } from './large-object-transfer.ts';
import { personsFile } from './persons-files.ts';
import { createHistoryQueries } from './queries.ts';
import { createRefs } from './refs.ts';
import { createRemotes } from './remotes.ts';
import { createRevisionStore } from './revisions.ts';
import { isRepositorysOwn, isSwitchedOn } from './settings.ts';
import { createStoreSetup, installLargeObjectFilters } from './setup.ts';
import { openGitStore, type GitStoreOptions } from './store.ts';
import { createSubmoduleLooks } from './submodules.ts';
import { textSettingsIn } from './text-settings.ts';
import { createTransport } from './transport.ts';
import { createVersionTags } from './version-tags.ts';

/**
 * The whole object also goes to `openGitStore`, so what the store needs is given here as well.
 */
export interface RevisionPortOptions extends GitStoreOptions {
  /** Keeps which remotes the person has connected. Without it, none can be. */
  readonly decisions?: ProjectDecisions | undefined;
  /** Without it, branches can't have folders of their own. */
  readonly checkouts?: CheckoutsOptions;
  /** Signs the person in at remotes where their own Git can't. */
  readonly authorizationFor?: TransferOptions['authorizationFor'];
}

/** The revisions of one project folder, kept by the `git` on this computer. Make one port for a folder. */
export function createNativeGitRevisionPort(options: RevisionPortOptions): RevisionPort {
  const store = openGitStore(options);
  const largeObjects = openLargeObjectStore(largeObjectsFolder(store.gitFolder));
  const indexes = createIndexRefresh(store);

  // Undefined stands for not asked yet. `??=` keeps a remembered false, so the settings are read
  // again only after `forgetSettings` has cleared this.
  let foldsCase: boolean | undefined;
  const ignoresCase = async () => {
    foldsCase ??= isSwitchedOn(await store.settings(), 'core.ignorecase') === true;
    return foldsCase;
  };

  let lacksLinks: boolean | undefined;
  const hasNoLinks = async () => {
    // Compared with false, where `core.ignorecase` is compared with true: only a clear no counts
    // as lacking links, and any other answer leaves them in use.
    lacksLinks ??= isSwitchedOn(await store.settings(), 'core.symlinks') === false;
    return lacksLinks;
  };

  let lacksModes: boolean | undefined;
  const hasNoModes = async () => {
    lacksModes ??= isSwitchedOn(await store.settings(), 'core.filemode') === false;
    return lacksModes;
  };

  // Set before the first wait in `onLargeObjects`, so that a second call in the meantime doesn't
  // install the filters again.
  let hasFilters = false;
  const onLargeObjects = async () => {
    if (hasFilters) return;
    hasFilters = true;
    // In a repository that the person made, they may have installed the filters themselves.
    const hook = join(store.gitFolder, 'hooks', 'pre-push');
    if (!(await existsAt(hook))) await installLargeObjectFilters(store);
  };

  const { initStore, openState } = createStoreSetup(store, {
    forgetSettings: () => {
      foldsCase = undefined;
      lacksLinks = undefined;
      lacksModes = undefined;
    },
    refreshIndex: indexes.refreshProject,
  });
  const refs = createRefs(store, indexes);
  const remotes = createRemotes(store, options.decisions);
  const transfer = createLargeObjectTransfer({
    store,
    largeObjects,
    listRemotes: remotes.listRemotes,
    authorizationFor: options.authorizationFor,
  });

  /** A Git LFS that is installed meanwhile counts from the next start on. */
  let keepers: Promise<LargeFileKeepers> | undefined;
  // `git lfs version` fails where Git LFS isn't installed, so the exit code is enough and the
  // printed version is ignored.
  const readKeepers = async (): Promise<LargeFileKeepers> => {
    const { exitCode } = await store.run(['lfs', 'version']);
    return { hasGitLfs: exitCode === 0, isAdopted: (await openState()).adopted };
  };
  // The promise is kept and not its result, so callers that come at the same time share one run of
  // Git.
  const largeFileKeepers = () =>
    (keepers ??= readKeepers().catch((error: unknown) => {
      // A failure isn't remembered. Whoever waits now gets the error, and the next call tries
      // again.
      keepers = undefined;
      throw error;
    }));

  const contents = createContentStore(store, largeObjects);

  let version: string | undefined;

  // `takeCheckoutsAlong` is taken out here so that spreading `checkouts` below doesn't make it a
  // method of the port. Only `initStore` calls it, once the store is set up.
  const { takeCheckoutsAlong, ...checkouts } = createCheckouts(store, options.checkouts);

  // Where two spread parts have a member of the same name, the later one wins without a word, so
  // the order matters as soon as names meet.
  return {
    async initStore(setup) {
      await initStore(setup);
      await takeCheckoutsAlong();
    },
    // Tidying may have Git run the program that `recentObjectsHook` names. If the repository's own
    // settings name one, nothing is tidied; otherwise `--auto` leaves it to Git whether there is
    // enough to do.
    async tidyStore() {
      const settings = await store.settings();
      const wouldRunProgram = settings.some(
        (one) => isRepositorysOwn(one) && one.name === recentObjectsHook,
      );
      if (!wouldRunProgram) await store.output(['maintenance', 'run', '--auto', '--quiet']);
    },
    // Spreading false adds nothing, so `ignoreCase`, `lacksLinks` and `lacksModes` are either true
    // or absent. The version loses its prefix: "git version 2.50.0" becomes "2.50.0".
    async describe(): Promise<RevisionPortDescription> {
      version ??= await store.text(['--version']); // of a Git that is updated meanwhile, from the next start on
      return {
        engine: 'native-git',
        version: version.replace(/^git version /, ''),
        objectFormat: await store.format(),
        changeIds: true,
        conflictsAsValues: true,
        transports: true,
        nWayMerge: false,
        checkouts: options.checkouts !== undefined,
        largeObjects: true,
        ...((await ignoresCase()) && { ignoreCase: true }),
        ...((await hasNoLinks()) && { lacksLinks: true }),
        ...((await hasNoModes()) && { lacksModes: true }),
        keepsLargeObjectFiles: true,
      };
    },
    ...contents,
    ...createRevisionStore({
      store,
      largeObjects,
      readContents: contents.readContents,
      transfer,
      ignoresCase,
      largeFileKeepers,
      onLargeObjects,
    }),
    largeFileKeepers,
    storeLargeObject: largeObjects.add,
    readLargeObject: largeObjects.read,
    copyLargeObject: largeObjects.copyTo,
    async fetchLargeObjectsByOid(pointers, fetchOptions) {
      await onLargeObjects(); // or the person's own Git would take the files for changed ones
      await transfer.fetchLargeObjectsByOid(pointers, fetchOptions);
    },
    noteFilledFiles: indexes.lookAgain,
    noteEarlierFiles: indexes.assumeUnchanged,
    ...refs,
    ...createVersionTags(store),
    ...createHistoryQueries(store, refs.listRefs),
    ...checkouts,
    ...createIgnoreListing(store, ignoresCase),
    ...createSubmoduleLooks(store),
    // A missing file gives an empty text for either place, and so does a person without an
    // attributes file, so callers needn't tell these cases apart.
    async attributesBeside() {
      const persons = await personsFile(store, 'attributes');
      return {
        repository: (await textAt(join(store.gitFolder, 'info', 'attributes'))) ?? '',
        persons: (persons !== undefined && (await textAt(persons))) || '',
      };
    },
    textSettings: async () => textSettingsIn(await store.settings()),
    ...remotes,
    ...createTransport({
      store,
      largeObjects,
      transfer,
      listRemotes: remotes.listRemotes,
      authorizationFor: options.authorizationFor,
    }),
  };
}
