// What the machines of a project's revisions tell each other. The project machine stands between all of them: the
// others send it facts, and it passes on what they have to know. An undefined field means an absent one.

import type { TurnKey } from '@zorlen/types';
import type { ResolutionFacet, RevisionStatus } from '../channel/status.ts';
import type { GitOperationInProgress } from '../contract/port.ts';
import type { CutTrigger, TurnCut } from '../contract/provenance.ts';

/** Tells the project machine something. */
export interface Tell<Fact> {
  readonly type: 'tell';
  readonly fact: Fact;
}

// Cuts: a cut saves the files of one checkout as a revision.

export interface CutOfTurn {
  readonly key: TurnKey;
  readonly turnCut: TurnCut;
  /** What the person asked the agent for. Only with the result. */
  readonly request?: string | undefined;
}

export interface CutRequest {
  readonly type: 'cut';
  /** Chosen by the asker, and repeated in the one answer that it gets. */
  readonly requestId?: string | undefined;
  readonly trigger: CutTrigger;
  readonly checkoutId?: string | undefined;
  /** The runs that work in these files. */
  readonly leaseIds: readonly string[];
  readonly turn?: CutOfTurn | undefined;
  /** A person can do nothing else until it is answered, so it doesn't wait for long. */
  readonly isAwaited?: boolean;
}

interface AnsweredCut {
  readonly checkoutId: string;
  readonly requestId?: string | undefined;
  readonly trigger: CutTrigger;
  readonly turn?: CutOfTurn | undefined;
}

export type CutAnswer =
  | (AnsweredCut & {
      readonly type: 'nothingToSave';
      /** The turn that works in these files. */
      readonly heldBy?: TurnKey | undefined;
      /** What the person has under way with Git itself. */
      readonly waitFor?: GitOperationInProgress | undefined;
    })
  | (AnsweredCut & {
      readonly type: 'revisionMinted';
      readonly revisionId: string;
      readonly branch: string;
    })
  /** The revision was written, but meanwhile the branch had moved. */
  | (AnsweredCut & { readonly type: 'casLost' })
  | (AnsweredCut & {
      readonly type: 'cutFailed';
      readonly reason: string;
      readonly code?: string | undefined;
    })
  | (Omit<AnsweredCut, 'trigger'> & { readonly type: 'cutCancelled'; readonly requestId: string });

// Checkouts

export type CheckoutStatus = 'clean' | 'dirty' | 'minting' | 'waiting' | 'stale' | 'failed';

export interface CheckoutStatusChanged {
  readonly type: 'checkoutStatusChanged';
  readonly checkoutId: string;
  readonly status: CheckoutStatus;
  readonly branch?: string | undefined;
  readonly headRevisionId?: string | undefined;
  readonly headTreeId?: string | undefined;
  /** The files were compared with the head since the start. */
  readonly isCompared?: true;
  readonly waitFor?: GitOperationInProgress | undefined;
  /** Why the files can't be saved. */
  readonly reason?: string | undefined;
}

export interface CheckoutRecord {
  readonly id: string;
  readonly projectId: string;
  readonly root: string;
  readonly kind: 'live' | 'linked';
  readonly branch?: string | undefined;
  readonly headRevisionId?: string | undefined;
  readonly headTreeId?: string | undefined;
  /** The agent runs that work here. */
  readonly leaseRunIds: readonly string[];
  readonly leaseChatIds: readonly string[];
  /** Its branch was merged long enough ago to offer its removal. */
  readonly removable?: true;
}

export type RegistryFact =
  | {
      readonly type: 'checkoutAdded';
      /** Empty when the request had none; so also below. */
      readonly requestId: string;
      readonly checkout: CheckoutRecord;
    }
  | { readonly type: 'checkoutRemoved'; readonly requestId: string; readonly checkoutId: string }
  | {
      readonly type: 'checkoutFailed';
      readonly operation: 'add' | 'remove' | 'retire';
      readonly requestId?: string | undefined;
      readonly reason: string;
      readonly code?: string | undefined;
    }
  | { readonly type: 'registryChanged'; readonly checkouts: readonly CheckoutRecord[] };

/** A branch verb or a pull moved the head of a checkout, or the checkout to another branch. */
export interface CheckoutChanged {
  readonly type: 'checkoutChanged';
  readonly checkoutId: string;
  /** Both are absent where only the branch got another name. */
  readonly revisionId?: string;
  readonly treeId?: string;
  readonly branch: string;
}

// Turns of agents

export type TurnFact =
  | {
      readonly type: 'leaseWritten';
      readonly key: TurnKey;
      readonly checkoutId: string;
    }
  | {
      readonly type: 'turnPlaced';
      readonly key: TurnKey;
      readonly checkoutId: string;
      readonly branch?: string | undefined;
      readonly baseRevisionId?: string | undefined;
    }
  /** The result could not be saved. The turn keeps its files and can be completed again. */
  | {
      readonly type: 'turnCutRefused';
      readonly key: TurnKey;
      readonly code?: string | undefined;
      readonly reason: string;
      readonly cutFailures: number;
    }
  | {
      readonly type: 'turnRefused';
      readonly key: TurnKey;
      readonly code?: string | undefined;
      readonly reason: string;
    }
  | {
      readonly type: 'turnSettled';
      readonly key: TurnKey;
      readonly announcement: TurnAnnouncement;
    }
  /** Its end is acknowledged, and others can have its files. */
  | { readonly type: 'turnRetired'; readonly key: TurnKey }
  | { readonly type: 'acknowledgeRefused'; readonly key: TurnKey; readonly reason: string };

/** How a turn ended, until the agent host has acknowledged it. */
export type TurnAnnouncement = TurnKey & { readonly checkoutId: string } & (
    | {
        readonly type: 'turnFinalized';
        readonly revisionId?: string | undefined;
        readonly branch?: string | undefined;
        readonly runIds: readonly string[];
      }
    | { readonly type: 'turnConflicted'; readonly revisionId?: string | undefined }
    | {
        readonly type: 'turnReleased';
        /** What the person had changed before the turn, if it was saved. */
        readonly revisionId?: string | undefined;
        readonly reason?: string | undefined;
      }
  );

/** What the host of the agents asks of a turn. */
export interface TurnCommand {
  readonly type: 'turnCompleted' | 'turnAbandoned' | 'acknowledge';
  readonly key: TurnKey;
}

/** An attempt of a turn is to work in a checkout. */
export interface TurnAdmission {
  readonly key: TurnKey;
  /** Absent: in the project folder. */
  readonly checkoutId?: string | undefined;
  /** The branch that the chat works on. Absent: whichever the checkout has. */
  readonly branch?: string;
  /** What the person asked for. It titles the result. */
  readonly request?: string | undefined;
  /** It works there since before a restart. */
  readonly isAdopted?: boolean;
  /** Another maker's agent, which writes whenever it likes and tells nobody. */
  readonly isOutside?: boolean | undefined;
}

/** Asks for a folder for a branch, or takes one away. The registry answers. */
export type RegistryRequest =
  | {
      readonly type: 'addCheckout';
      readonly requestId?: string | undefined;
      readonly branch: string;
      /** Where a branch without revisions begins. */
      readonly from?: string | undefined;
    }
  | {
      readonly type: 'removeCheckout';
      readonly requestId?: string | undefined;
      readonly checkoutId: string;
    };

/** What pages are to see of a machine has changed. */
export type FacetChanged = {
  [Name in keyof RevisionFacets]: {
    readonly type: 'facetChanged';
    readonly facet: Name;
    readonly value: RevisionFacets[Name];
  };
}[keyof RevisionFacets];

export type RevisionFacets = Pick<
  RevisionStatus,
  'restore' | 'remote' | 'publish' | 'sync' | 'branchVerb'
>;

/** Something to tell the person, which pages get as it is. Its type begins "toast.". */
export interface Toast {
  readonly type: `toast.${string}`;
  readonly [field: string]: unknown;
}

// Branches, remotes and conflicts

export interface BranchFact {
  readonly type: 'branchMerged';
  readonly branch: string;
  readonly into: string;
  readonly revisionId: string;
}

export interface ListedBranch {
  readonly name: string;
  /** Absent where only the backup has it. */
  readonly head?: string | undefined;
  readonly onRemote?: boolean | undefined;
  readonly remoteHead?: string | undefined;
  /** Only the backup has it, and somebody has discarded it as it is there. */
  readonly isDiscarded?: true;
}

export type ConflictFact =
  | {
      readonly type: 'mergeConflicted';
      readonly branch: string;
      readonly into: string;
      readonly paths: readonly string[];
    }
  | { readonly type: 'conflictsChanged' }
  | { readonly type: 'resolutionChanged'; readonly value: ResolutionFacet }
  | {
      readonly type: 'conflictResolved';
      readonly revisionId: string;
      readonly branch?: string | undefined;
    }
  | {
      readonly type: 'conflictMaterialized';
      readonly revisionId: string;
      readonly path: string;
      readonly text: string;
      readonly ours: string;
      readonly theirs: string;
    }
  | {
      readonly type: 'conflictMaterializationFailed';
      readonly revisionId: string;
      readonly path: string;
      readonly reason: string;
    }
  | {
      readonly type: 'turnRequested';
      readonly revisionId: string;
      readonly checkoutId: string;
      readonly branch: string;
      readonly paths: readonly string[];
    };

/** A conflict that waits for a decision. */
export interface ConflictEntry {
  readonly revisionId: string;
  /** The branch that keeps the conflict. */
  readonly line: string;
  /** The branch that it would be merged into. */
  readonly into: string;
  /** Another device recorded it. */
  readonly foreign: boolean;
}

/** Asks the sync machine for a push that the asker waits for. */
export interface SyncNow {
  readonly type: 'syncNow';
  readonly pushId?: string | undefined;
  readonly remote?: string | undefined;
}

export type PushOutcome = 'backedUp' | 'conflicted' | 'failed';

export type RemoteFact =
  | {
      readonly type: 'remoteConnected';
      readonly kind: string;
      readonly url: string;
      readonly name: string;
      /** Saves go there by themselves, and chats too. */
      readonly automaticPush: boolean;
    }
  | { readonly type: 'remoteDisconnected' }
  /** The remote has no room for these files. Empty once it has. */
  | { readonly type: 'quotaRefused'; readonly paths: readonly string[]; readonly message?: string }
  | SyncNow
  | { readonly type: 'pushSettled'; readonly pushId: string; readonly outcome: PushOutcome }
  /** Passes an event on to the sync machine. */
  | { readonly type: 'sync'; readonly event: SyncEvent };

export interface RewriteAnswer {
  readonly branch: string;
  /** Whose revisions count: those of this computer, or those of the backup. */
  readonly keep: 'here' | 'backup';
}

/** What others tell the sync machine, besides minted revisions and the answers to its own cuts. */
export type SyncEvent =
  /** The project closes: nothing more is fetched, but what was saved last is still pushed. */
  | { readonly type: 'closing' }
  | { readonly type: 'sessionChanged' }
  /** The person wants it tried again now. */
  | { readonly type: 'retry' }
  /** Where the project folder stands. */
  | { readonly type: 'branchChanged'; readonly checkoutId: string; readonly branch: string }
  | { readonly type: 'recordsChanged' }
  | ({ readonly type: 'settleRewrite' } & RewriteAnswer)
  /** Another device moved refs. Generation 0 without refs only asks for a pull. */
  | { readonly type: 'remoteMoved'; readonly generation: number; readonly refs: readonly string[] }
  | { readonly type: 'remoteRefused'; readonly code: string; readonly message: string }
  | SyncNow
  | { readonly type: 'pushNow'; readonly pushId: string; readonly repositoryUrl: string };

/** Whatever any machine tells the project machine. */
export type RevisionFact =
  | CutRequest
  | CutAnswer
  | CheckoutStatusChanged
  | RegistryFact
  | RegistryRequest
  | CheckoutChanged
  | FacetChanged
  | Toast
  | TurnFact
  | BranchFact
  | ConflictFact
  | RemoteFact;
