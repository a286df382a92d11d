import type { LargeFilesFacet } from '../channel/status.ts';
import type { RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';

export interface UnsentFilesOptions {
  readonly port: Pick<RevisionPort, 'largeFileKeepers' | 'listRemotes'>;
  /** Called when `facetOf` may tell something else. */
  readonly changed: () => void;
}

interface Look {
  readonly tree: ImmutableRevisionTree;
  readonly facet: LargeFilesFacet | undefined;
}

/**
 * Finds large files that the person's own Git can't send, since this computer has no Git LFS. Git says nothing of it: others get
 * the pointers.
 */
export function createUnsentFiles({ port, changed }: UnsentFilesOptions) {
  const looks = new Map<string, Look>();

  const unsentIn = async (tree: ImmutableRevisionTree): Promise<LargeFilesFacet | undefined> => {
    const files = Array.from(tree.entries()).filter(({ largeObject }) => largeObject);
    if (files.length === 0 || (await port.largeFileKeepers()).hasGitLfs) return undefined;
    const isShared = (await port.listRemotes()).some(({ isConnected }) => !isConnected);
    if (!isShared) return undefined; // of a backup, its own words tell
    const totalBytes = files.reduce((sum, { largeObject }) => sum + largeObject!.size, 0);
    const { path } = files[0]!;
    return { state: 'unsent', files: files.length, path, totalBytes, arrivedBytes: 0 };
  };

  return {
    async look(checkoutId: string, tree: ImmutableRevisionTree): Promise<void> {
      const before = looks.get(checkoutId);
      if (before?.tree === tree) return;
      const facet = await unsentIn(tree);
      looks.set(checkoutId, { tree, facet });
      if (facet || before?.facet) changed();
    },

    facetOf: (checkoutId: string): LargeFilesFacet | undefined => looks.get(checkoutId)?.facet,
  };
}
