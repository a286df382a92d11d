/*
 * Finds the files of a checkout that are still placeholders and gets their bytes written in place.
 * A changed checkout status queues a look, which takes the last captured tree, or captures one if
 * the unread files contain placeholders, and hands what it finds to the fill of that checkout.
 * Beside this, a look counts large files that the history itself holds and lets `unsentFiles` look
 * at the same tree. Fills, looks and counts are kept by checkout id and read by `statusOf`, while
 * `progress` tells listeners when to ask it again. `close` has to let the looks end before it
 * closes the fills, because a running look may still reach one.
 */
import { after, fileNameOf, Topic } from '@zorlen/core';
import { mayBePlaceholderSize, placeholdersAmong } from '@zorlen/filesystem';
import { parseProjectManifestBytes, projectManifestPath } from '@zorlen/project';
import type { FileSystemProvider } from '@zorlen/types';
import type { Adoption } from '../actors/adoption.ts';
import type { Fences } from '../actors/fences.ts';
import { otherComputerWith } from '../actors/file-origins.ts';
import type { Operations } from '../actors/operations.ts';
import type { TreeWrites } from '../actors/tree-writes.ts';
import type { RevisionStatus } from '../channel/status.ts';
import { NoLargeObjectsError, RevisionPortError } from '../contract/errors.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree, RevisionFile } from '../contract/tree.ts';
import { attributesFileName, type AttributesFiles } from '../large-objects/attributes.ts';
import { createLargeObjectFill, type LargeObjectFill } from '../large-objects/fill.ts';
import { placeholdersIn, type PlaceholderWriter } from '../large-objects/placeholders.ts';
import { attributesIn } from '../large-objects/policy.ts';
import type { Captures } from '../saving/captures.ts';
import type { Comparisons } from '../saving/comparisons.ts';
import type { EarlierFiles } from '../saving/earlier-files.ts';
import { placeOf, rootOf } from '../saving/places.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import { wordsOfLargeFiles } from '../workflows/sync-failures.ts';
import { createUnsentFiles } from './unsent-files.ts';

export interface LargeFilesOptions {
  readonly project: Pick<RunningProject, 'facts'>;
  readonly port: Pick<
    RevisionPort,
    | 'agreeToLargeObjectsFrom'
    | 'describe'
    | 'fetchLargeObjectsByOid'
    | 'largeFileKeepers'
    | 'listRemotes'
    | 'listTree'
    | 'listWorktrees'
    | 'noteFilledFiles'
    | 'readRevision'
  >;
  readonly operations: Pick<Operations, 'allEntries'>;
  readonly adoption: Pick<Adoption, 'countIn'>;
  readonly captures: Captures;
  readonly earlierFiles: Pick<EarlierFiles, 'arrived' | 'digestOf'>;
  readonly comparisons: Pick<Comparisons, 'takeUnread'>;
  readonly treeWrites: Pick<TreeWrites, 'repair'>;
  readonly withFence: Fences;
  readonly filesOf: (place: CheckoutPlace) => FileSystemProvider;
  readonly writerOf: (place: CheckoutPlace) => PlaceholderWriter;
  readonly warn: (message: string, error: unknown) => void;
}

/** What the history itself has of files that belong beside it. */
interface HistoricFiles {
  /**
   * The revision and the attributes file for which `count` was taken. `lookIntoHistory` compares
   * both to decide whether the count still holds.
   */
  readonly head: string;
  readonly attributes: RevisionFile | undefined;
  readonly count: number;
}

interface FilesOfFolder {
  readonly paths: readonly string[];
  /** Those of its attributes files. */
  readonly texts: AttributesFiles;
}

/** Thousands of small files may arrive within a second. */
const tellingMilliseconds = 200;

export type LargeFiles = ReturnType<typeof createLargeFiles>;

/** Brings the bytes of large files that the checkouts of a project lack. */
export function createLargeFiles(options: LargeFilesOptions) {
  const { port, captures, earlierFiles, treeWrites, withFence } = options;
  const { filesOf, writerOf, warn } = options;
  // The root is kept beside the fill because `hurry` is asked by folder, whereas everything else
  // here finds a fill by checkout id.
  const fills = new Map<string, { readonly root: string; readonly fill: LargeObjectFill }>();
  // The last look queued for a checkout. The next one waits for it, so two looks at one checkout
  // do not overlap.
  const looks = new Map<string, Promise<void>>();
  const historic = new Map<string, HistoricFiles>();
  /** Each save has its files looked at several times. */
  const lastFound = new WeakMap<ImmutableRevisionTree, ReturnType<typeof placeholdersIn>>();
  let isClosed = false;
  let isTelling = false;
  const progress = new Topic<void>({ name: 'progress of large files' });
  // The first call starts a delay, and further calls are absorbed until it ends: calls after 0, 50
  // and 150 milliseconds lead to one emit at about 200. The flag is cleared before the emit, so a
  // change that a listener causes starts a new delay.
  const changed = () => {
    if (isTelling || isClosed) return;
    isTelling = true;
    after(tellingMilliseconds, () => {
      isTelling = false;
      if (!isClosed) progress.emit();
    });
  };

  const unsentFiles = createUnsentFiles({ port, changed });

  /** People know a file by its name, and the computer that has it. */
  const withOrigin = async (checkoutId: string, error: unknown): Promise<unknown> => {
    const { tree, head } = captures.last(checkoutId) ?? {};
    if (!(error instanceof NoLargeObjectsError) || !tree || head === undefined) return error;
    const { remote, missing, code } = error;
    // The error knows objects, not paths. Matching by oid also finds several paths that share one
    // object.
    const oids = new Set(missing.map(({ oid }) => oid));
    const placeholders = placeholdersIn(tree, await port.describe());
    const lacking = [...placeholders].filter(([, { object }]) => oids.has(object.oid));
    const paths = lacking.map(([path]) => path).toSorted();
    // The missing objects may belong to no file of the last capture. Then there is no name to
    // tell, and the error goes on as it came.
    if (paths.length === 0) return error;
    // One computer is looked up, by the first path in sorted order, and it stands for all the
    // paths in the message.
    const computer = await otherComputerWith(options, paths[0]!, head);
    return new RevisionPortError(code, wordsOfLargeFiles({ remote, paths, computer }), {
      cause: error,
    });
  };

  // Gives a checkout one fill, made when it is first needed. Later calls return that same fill,
  // whose callbacks go on using the place of the first call.
  const fillOf = (place: CheckoutPlace): LargeObjectFill => {
    const { id: checkoutId, root } = place;
    const fetchLargeObjectsByOid: RevisionPort['fetchLargeObjectsByOid'] = (objects, settings) =>
      port.fetchLargeObjectsByOid(objects, settings).catch(async (error: unknown) => {
        throw await withOrigin(checkoutId, error);
      });
    const open = () => ({
      root,
      fill: createLargeObjectFill({
        port: { fetchLargeObjectsByOid },
        changed,
        // What the fill does under the fence comes after a repair of the tree, and the place is
        // asked for anew once the fence is held, since it may have changed while waiting.
        withFence: (operation) =>
          withFence(checkoutId, async (fence) => {
            await treeWrites.repair(fence, await placeOf(port, checkoutId));
            await operation();
          }),
        async filled(placeholders) {
          await earlierFiles.arrived(checkoutId, new Set(placeholders.keys()));
          await port.noteFilledFiles(
            rootOf(place),
            new Map(Array.from(placeholders, ([path, { content }]) => [path, content])),
          );
        },
        async put(path, { content, object, onDisk }) {
          // The writer is told which content should lie at the path now. If the fill passes
          // something found on disk, its digest counts, otherwise the content that the tree
          // recorded.
          const lying = onDisk ? await earlierFiles.digestOf(onDisk) : content;
          return writerOf(place).fillPlaceholder(path, lying, object);
        },
      }),
    });
    return fills.getOrInsertComputed(checkoutId, open).fill;
  };

  /** Nobody else changes what the history has, so it is asked only when the answer may be another. */
  const lookIntoHistory = async (
    { id, baseRevisionId: head }: CheckoutPlace,
    attributes: RevisionFile | undefined,
    files: () => Promise<FilesOfFolder> | FilesOfFolder,
  ): Promise<void> => {
    if (head === undefined) return;
    const before = historic.get(id);
    // Compared by identity, so an attributes file that comes as another object leads to a new
    // count even if its text is equal.
    const isSame = before?.attributes === attributes;
    // With the same attributes, a count of 0 holds for later heads too, while a count of 3 holds
    // just for the head it was taken at. A changed attributes file makes either one void.
    if (before && isSame && (before.head === head || before.count === 0)) return;
    // The list comes from a function so that no tree is walked and no attributes file is read when
    // the earlier count still holds.
    const { paths, texts } = await files();
    const count = await options.adoption.countIn(head, paths, texts);
    historic.set(id, { head, attributes, count });
    // A first count is compared with 0, so a project without such files causes no emit.
    if (count !== (before?.count ?? 0)) changed();
  };

  const look = async (checkoutId: string): Promise<void> => {
    const place = (await port.listWorktrees()).find(({ id }) => id === checkoutId);
    if (!place) return; // its folder was deleted
    // A tree from the last capture saves reading the folder. Otherwise `captureIfNeeded` may give
    // none, either because it has done the two steps below itself or because nothing was left
    // unread.
    const tree = captures.last(checkoutId)?.tree ?? (await captureIfNeeded(place));
    if (tree) {
      await lookIntoHistory(place, tree.file(attributesFileName), () => ({
        paths: Array.from(tree.entries(), ({ path }) => path),
        texts: attributesIn(tree),
      }));
      await unsentFiles.look(checkoutId, tree);
    }
    // The service may have been closed during the waits above. Without a tree it goes on just for
    // a fill that exists already.
    if (isClosed || (!tree && !fills.has(checkoutId))) return;
    const { ignoreCase = false } = await port.describe();
    const placeholders = tree
      ? lastFound.getOrInsertComputed(tree, () => placeholdersIn(tree, { ignoreCase }))
      : new Map<string, never>();
    // No fill is made for a checkout that lacks nothing, but an existing one has to hear that the
    // list is empty now.
    if (placeholders.size === 0 && !fills.has(checkoutId)) return;
    const fill = fillOf(place);
    fill.expect(placeholders);
    // This comes after `expect`, which has told the fill about the placeholders that the main file
    // may be among.
    if (tree) fill.hurry(mainFilesOf(tree));
  };

  /** After a restart, the files needn't be read to know that none has changed. Most projects miss no bytes either. */
  const captureIfNeeded = async (
    place: CheckoutPlace,
  ): Promise<ImmutableRevisionTree | undefined> => {
    const unread = options.comparisons.takeUnread(place.id);
    if (!unread) return undefined; // looked through already, or somebody is about to capture them
    const files = filesOf(place);
    const paths = [...unread.keys()];
    // The sizes are known already, so just the files small enough to be placeholders have to be
    // opened.
    const small = paths.filter((path) => mayBePlaceholderSize(unread.get(path)!.size));
    if ((await placeholdersAmong(files, small)).length === 0) {
      // No tree was captured, so no attributes file can be remembered with the count. If a later
      // capture has one at the root, it differs from undefined and the count is taken again.
      await lookIntoHistory(place, undefined, async () => ({
        paths,
        texts: await attributesAmong(files, paths),
      }));
      await unsentFiles.lookUnread(place, unread);
      return undefined;
    }
    // At least one placeholder lies in the folder, so a whole tree is needed. The repair comes
    // before the capture, or the capture could record a half-written state.
    return withFence(place.id, async (fence) => {
      await treeWrites.repair(fence, place);
      return captures.capture(await placeOf(port, place.id));
    });
  };

  // Puts a look behind the one before it. Failures are caught before the promise is stored, so the
  // wait for an earlier look does not reject and one failed look does not stop the next.
  const lookAgain = (checkoutId: string) => {
    const before = looks.get(checkoutId);
    const looking = async () => {
      await before;
      if (!isClosed) await look(checkoutId);
    };
    const failed = 'The large files of this project could not be looked through.';
    looks.set(
      checkoutId,
      looking().catch((error: unknown) => warn(failed, error)),
    );
  };
  const retry = () => fills.values().forEach(({ fill }) => fill.retry());

  const stopListening = options.project.facts.subscribe((fact) => {
    if (fact.type === 'checkoutStatusChanged') lookAgain(fact.checkoutId);
    if (fact.type === 'remoteConnected') retry();
  });

  return {
    /** Emits when `statusOf` may tell something else. */
    progress,

    /** Somebody waits for these files. */
    hurry(root: string, paths: readonly string[]): void {
      // Does nothing for a folder that has no fill, as when none of its files was found to be a
      // placeholder.
      fills
        .values()
        .find((one) => one.root === root)
        ?.fill.hurry(paths);
    },

    /** Asks again for what is still to come, from now on also the remote with this address. */
    async fetch(from?: string): Promise<void> {
      // The consent comes first, so that the retry can already use this remote. If it fails,
      // nothing is asked again.
      if (from !== undefined) await port.agreeToLargeObjectsFrom(from);
      retry();
    },

    statusOf(checkoutId = ''): Pick<RevisionStatus, 'largeFiles' | 'largeFilesInHistory'> {
      // The progress of a fill goes before what is known of unsent files, which shows when the
      // fill has none to tell.
      const largeFiles = fills.get(checkoutId)?.fill.progress ?? unsentFiles.facetOf(checkoutId);
      const count = historic.get(checkoutId)?.count ?? 0;
      return {
        ...(largeFiles && { largeFiles }),
        ...(count > 0 && { largeFilesInHistory: count }),
      };
    },

    async close(): Promise<void> {
      // The flag is set first, so queued looks that have not begun end without doing anything. The
      // fills are gathered after the looks have ended, which includes one that the last look
      // opened.
      isClosed = true;
      stopListening();
      await Promise.all(looks.values());
      await Promise.all(fills.values().map(({ fill }) => fill.close()));
    },
  };
}

async function attributesAmong(
  files: FileSystemProvider,
  paths: readonly string[],
): Promise<AttributesFiles> {
  // Attributes files may lie in any folder, so the name is compared and not the whole path. One
  // that can't be read makes the whole call fail.
  const found = paths.filter((path) => fileNameOf(path) === attributesFileName);
  const texts = found.map(async (path) => [path, await files.readFile(path, 'utf8')] as const);
  return new Map(await Promise.all(texts));
}

/** The model that the project opens with. */
function mainFilesOf(tree: ImmutableRevisionTree): string[] {
  const bytes = tree.get(projectManifestPath);
  const manifest = bytes && parseProjectManifestBytes(bytes);
  // A missing or invalid manifest, or one without assets, gives an empty list, and then nothing is
  // hurried.
  return manifest?.success && manifest.data.assets ? [manifest.data.assets.main.entryPath] : [];
}
