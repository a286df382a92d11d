import { keptLastOf } from '@zorlen/core';
import type { RevisionEntry, RevisionReceipt } from '../contract/port.ts';
import { decodeCommit, type CommitObject } from '../objects/commit.ts';
import { parseRevisionCommitMessage } from '../objects/trailer.ts';
import { lookUpObjects } from './object-lookup.ts';
import type { GitStore } from './store.ts';

const maximumCommits = 5000;

/** Commits never change, so each store's are read once. */
const rememberedIn = keptLastOf<GitStore, string, CommitObject>(maximumCommits);

export function rememberCommit(store: GitStore, id: string, commit: CommitObject): void {
  rememberedIn(store).set(id, commit);
}

/** Returns nothing when the store has no commit of this id. */
export async function readCommit(store: GitStore, id: string): Promise<CommitObject | undefined> {
  const known = rememberedIn(store).get(id);
  if (known || !isRevisionId(id)) return known;
  const [found] = await lookUpObjects(store, 'contents', [id]);
  const body = found?.type === 'commit' ? found.content : found && (await taggedCommit(store, id));
  if (!body) return undefined;
  const commit = decodeCommit(body);
  rememberCommit(store, id, commit);
  return commit;
}

/** A tag stands for the commit that it names. */
async function taggedCommit(store: GitStore, id: string): Promise<Buffer | undefined> {
  const { exitCode, stdout } = await store.run(['cat-file', 'commit', id]);
  return exitCode === 0 ? stdout : undefined;
}

/** Callers may have got ids from anywhere, and Git takes other texts for options or other revisions. */
export function isRevisionId(id: string): boolean {
  return /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/.test(id);
}

export function entryOf(id: string, commit: CommitObject): RevisionEntry {
  const trailer = parseRevisionCommitMessage(commit.message);
  return {
    id,
    changeId: commit.changeId ?? '',
    parents: commit.parents,
    treeId: commit.tree,
    conflicted: commit.conflictedTrees !== undefined,
    ...(trailer
      ? { summary: trailer.summary, provenance: trailer.provenance }
      : foreignEntryOf(commit)),
  };
}

type ForeignEntry = Pick<
  RevisionEntry,
  'summary' | 'provenance' | 'authorName' | 'authorAccountId'
>;

function foreignEntryOf({ message, author }: CommitObject): ForeignEntry {
  // GitHub gives its accounts such addresses.
  const accountId = /^(\d+)\+.*@users\.noreply\.github\.com$/.exec(author.email)?.[1];
  return {
    summary: { generated: message.split('\n', 1)[0]! },
    provenance: { source: 'import', createdAt: author.seconds * 1000 },
    ...(author.name && { authorName: author.name }),
    ...(accountId && { authorAccountId: accountId }),
  };
}

export function receiptOf(commitId: string, commit: CommitObject): RevisionReceipt {
  return {
    commitId,
    treeId: commit.tree,
    conflicted: commit.conflictedTrees !== undefined,
  };
}
