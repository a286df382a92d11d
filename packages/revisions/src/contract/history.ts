import type { RevisionActor, RevisionProvenance } from './provenance.ts';

/** One revision as people and agents see it in the history. */
export interface RevisionRow {
  readonly revisionId: string;
  /** Its place on its branch, counted from the first revision. Absent in listings of several branches. */
  readonly revisionNumber?: number;
  readonly who: RevisionWho;
  /** Why it was saved. */
  readonly capture?: string;
  /** What its commit message says below the title. */
  readonly trailer?: string;
  readonly source: RevisionProvenance['source'];
  /** Milliseconds since 1970. */
  readonly createdAt: number;
  readonly summary: string;
  /** The revision that the files were changed from. */
  readonly before?: string;
  /** Absent where no file changed, and for merges, but in the history of one file. */
  readonly changed?: ChangedFiles;
  /** Where the file was at that point that was looked for. It may have been renamed since. */
  readonly path?: string;
  /** It only saves what somebody has edited. Its title names the files, or in older ones the occasion. */
  readonly isSave?: true;
  readonly conflicted: boolean;
  readonly versions?: readonly RevisionVersion[];
  /** The first revision of the project. */
  readonly start?: true;
  /** Nothing but the application's own files changed. */
  readonly isSetup?: true;
  /** The runs of agents that were at work in the same files, so that some of the changes may be theirs. */
  readonly besideRuns?: readonly string[];
  /** The titles of their chats, where these are asked for. Empty where a chat has none, or isn't known here. */
  readonly besideChats?: readonly string[];
}

/** What a revision changed, as people call it. */
export interface ChangedFiles {
  /** At most 50 of them. */
  readonly names: readonly string[];
  /** How many there are. */
  readonly count: number;
}

export interface RevisionVersion {
  readonly name: string;
  readonly number: number;
}

export type RevisionWho =
  | { readonly kind: 'recorded'; readonly identity: RevisionActor }
  /** Another program made the commit. */
  | {
      readonly kind: 'unrecorded';
      readonly authorName?: string;
      readonly authorAccountId?: string;
    };

/** Where the project folder stands, and all branches. */
export interface RevisionPlace {
  readonly branch?: string;
  readonly revisionNumber?: number;
  readonly revisionId?: string;
  readonly branches: readonly PlacedBranch[];
  /** Where the folder and the branches stand, in words. */
  readonly line: string;
}

export interface PlacedBranch {
  readonly name: string;
  readonly revisionNumber: number;
  readonly revisionId: string;
}

export interface RevisionGraph {
  readonly branches: readonly { readonly name: string; readonly head: string }[];
  readonly rows: readonly GraphRow[];
}

export interface GraphRow extends RevisionRow {
  /** A branch, or the revision at the end of a line that no branch names any more. */
  readonly line: string;
  readonly branch?: string;
}

/** What the history tool of an agent reads. */
export interface RevisionHistoryView {
  describe(): Promise<{
    readonly line: string;
    readonly branch?: string;
    readonly branches: readonly Omit<PlacedBranch, 'revisionNumber'>[];
  }>;
  /** Revisions, the latest first. */
  log(options?: { readonly branch?: string; readonly limit?: number }): Promise<RevisionRow[]>;
  /** What changed between two revisions. Without the older one, what the newer one has changed itself. */
  diff(from: string | undefined, to: string): AsyncIterable<ChangedLines>;
  /**
   * The paths that a file had, the latest first. One that isn't saved yet may have been any file of its name in the last
   * revision: those come first whose folders are named alike, too.
   */
  formerPaths(path: string, branch?: string): Promise<readonly string[]>;
  /** Reads a conflict. Without an id, the one that waits for a decision on the branch, or on the current one. */
  conflict(revisionId: string | undefined, branch?: string): Promise<ConflictRead | undefined>;
}

export interface ChangedLines extends Pick<FileChange, 'path' | 'kind'> {
  /** The changes as `diff -U0` writes them. Absent where the file is no text, or too much has changed. */
  readonly lines?: string;
}

export interface FileChange {
  readonly path: string;
  readonly kind: 'added' | 'modified' | 'deleted';
  /** The texts of both sides, where they are texts. */
  readonly original?: string;
  readonly modified?: string;
  readonly notices?: readonly ComparisonNotice[];
}

/** What a person can't see in the texts themselves. */
export type ComparisonNotice =
  | 'empty-added'
  | 'empty-deleted'
  | 'encoding'
  | 'executable-added'
  | 'executable-removed'
  | 'line-endings'
  | 'final-newline';

export interface ConflictRead {
  readonly revisionId: string;
  readonly labels: { readonly ours: string; readonly theirs: string };
  /** The revisions that stand against each other. */
  readonly sides: { readonly ours: string; readonly theirs: string };
  readonly files: readonly {
    readonly path: string;
    /** One side has to be taken whole. */
    readonly chooseOne: boolean;
    readonly base?: string;
    readonly ours?: string;
    readonly theirs?: string;
    /** The side that has no such file, if one has none, and what is in its place there. */
    readonly lacking?: { readonly side: 'ours' | 'theirs'; readonly isFolder: boolean };
    /** The changes of both sides, and ours alone where they meet. */
    readonly draft?: string;
  }[];
}
