// A file that one side has renamed and the other one changed is one file still. Git knows which those are.

import type { RevisionChange, RevisionPort, RevisionRename } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import type { Sides } from './json.ts';

/** What each side of a merge has renamed since the base. */
export interface MergeRenames {
  readonly ours: readonly RevisionRename[];
  readonly theirs: readonly RevisionRename[];
}

/** Git is asked only where one side misses what the other one has touched: looking for renames takes it a while. */
export async function renamesOf(
  port: Pick<RevisionPort, 'renames'>,
  { base, ours, theirs }: Sides<string>,
  changes: { readonly ours: readonly RevisionChange[]; readonly theirs: readonly RevisionChange[] },
): Promise<MergeRenames> {
  const kinds = new Map(changes.theirs.map(({ path, kind }) => [path, kind]));
  const met = changes.ours.filter(({ path }) => kinds.has(path));
  const isTouched = met.some(
    ({ path, kind }) => kind === 'deleted' || kinds.get(path) === 'deleted',
  );
  if (!isTouched) return { ours: [], theirs: [] };
  const [own, other] = await Promise.all(
    [ours, theirs].map((to) => port.renames({ from: base, to })),
  );
  return { ours: own!, theirs: other! };
}

/**
 * The same trees with these files under their new names everywhere, so that they are merged there. What both sides have
 * renamed, each in its way, stays under both names.
 */
export function followRenames(
  { base, ours, theirs }: Sides<ImmutableRevisionTree>,
  renames: MergeRenames,
): Sides<ImmutableRevisionTree> {
  const [own, other] = [renames.ours, renames.theirs].map(
    (list) => new Map(list.map(({ from, to }) => [from, to])),
  ) as [Map<string, string>, Map<string, string>];
  const trees = { base, ours, theirs };
  const rename = (side: keyof typeof trees, from: string, to: string) => {
    const item = trees[side].item(from);
    const moved = new Map([
      [from, undefined],
      [to, item],
    ] as const);
    if (item) trees[side] = trees[side].with(moved);
  };
  const follow = (side: 'ours' | 'theirs', from: string, to: string) => {
    if (!trees[side].item(from) || trees[side].item(to)) return;
    rename('base', from, to);
    rename(side, from, to);
  };
  for (const [from, to] of own) {
    if (other.get(from) === to) rename('base', from, to);
    else if (!other.has(from)) follow('theirs', from, to);
  }
  for (const [from, to] of other) if (!own.has(from)) follow('ours', from, to);
  return trees;
}
