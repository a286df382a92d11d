import { after } from '@zorlen/core';
import { mayBePlaceholderSize, placeholdersAmong } from '@zorlen/filesystem';
import { parseProjectManifestBytes, projectManifestPath } from '@zorlen/project';
import type { FileSystemProvider } from '@zorlen/types';
import type { Adoption } from '../actors/adoption.ts';
import type { Captures } from '../actors/captures.ts';
import type { Fences } from '../actors/fences.ts';
import { placeOf } from '../actors/places.ts';
import type { TreeWrites } from '../actors/tree-writes.ts';
import type { RevisionStatus } from '../channel/status.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree, RevisionFile } from '../contract/tree.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import { createLargeObjectFill, type LargeObjectFill } from '../large-objects/fill.ts';
import { placeholdersIn, type PlaceholderWriter } from '../large-objects/placeholders.ts';

export interface LargeFilesOptions {
  readonly port: Pick<
    RevisionPort,
    'describe' | 'fetchLargeObjectsByOid' | 'listTree' | 'listWorktrees' | 'noteFilledFiles'
  >;
  readonly adoption: Pick<Adoption, 'countIn'>;
  readonly captures: Captures;
  readonly treeWrites: Pick<TreeWrites, 'repair'>;
  readonly withFence: Fences;
  readonly filesOf: (place: CheckoutPlace) => FileSystemProvider;
  readonly writerOf: (place: CheckoutPlace) => PlaceholderWriter;
  readonly warn: (message: string, error: unknown) => void;
  /** Called when pages are to hear how far the files are. */
  readonly changed: () => void;
}

/** What the history itself has of files that belong beside it. */
interface HistoricFiles {
  readonly head: string;
  readonly attributes: RevisionFile | undefined;
  readonly count: number;
}

/** Thousands of small files may arrive within a second. */
const tellingMilliseconds = 200;

/** Brings the bytes of large files that the checkouts of a project lack. */
export function createLargeFiles(options: LargeFilesOptions) {
  const { port, captures, treeWrites, withFence, filesOf, writerOf, warn } = options;
  const fills = new Map<string, { readonly root: string; readonly fill: LargeObjectFill }>();
  const looks = new Map<string, Promise<void>>();
  const historic = new Map<string, HistoricFiles>();
  /** Each save has its files looked at several times. */
  const lastFound = new WeakMap<ImmutableRevisionTree, ReturnType<typeof placeholdersIn>>();
  let isClosed = false;
  let isTelling = false;
  const changed = () => {
    if (isTelling || isClosed) return;
    isTelling = true;
    after(tellingMilliseconds, () => {
      isTelling = false;
      if (!isClosed) options.changed();
    });
  };

  const fillOf = (place: CheckoutPlace): LargeObjectFill => {
    const { id: checkoutId, root } = place;
    const open = () => ({
      root,
      fill: createLargeObjectFill({
        port,
        changed,
        withFence: (operation) =>
          withFence(checkoutId, async (fence) => {
            await treeWrites.repair(fence, await placeOf(port, checkoutId));
            await operation();
          }),
        filled: (placeholders) =>
          port.noteFilledFiles(
            place.kind === 'live' ? undefined : root,
            new Map(Array.from(placeholders, ([path, { content }]) => [path, content])),
          ),
        put: (path, { content, object }) => writerOf(place).fillPlaceholder(path, content, object),
      }),
    });
    return fills.getOrInsertComputed(checkoutId, open).fill;
  };

  /** A listing of a large project takes a while, so it is asked for only when the answer may be another. */
  const lookIntoHistory = async ({ id, baseRevisionId: head }: CheckoutPlace): Promise<void> => {
    if (head === undefined) return;
    const tree = captures.last(id)?.tree;
    const attributes = tree?.file(attributesFileName);
    const before = historic.get(id);
    const isSame = before?.attributes === attributes;
    if (before && isSame && (before.head === head || before.count === 0)) return;
    const count = await options.adoption.countIn(head, tree);
    historic.set(id, { head, attributes, count });
    if (count !== (before?.count ?? 0)) changed();
  };

  const look = async (checkoutId: string): Promise<void> => {
    const place = (await port.listWorktrees()).find(({ id }) => id === checkoutId);
    if (!place) return; // its folder was deleted
    await lookIntoHistory(place);
    const tree = captures.last(checkoutId)?.tree ?? (await captureIfNeeded(place));
    if (isClosed || (!tree && !fills.has(checkoutId))) return;
    const { ignoreCase = false } = await port.describe();
    const placeholders = tree
      ? lastFound.getOrInsertComputed(tree, () => placeholdersIn(tree, { ignoreCase }))
      : new Map<string, never>();
    if (placeholders.size === 0 && !fills.has(checkoutId)) return;
    const fill = fillOf(place);
    fill.expect(placeholders);
    if (tree) fill.hurry(mainFilesOf(tree));
  };

  /** After a restart, the files needn't be read to know that none has changed. Most projects miss no bytes either. */
  const captureIfNeeded = async (
    place: CheckoutPlace,
  ): Promise<ImmutableRevisionTree | undefined> => {
    if (place.baseRevisionId === undefined) return undefined;
    const recorded = await port.listTree(place.baseRevisionId);
    const small = recorded.filter(({ size }) => mayBePlaceholderSize(size));
    const paths = small.map(({ path }) => path);
    if ((await placeholdersAmong(filesOf(place), paths)).length === 0) return undefined;
    return withFence(place.id, async (fence) => {
      await treeWrites.repair(fence, place);
      return captures.capture(await placeOf(port, place.id));
    });
  };

  return {
    /** Looks again which files lack their bytes. */
    look(checkoutId: string): void {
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
    },

    /** Somebody waits for these files. */
    hurry(root: string, paths: readonly string[]): void {
      fills
        .values()
        .find((one) => one.root === root)
        ?.fill.hurry(paths);
    },

    /** Asks again for what failed. */
    retry: () => fills.values().forEach(({ fill }) => fill.retry()),

    statusOf(checkoutId = ''): Pick<RevisionStatus, 'largeFiles' | 'largeFilesInHistory'> {
      const progress = fills.get(checkoutId)?.fill.progress;
      const count = historic.get(checkoutId)?.count ?? 0;
      return {
        ...(progress && { largeFiles: progress }),
        ...(count > 0 && { largeFilesInHistory: count }),
      };
    },

    async close(): Promise<void> {
      isClosed = true;
      await Promise.all(looks.values());
      await Promise.all(fills.values().map(({ fill }) => fill.close()));
    },
  };
}

/** The model that the project opens with. */
function mainFilesOf(tree: ImmutableRevisionTree): string[] {
  const bytes = tree.get(projectManifestPath);
  const manifest = bytes && parseProjectManifestBytes(bytes);
  return manifest?.success && manifest.data.assets ? [manifest.data.assets.main.entryPath] : [];
}
