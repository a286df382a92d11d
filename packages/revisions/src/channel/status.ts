// What pages hear of a project's revisions.

import type { GitOperationInProgress } from '../contract/port.ts';

export type RevisionChannelFrame =
  | { readonly kind: 'status'; readonly value: RevisionStatus }
  | { readonly kind: 'event'; readonly value: RevisionEvent };

export interface RevisionStatus {
  readonly projectId: string;
  /** The checkout that the person looks at. */
  readonly checkoutId?: string;
  readonly liveCheckoutId?: string;
  /** "/projects/<id>" or "/checkouts/<id>". Pages never learn folders. */
  readonly checkoutRoot?: string;
  readonly line?: { readonly kind: 'branch'; readonly name: string };
  /** False until the checkouts are known. */
  readonly registrySettled: boolean;
  /** Some checkout has unsaved changes. */
  readonly projectDirty: boolean;
  readonly dirty: boolean;
  /** The files were looked through since the start. Until then, nobody knows whether they are saved. */
  readonly isCompared?: true;
  /** A revision is being saved. */
  readonly minting: boolean;
  /** Saving waits for what the person has under way with Git itself. */
  readonly waiting?: GitOperationInProgress;
  /** Why the files can't be saved. */
  readonly failure?: string;
  /** Files that no revision can have as they are now. */
  readonly unsaved?: UnsavedFiles;
  /** Absent where nobody has to know of any. */
  readonly ignoredFiles?: IgnoredFilesStatus;
  readonly headRevisionId?: string;
  /** "pinned" once the person chose a checkout or a branch. */
  readonly follow: 'live' | 'chat' | 'pinned';
  /** How many things wait for the person: checkouts that can't be saved, and conflicts. */
  readonly attention: number;
  /** Absent once the files of the checkout have all their bytes. */
  readonly largeFiles?: LargeFilesFacet;
  /** How many files the history itself has that the attributes want beside it. */
  readonly largeFilesInHistory?: number;
  readonly restore: RestoreFacet;
  /** The maker's cloud can keep projects. */
  readonly cloud?: true;
  readonly remote: RemoteFacet;
  readonly publish: PublishFacet;
  readonly sync: SyncFacet;
  readonly branches: readonly BranchRow[];
  readonly branchVerb: BranchVerbFacet;
  readonly conflicts: readonly ConflictRow[];
}

export interface UnsavedFiles {
  readonly count: number;
  /** One of them, and what is wrong with it. */
  readonly path: string;
  readonly reason: UnsavedReason;
}

/**
 * "name": no path can hold it. "size": only Git LFS could keep it, and the project doesn't let it. "rules": an ignore file that
 * is no text. "filter": only the person's own Git may save it, which encrypts it for example.
 */
export type UnsavedReason = 'name' | 'unreadable' | 'size' | 'rules' | 'filter';

export interface IgnoredFilesStatus {
  /** No ignore file has rules for them any more, but nobody has edited these here. */
  readonly staying: SomePaths;
  /** They were saved before there was a rule for them. It is for the person to say whether they stay in the history. */
  readonly saved: SomePaths;
}

interface SomePaths {
  readonly count: number;
  /** The first ones. */
  readonly paths: readonly string[];
}

/** Large files whose bytes are still to come from a remote, or can't go there. */
export interface LargeFilesFacet {
  /**
   * "elsewhere": only a remote can have them that the person hasn't agreed to. "unsent": they reach nobody else, since this computer
   * has no Git LFS.
   */
  readonly state: 'filling' | 'failed' | 'elsewhere' | 'unsent';
  /** How many files are still to come, or to go. */
  readonly files: number;
  /** One of those that can't go. */
  readonly path?: string;
  /** The size of these files, and of those that have come since the first one was missed. */
  readonly totalBytes: number;
  readonly arrivedBytes: number;
  readonly error?: string;
  /** The address of the remote that they are at. */
  readonly url?: string;
}

export interface RestoreFacet {
  readonly busy: boolean;
  readonly mode: 'restore' | 'undoRestore' | 'undo' | 'undoMerge';
  /** There is a restore that can be taken back. */
  readonly canUndoRestore: boolean;
  readonly error?: string;
  readonly code?: string;
}

export interface RemoteFacet {
  readonly kind: string;
  readonly url?: string;
  readonly phase:
    | 'none'
    | 'connecting'
    | 'connected'
    | 'reconnectRequired'
    | 'disconnecting'
    | 'failed';
  readonly storage?: { readonly remainingBytes?: number; readonly shortfallBytes?: number };
  /** Paths that the storage plan has no room for. */
  readonly overQuota: readonly string[];
  readonly quota?: string;
  readonly error?: string;
  readonly reason?: string;
  readonly fetchOnly: boolean;
  readonly provider?: string;
  readonly repositoryId?: string;
  readonly refusedReplacement?: { readonly attempt: number; readonly message: string };
  /** Absent once a backup is connected. */
  readonly proposed?: RemoteProposal;
  /** What could not be connected last. */
  readonly refused?: RemoteProposal;
  readonly reading?: true;
}

/** What the folder calls its backup. It may have come with that from somebody else, so nothing goes there yet. */
export interface RemoteProposal {
  readonly kind: 'qiv' | 'git';
  readonly url: string;
  readonly provider?: 'github';
  readonly repositoryId?: string;
  readonly fetchOnly?: true;
}

export interface PublishFacet {
  readonly phase: 'idle' | 'reading' | 'ready' | 'backingUp' | 'publishing' | 'success' | 'error';
  readonly shareUrl?: string;
  readonly error?: string;
}

export interface SyncFacet {
  readonly state:
    | 'noRemote'
    | 'checking'
    | 'pending'
    | 'conflicted'
    | 'failed'
    | 'queued'
    | 'manual'
    | 'backedUp';
  readonly pullPhase: 'idle' | 'fetching' | 'applying' | 'records';
  readonly hasAppliedRemote: boolean;
  readonly chats: 'loading' | 'ready' | 'failed';
  readonly online: boolean;
  readonly conflictRef?: string;
  /**
   * What the person can do about the error. "busy": nothing, somebody just writes the files. "largeFiles": the remote takes
   * none.
   */
  readonly reason?:
    | 'offline'
    | 'signIn'
    | 'access'
    | 'missing'
    | 'storage'
    | 'busy'
    | 'largeFiles'
    | 'rewritten'
    | 'unknown';
  readonly rewritten?: RewrittenBranch;
  readonly pendingCount: number;
  /** Since when the backup lacks something, in milliseconds since 1970. */
  readonly owedSince?: number;
  readonly error?: string;
}

/** A branch that lacks on one side what both had. Only the person can tell which of them counts. */
export interface RewrittenBranch {
  readonly branch: string;
  /** "here": they have taken it out, mostly with their own Git. "there": the backup has lost it. */
  readonly missing: 'here' | 'there';
  /** How many revisions are missing. */
  readonly revisions: number;
}

export interface BranchRow {
  readonly name: string;
  readonly head?: string;
  readonly checkoutId?: string;
  readonly checkoutRoot?: string;
  /** The chats whose agents work on it. */
  readonly leaseChatIds: readonly string[];
  readonly onRemote?: boolean;
  readonly remoteHead?: string;
  /** Only the backup still has it, so its name is taken. */
  readonly isDiscarded?: true;
}

export interface BranchVerbFacet {
  readonly busy: boolean;
  readonly operation?: 'merge' | 'create' | 'discard' | 'rename' | 'switch';
  readonly branch?: string;
  /** The paths that a merge left undecided. */
  readonly conflicts?: readonly string[];
  readonly error?: string;
  readonly code?: string;
}

export interface ConflictRow {
  readonly revisionId: string;
  readonly line: string;
  readonly into: string;
  readonly foreign: boolean;
  /** How far its decision is. */
  readonly resolution?: ResolutionFacet;
}

export interface ResolutionFacet {
  readonly revisionId: string;
  readonly branch: string;
  /** Ours and theirs. Absent until the conflict is read. */
  readonly labels?: readonly string[];
  /** Where ours and theirs were saved, if they are one branch as two computers have it. */
  readonly computers?: readonly SavedSide[];
  readonly paths: readonly {
    readonly path: string;
    /** It can be edited as text. */
    readonly openable: boolean;
    readonly keys?: readonly string[];
    /** Absent until it is decided. */
    readonly side?: 'ours' | 'theirs' | 'editor';
  }[];
  readonly busy: boolean;
  readonly finishing: boolean;
  readonly ready: boolean;
  readonly reason?: string;
}

export interface SavedSide {
  /** Who has saved it, if the other side is somebody else's. */
  readonly person?: string;
  /** What its computer is called. Absent where nobody has told. */
  readonly computer?: string;
  /** It is this computer. */
  readonly isHere?: true;
  /** Milliseconds since 1970. */
  readonly savedAt: number;
}

/** Something that happened, such as a toast. Pages skip the types that they don't know. */
export interface RevisionEvent {
  readonly type: string;
  readonly [field: string]: unknown;
}
