import type { RevisionPort } from '../contract/port.ts';
import type { TreeItem } from '../contract/tree.ts';
import { changesBetween } from '../merge/compare.ts';
import { readPartly } from '../merge/deferred.ts';
import { readConflictTerms } from '../merge/terms.ts';
import type { MergeOptions } from '../merge/trees.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';

export interface DecidedBasesOptions {
  readonly port: Parameters<typeof readConflictTerms>[0] & Pick<RevisionPort, 'writeRevision'>;
  readonly identity: RevisionIdentity;
  readonly mergeOptions: MergeOptions;
}

/**
 * Where two computers have decided the same conflict, their merge begins with its revision, which has the files of one side
 * alone. What the other had added since would seem new, and come back where somebody has moved or removed it. So the merge
 * begins with a revision that has the changes of both.
 */
export async function withBothSides(
  { port, identity, mergeOptions }: DecidedBasesOptions,
  base: string | undefined,
): Promise<string | undefined> {
  const revision = base === undefined ? undefined : await port.readRevision(base);
  if (base === undefined || !revision?.receipt.conflicted) return base;
  const terms = await readConflictTerms(port, base, mergeOptions);
  const ours = terms && (await readPartly(port, terms.revisions.ours));
  if (!terms || !ours) return base;
  const { merged, conflicts, recorded } = terms;
  const changes = new Map<string, TreeItem | undefined>(changesBetween(recorded.ours, merged));
  for (const { path } of conflicts) changes.set(path, recorded.theirs.item(path));
  const { commitId } = await port.writeRevision({
    tree: ours.with(changes),
    parents: revision.parents,
    provenance: await provenanceOf(identity, { trigger: 'merge', leaseIds: [] }),
    summary: { generated: 'Both sides of a decision' },
  });
  return commitId;
}
