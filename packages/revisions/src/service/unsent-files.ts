import type { LargeFilesFacet } from '../channel/status.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { largeObjectThresholdBytes, mayBePointerSize } from '../large-objects/policy.ts';

export interface UnsentFilesOptions {
  readonly port: Pick<RevisionPort, 'largeFileKeepers' | 'listRemotes' | 'listTree'>;
  /** Called when `facetOf` may tell something else. */
  readonly changed: () => void;
}

interface SizedFile {
  readonly path: string;
  readonly size: number;
}

/**
 * Finds large files that the person's own Git can't send, since this computer has no Git LFS. Git says nothing of it: others get
 * the pointers.
 */
export function createUnsentFiles({ port, changed }: UnsentFilesOptions) {
  const looks = new Map<string, ImmutableRevisionTree>();
  const facets = new Map<string, LargeFilesFacet>();

  const facetFor = async (files: readonly SizedFile[]): Promise<LargeFilesFacet | undefined> => {
    const [first] = files;
    if (!first || (await port.largeFileKeepers()).hasGitLfs) return undefined;
    const isShared = (await port.listRemotes()).some(({ isConnected }) => !isConnected);
    if (!isShared) return undefined; // of a backup, its own words tell
    const totalBytes = files.reduce((sum, { size }) => sum + size, 0);
    const { path } = first;
    return { state: 'unsent', files: files.length, path, totalBytes, arrivedBytes: 0 };
  };
  const tell = async (checkoutId: string, files: readonly SizedFile[]) => {
    const facet = await facetFor(files);
    const hadOne = facets.delete(checkoutId);
    if (facet) facets.set(checkoutId, facet);
    if (facet || hadOne) changed();
  };

  return {
    async look(checkoutId: string, tree: ImmutableRevisionTree): Promise<void> {
      if (looks.get(checkoutId) === tree) return;
      looks.set(checkoutId, tree);
      const files = Array.from(tree.entries()).flatMap(({ path, largeObject }) =>
        largeObject ? { path, size: largeObject.size } : [],
      );
      await tell(checkoutId, files);
    },

    /** After a restart, files that are as the head has them aren't read. Their sizes tell which of them it has as pointers. */
    async lookUnread(
      { id, baseRevisionId: head }: CheckoutPlace,
      sizes: ReadonlyMap<string, Pick<SizedFile, 'size'>>,
    ): Promise<void> {
      const files = Array.from(sizes, ([path, { size }]) => ({ path, size }));
      const large = files.filter(({ size }) => size > largeObjectThresholdBytes);
      if (large.length === 0 || head === undefined) return;
      const recorded = await port.listTree(head, { paths: large.map(({ path }) => path) });
      const pointers = recorded.filter(({ size }) => mayBePointerSize(size));
      const paths = new Set(pointers.map(({ path }) => path));
      await tell(
        id,
        large.filter(({ path }) => paths.has(path)),
      );
    },

    facetOf: (checkoutId: string): LargeFilesFacet | undefined => facets.get(checkoutId),
  };
}
