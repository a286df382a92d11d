// What the machines have done for them: each effect touches the repository or the files of a checkout, answers once,
// and throws what went wrong. The machines know these forms only, so they can be tried without a disk.

import type { TurnKey } from '@zorlen/types';
import type { CloudProject } from '../channel/requests.ts';
import type { RewrittenBranch, SavedSide } from '../channel/status.ts';
import type {
  GitOperationInProgress,
  RevisionRemote,
  VersionTagRequest,
} from '../contract/port.ts';
import type { CutTrigger, VersionTag } from '../contract/provenance.ts';
import type { SyncQueueEntry } from '../records/sync-queue.ts';
import type {
  CheckoutRecord,
  ConflictEntry,
  CutOfTurn,
  ListedBranch,
  TurnAdmission,
  RewriteAnswer,
} from './facts.ts';
import type { LargeFilesLeft } from './sync-failures.ts';

type Effect<Input, Output> = (input: Input, signal: AbortSignal) => Promise<Output>;

/** Where a checkout stands. The ids are absent until its branch has a revision. */
export interface CheckoutHead {
  readonly branch?: string | undefined;
  readonly revisionId?: string | undefined;
  readonly treeId?: string | undefined;
}

/** Where the files belonged when they were captured: people also commit and switch branches in terminals. */
export type CapturedPlace = Pick<CheckoutHead, 'branch' | 'revisionId'>;

export interface CaptureRequest {
  readonly checkoutId: string;
  /** Counts the reported changes of the checkout. */
  readonly generation?: number | undefined;
  /** Absent: any path may have changed. */
  readonly changedPaths?: readonly string[] | undefined;
}

export interface CheckoutEffects {
  /** Captures the files and keeps them under `cutId` until they are written. */
  prepareCut: Effect<
    CaptureRequest,
    {
      readonly treeId: string;
      readonly cutId: string;
      readonly nothingToSave?: boolean;
      readonly waitFor?: GitOperationInProgress;
      readonly place?: CapturedPlace;
      /** The person has typed something beside an agent, which may have overwritten it before it was saved. */
      readonly hasTyped?: boolean;
    }
  >;
  writeCut: Effect<
    {
      readonly cutId: string;
      readonly treeId: string;
      readonly checkoutId: string;
      readonly trigger: CutTrigger;
      readonly leaseIds: readonly string[];
      readonly parents: readonly string[];
      readonly turn?: CutOfTurn | undefined;
    },
    | {
        readonly status: 'written';
        readonly revisionId: string;
        /** Set where the revision has only what the person has changed beside an agent, and no work of the agent. */
        readonly personsTreeId?: string;
        /** Set where the revision lacks what other agents have changed. */
        readonly turnsTreeId?: string;
      }
    | { readonly status: 'held'; readonly heldBy: TurnKey }
    /** The head has it all. */
    | { readonly status: 'unchanged' }
  >;
  /** Moves the checkout's branch, if it still names the head that the cut began with. */
  publishHead: Effect<
    {
      readonly checkoutId: string;
      readonly branch: string;
      readonly expectedHead?: string | undefined;
      readonly revisionId: string;
    },
    { readonly status: 'updated' | 'conflicted' }
  >;
  /** The id of the tree that the checkout's files make now. */
  compareCheckout: Effect<
    CaptureRequest,
    { readonly treeId: string; readonly place?: CapturedPlace }
  >;
  readHead: Effect<{ readonly checkoutId: string }, CheckoutHead>;
  checkOperation: Effect<
    { readonly checkoutId: string },
    CheckoutHead & { readonly waitFor?: GitOperationInProgress }
  >;
}

export interface RegistryEffects {
  readRegistry: Effect<undefined, { readonly checkouts: readonly CheckoutRecord[] }>;
  /** Gives the folder that has the branch, or else a new one. */
  addCheckout: Effect<
    { readonly branch: string; readonly from?: string | undefined },
    { readonly checkout: CheckoutRecord }
  >;
  removeCheckout: Effect<{ readonly id: string }, void>;
  retireLease: Effect<{ readonly key: TurnKey }, void>;
}

export interface ProjectEffects {
  /** All branches, and the conflicts that wait for a decision. */
  readLines: Effect<
    undefined,
    { readonly branches: readonly ListedBranch[]; readonly conflicts: readonly ConflictEntry[] }
  >;
}

export interface TurnEffects {
  /** Writes the lease of the run while nobody moves the checkout. */
  takeCheckout: Effect<
    TurnAdmission,
    {
      readonly checkoutId: string;
      readonly branch?: string | undefined;
      readonly baseRevisionId?: string | undefined;
    }
  >;
  /** Looks before a turn's result is saved. */
  checkResult: Effect<
    { readonly checkoutId: string },
    {
      /** "gone": somebody has deleted the folder. */
      readonly status: 'ready' | 'conflicted' | 'gone';
      readonly conflictRevisionId?: string;
    }
  >;
  /** What was already saved for this attempt, and what its lease tells of it. */
  findRecorded: Effect<
    { readonly key: TurnKey; readonly checkoutId: string },
    {
      readonly result?: string;
      readonly base?: string;
      readonly branch?: string;
      readonly request?: string;
    }
  >;
  retireLease: Effect<{ readonly key: TurnKey }, void>;
}

export interface RestoreEffects {
  /** Keeps the plan under `planId` until it is applied. */
  planRestore: Effect<
    | {
        readonly checkoutId: string;
        readonly undo: true;
        /** A revision that is not to be undone itself. */
        readonly skip?: string | undefined;
      }
    | {
        readonly checkoutId: string;
        readonly undo?: false;
        readonly target: string;
        /** Return to what stood before the target. */
        readonly firstParent?: boolean;
        readonly expectHead?: string | undefined;
        /** Only these files return. */
        readonly paths?: readonly string[] | undefined;
      },
    { readonly planId: string; readonly revisionId: string; readonly revisionNumber?: number }
  >;
  /** The files and the branch move together, or not at all. Nothing has moved where the files were so already. */
  applyRestore: Effect<{ readonly planId: string }, { readonly moved?: MovedCheckout | undefined }>;
}

export interface BranchEffects {
  /** Begins a branch at the commit that is checked out without one. No file moves. */
  leaveDetachedHead: Effect<
    { readonly branch: string },
    {
      readonly checkoutId: string;
      readonly revisionId: string;
      readonly treeId: string;
      readonly branch: string;
    }
  >;
  switchBranch: Effect<
    { readonly checkoutId?: string | undefined; readonly branch: string },
    {
      readonly checkoutId: string;
      readonly revisionId: string;
      readonly treeId: string;
      readonly branch: string;
    }
  >;
  renameBranch: Effect<
    { readonly branch: string; readonly name: string },
    { readonly branch: string; readonly checkoutId?: string }
  >;
  mergeBranch: Effect<
    { readonly branch: string; readonly into: string; readonly checkoutId?: string | undefined },
    | {
        readonly status: 'merged';
        readonly revisionId: string;
        readonly treeId: string;
        readonly before?: string;
      }
    | { readonly status: 'upToDate' }
    | { readonly status: 'conflicted'; readonly paths: readonly string[] }
  >;
  /** Begins the branch where the checkout stands. */
  createBranch: Effect<{ readonly branch: string; readonly checkoutId?: string | undefined }, void>;
  discardBranch: Effect<{ readonly branch: string }, void>;
}

export interface PublishEffects {
  /** The head of the project folder, and all versions. */
  readVersions: Effect<
    undefined,
    { readonly head?: string | undefined; readonly tags: readonly VersionTag[] }
  >;
  tagVersion: Effect<Pick<VersionTagRequest, 'revisionId' | 'name'>, { readonly tag: VersionTag }>;
  /** Chooses the remote that has to hold the version before it is published. */
  beginBackup: Effect<undefined, { readonly pushId: string; readonly remote: string }>;
  publish: Effect<
    Publication,
    {
      readonly publicationId: string;
      readonly url: string;
      readonly visibility: 'private' | 'public';
    }
  >;
}

/** What a person publishes. */
export interface PublishDraft {
  /** The name of the version, if the revision has none yet. */
  readonly name: string;
  /** The application made the name. */
  readonly isAutoNamed?: boolean | undefined;
  readonly projectName: string;
  /** The model that the publication opens. */
  readonly entryPath: string;
  readonly description?: string | undefined;
  readonly visibility?: 'private' | 'public' | undefined;
  /** What counts where nobody has chosen who may see the publication. */
  readonly defaultVisibility?: 'private' | 'public' | undefined;
  /** An existing version, by its number. */
  readonly version?: number | undefined;
  /** Without it, what was saved last. */
  readonly revisionId?: string | undefined;
}

export interface Publication {
  readonly projectName: string;
  readonly tag: string;
  readonly revisionId: string;
  readonly entryPath: string;
  readonly description?: string;
  readonly visibility?: string;
  readonly defaultVisibility?: string;
}

export interface SyncEffects {
  /** Fetches what people have written, and names the branches that lack something of it. */
  fetchRemote: Effect<
    {
      readonly remote: string;
      /** The person waits for it. */
      readonly isAsked: boolean;
      readonly answers?: readonly RewriteAnswer[];
    },
    { readonly behind: readonly string[]; readonly rewritten?: readonly RewrittenBranch[] }
  >;
  /** Takes what was fetched into the branches. Files that it replaces have to be saved. */
  followRemote: Effect<
    { readonly remote: string; readonly branches: readonly string[] },
    {
      /** Checkouts that stand at another revision now. */
      readonly moved: readonly MovedCheckout[];
      readonly merged: readonly string[];
      readonly conflicted: readonly string[];
      /** Branches in whose files an agent works. */
      readonly held: readonly string[];
      /** Branches whose files were edited since they were saved. */
      readonly changed: readonly string[];
      readonly failed: readonly { readonly branch: string; readonly reason: string }[];
    }
  >;
  /** Puts chats and other records of the other devices where they belong. */
  takeRecords: Effect<{ readonly remote: string }, { readonly hasFailed: boolean }>;
  pushOwed: Effect<
    {
      readonly remote: string;
      /** Where the person asked for the push. */
      readonly repositoryUrl?: string | undefined;
      readonly withRecords: boolean;
      /** Branches that stay apart from their copies for now. */
      readonly left: readonly string[];
      /** The person waits for it. */
      readonly isAsked: boolean;
    },
    PushedRefs
  >;
}

export interface MovedCheckout {
  readonly checkoutId: string;
  readonly revisionId: string;
  readonly treeId: string;
  readonly branch: string;
}

export interface PushedRefs {
  /** The branches and versions that the remote still lacks. */
  readonly owed: readonly SyncQueueEntry[];
  /** It lacks chats or other records. */
  readonly hasRecordsLeft?: boolean;
  readonly largeFilesLeft?: LargeFilesLeft | undefined;
  /** Which branches nobody may change there, and what the person can do about it. */
  readonly declined?: string | undefined;
  /** It has something that we lack. */
  readonly hasMoved: boolean;
  /** It has taken something just now, so it can be reached. */
  readonly hasTaken?: boolean;
  /** Why the remote took nothing. */
  readonly refusal?: {
    readonly reason: string;
    readonly code?: string | undefined;
    readonly error?: unknown;
  };
}

export interface RemoteEffects {
  readRemote: Effect<
    undefined,
    {
      readonly remote?: RevisionRemote;
      /** What the folder calls its backup, as long as nobody has connected one here. */
      readonly proposed?: RevisionRemote;
    }
  >;
  /** Replaces the connected remote, if there is one. When it fails, that one stays. */
  connectRemote: Effect<
    RemoteWish,
    {
      readonly remote: RevisionRemote;
      /** The project that was kept there is in the project folder now. */
      readonly arrived?: MovedCheckout | undefined;
    }
  >;
  disconnectRemote: Effect<{ readonly remote: string }, void>;
}

/** Where a person wants the project kept. */
export interface RemoteWish {
  /** "qiv": the maker's cloud. "folder": on this computer, a disk or a shared folder. "git": any Git host. */
  readonly kind: 'qiv' | 'folder' | 'git';
  /** The folder, or the address of the repository. */
  readonly url?: string | undefined;
  readonly provider?: 'github' | undefined;
  readonly repositoryId?: string | undefined;
  readonly fetchOnly?: boolean | undefined;
  /** A project that the cloud keeps already. Absent: the cloud is given this one. */
  readonly project?: CloudProject | undefined;
}

export interface ResolutionEffects {
  loadConflict: Effect<
    { readonly revisionId: string },
    {
      readonly branch?: string;
      readonly labels: readonly string[];
      readonly computers?: readonly SavedSide[] | undefined;
      readonly paths: readonly ConflictedPath[];
    }
  >;
  chooseSide: Effect<
    {
      readonly revisionId: string;
      readonly path: string;
      /** "editor": the person's own text, given as content. */
      readonly side: ConflictSide;
      readonly content?: string | undefined;
    },
    void
  >;
  openConflict: Effect<
    { readonly revisionId: string; readonly path: string },
    {
      readonly path: string;
      /** Absent when the file is no text. */
      readonly text?: string;
      readonly ours: string;
      readonly theirs: string;
    }
  >;
  /** Makes a branch that holds both sides, on which an agent can settle the conflict. */
  prepareResolution: Effect<
    { readonly revisionId: string },
    { readonly checkoutId: string; readonly branch: string; readonly paths: readonly string[] }
  >;
  finishResolution: Effect<
    {
      readonly revisionId: string;
      readonly branch: string;
      readonly chosen: Readonly<Record<string, ConflictSide>>;
    },
    void
  >;
}

export type ConflictSide = 'ours' | 'theirs' | 'editor';

export interface ConflictedPath {
  readonly path: string;
  /** It can be opened as text. */
  readonly openable: boolean;
  /** The values of a structured file that both sides changed. */
  readonly keys?: readonly string[];
}
