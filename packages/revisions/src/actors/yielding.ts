// A project that nobody has begun gives way to the one that is kept where it is connected. So people get theirs on another
// device: they open an empty folder there, and connect it.

import { projectIdentityPath } from '@zorlen/project';
import { RevisionPortError } from '../contract/errors.ts';
import type { NamedHead, RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree, type TreeEntry } from '../contract/tree.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { isReservedBranchName, trunk } from '../history/branches.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import {
  generatedGitattributesContent,
  generatedIgnoreContent,
  withEmptyBlock,
} from '../large-objects/generated-blocks.ts';
import { isSameFile, isSameItem } from '../merge/compare.ts';
import { placeOf } from '../saving/places.ts';
import type { MovedCheckout } from '../workflows/effects.ts';
import { changedMeanwhile, treeFrom, type TreeWrites } from './tree-writes.ts';

export interface YieldingOptions {
  readonly port: Pick<
    RevisionPort,
    | 'diff'
    | 'listRefs'
    | 'listTree'
    | 'listWorktrees'
    | 'log'
    | 'readRevision'
    | 'readTree'
    | 'setHead'
    | 'updateRef'
  >;
  readonly treeWrites: TreeWrites;
}

/** Where the heads are kept that others have taken the place of. */
export const replacedRefs = 'refs/qiv/replaced';
const what = 'the project';

/** Puts one of these branches in place of the project folder's own. Nothing when that would lose work. */
export async function yieldUnrelatedLine(
  { port, treeWrites }: YieldingOptions,
  branches: readonly NamedHead[],
  signal: AbortSignal,
): Promise<MovedCheckout | undefined> {
  const { branch: own, baseRevisionId: ownHead } = await placeOf(port, liveCheckoutId);
  const theirs = await branchToOpen(port, branches, own);
  if (
    !theirs ||
    !(await hasNoWork(port, await port.readTree(theirs.head, { largeObjects: 'local' })))
  ) {
    return undefined;
  }
  const { name: branch, head } = theirs;
  const { treeId } = await treeWrites.write({
    checkoutId: liveCheckoutId,
    what,
    signal,
    isOtherProject: true,
    build: async ({ tree }) => ({
      tree: await treeFrom(port, ownHead, head, tree),
      revisionId: head,
    }),
    async publish() {
      if (ownHead !== undefined) {
        await port.updateRef({ name: `${replacedRefs}/${ownHead}`, head: ownHead });
      }
      const expectedHead = branch === own ? ownHead : undefined;
      const { status } = await port.updateRef({ name: branch, expectedHead, head });
      if (status !== 'updated') throw changedMeanwhile(what);
      if (branch === own) return;
      await port.setHead(branch);
      if (own !== undefined && ownHead !== undefined) {
        await port.updateRef({ name: own, expectedHead: ownHead, head: undefined });
      }
    },
  });
  return { checkoutId: liveCheckoutId, revisionId: head, treeId, branch };
}

/** Whether the project has nothing but what it was opened with, or what the other files have too. */
export async function hasNoWork(
  port: Pick<RevisionPort, 'listRefs' | 'listWorktrees' | 'readTree'>,
  others = new ImmutableRevisionTree(),
): Promise<boolean> {
  const branches = (await port.listRefs()).filter(({ name }) => !isReservedBranchName(name));
  const { baseRevisionId: head } = await placeOf(port, liveCheckoutId);
  if (branches.length > 1 || head === undefined) return branches.length === 0;
  const tree = await port.readTree(head, { largeObjects: 'local' });
  if (!tree)
    throw new RevisionPortError('UNKNOWN_REVISION', `The store holds no tree for ${head}.`);
  return (
    Array.from(tree.entries()).every(
      (file) => isGenerated(file) || isSameFile(file, others.file(file.path)),
    ) && Array.from(tree.others()).every(([path, item]) => isSameItem(item, others.item(path)))
  );
}

function isGenerated({ path, content }: TreeEntry): boolean {
  const generated: Readonly<Record<string, string>> = {
    '.gitignore': generatedIgnoreContent(undefined),
    [attributesFileName]: generatedGitattributesContent(undefined),
  };
  if (path === projectIdentityPath) return true;
  const text = generated[path];
  // An earlier version of the application had other lines.
  const now = Buffer.from(content).toString();
  return text !== undefined && withEmptyBlock(now) === withEmptyBlock(text);
}

/** The branch that a person has saved to last. Agents may have gone on elsewhere. */
async function branchToOpen(
  port: Pick<RevisionPort, 'log'>,
  branches: readonly NamedHead[],
  own = trunk,
): Promise<NamedHead | undefined> {
  const usual = [own, trunk, 'master'];
  const named = branches
    .map(({ name, head }) => ({ name: name.slice('refs/heads/'.length), head }))
    .filter(({ name }) => !isReservedBranchName(name))
    .toSorted((one, other) => placeIn(usual, one.name) - placeIn(usual, other.name));
  const ranked: { readonly branch: NamedHead; readonly savedAt: number; readonly since: number }[] =
    [];
  for (const branch of named) {
    const entries = await port.log({ heads: [branch.head], limit: mostLookedThrough });
    const since = entries.findIndex(({ provenance }) => provenance.source !== 'agent');
    ranked.push({ branch, savedAt: entries[since]?.provenance.createdAt ?? -Infinity, since });
  }
  // An agent's branch begins with the revision of a person, who has saved that on another one.
  ranked.sort((one, other) =>
    one.savedAt === other.savedAt ? one.since - other.since : other.savedAt - one.savedAt,
  );
  return ranked[0]?.branch;
}

const mostLookedThrough = 100; // revisions of a branch

function placeIn(list: readonly string[], name: string): number {
  const index = list.indexOf(name);
  return index === -1 ? list.length : index;
}
