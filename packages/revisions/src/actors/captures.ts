import { fileNameOf, parentPathOf } from '@zorlen/core';
import { qivPathPolicy } from '@zorlen/filesystem';
import type { FileSystemProvider } from '@zorlen/types';
import { captureRevisionTree } from '../capture/capture.ts';
import { ChangeSetMismatchError } from '../capture/listing.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import type { Recording } from './recording.ts';

/** What is known of a checkout since its last capture. */
export interface CaptureMemo {
  readonly tree: ImmutableRevisionTree;
  /** What Git leaves out. Folders end in "/". */
  readonly ignored: ReadonlySet<string>;
  readonly context: string | undefined;
  /** What the head tracks is never ignored. */
  head: string | undefined;
}

export interface CapturesOptions {
  readonly port: Pick<RevisionPort, 'ignoredPaths' | 'ignoreContext'>;
  readonly recording: Recording;
  readonly filesOf: (place: CheckoutPlace) => FileSystemProvider;
}

/** For more paths, as after the install of a package, one look at the whole folder is faster. */
const mostAskedPaths = 500;

export type Captures = ReturnType<typeof createCaptures>;

/** Captures checkouts, each over its last capture. */
export function createCaptures({ port, recording, filesOf }: CapturesOptions) {
  const memos = new Map<string, CaptureMemo>();

  return {
    /** Without changed paths, every file is looked at. */
    async capture(
      place: CheckoutPlace,
      changedPaths?: readonly string[],
      signal?: AbortSignal,
    ): Promise<ImmutableRevisionTree> {
      const root = place.kind === 'live' ? undefined : place.root;
      const head = place.baseRevisionId;
      const context = await port.ignoreContext(root);
      const memo = memos.get(place.id);
      const take = async (ignored: ReadonlySet<string>, paths?: readonly string[]) => {
        const tree = await captureRevisionTree(filesOf(place), {
          exclude: (path) => !qivPathPolicy.classify(path).versioned || coversPath(ignored, path),
          previous: memo?.tree,
          changedPaths: paths,
          largeFiles: recording.largeFilesOver(head),
          signal,
        });
        memos.set(place.id, { tree, ignored, context, head });
        return tree;
      };

      const isSameRules = memo && memo.context === context && memo.head === head;
      // Only new files can be ignored ones.
      const fresh = changedPaths?.filter((path) => !memo?.tree.has(path)) ?? [];
      const isSmall = changedPaths && fresh.length <= mostAskedPaths;
      if (isSameRules && isSmall && !changedPaths.some(isIgnoreRules)) {
        const found = fresh.length > 0 ? await port.ignoredPaths(root, fresh) : [];
        try {
          return await take(new Set([...memo.ignored, ...found]), changedPaths);
        } catch (error) {
          if (!(error instanceof ChangeSetMismatchError)) throw error;
        }
      }
      return take(new Set(await port.ignoredPaths(root)));
    },

    /** The head now is a revision of the last captured files, so it tracks what they have. */
    headSaved(checkoutId: string, head: string): void {
      const memo = memos.get(checkoutId);
      if (memo) memo.head = head;
    },

    /** What the last capture of the checkout found. */
    last: (checkoutId: string): Readonly<CaptureMemo> | undefined => memos.get(checkoutId),

    forget(checkoutId: string): void {
      memos.delete(checkoutId);
    },
  };
}

function isIgnoreRules(path: string): boolean {
  return fileNameOf(path).toLowerCase() === '.gitignore';
}

/** Whether the path or a folder above it is listed. */
export function coversPath(ignored: ReadonlySet<string>, path: string): boolean {
  if (ignored.size === 0) return false;
  if (ignored.has(path)) return true;
  for (let folder = path; folder !== ''; folder = parentPathOf(folder)) {
    if (ignored.has(`${folder}/`)) return true;
  }
  return false;
}
