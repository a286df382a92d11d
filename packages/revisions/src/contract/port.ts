// How everybody reaches the history of a project. Behind the port lies the project's Git repository, but no caller
// can tell: revisions and trees are named by ids, and nobody else starts Git.
//
// Where a name is asked for, "main" is the branch and "refs/…" any ref. Operations that look for something answer
// nothing when it isn't there; all other failures are `RevisionPortError`s.

import type { FileMode } from '@zorlen/types';
import type {
  CommitAuthor,
  ImportProvenance,
  RevisionActor,
  RevisionProvenance,
  RevisionSummary,
  VersionTag,
} from './provenance.ts';
import type { DeferredContent, ImmutableRevisionTree, LfsPointer } from './tree.ts';

export interface AttributesBeside {
  /** The repository's own, which go before all others. */
  readonly repository: string;
  /** What the person has for all projects. */
  readonly persons: string;
}

export interface TextSettings {
  /** For files that no attributes speak of: "input" never writes pairs of CR and LF. */
  readonly autocrlf?: 'true' | 'input' | undefined;
  /** Texts get pairs of CR and LF where the attributes don't say which line ends. */
  readonly writesPairs: boolean;
}

export interface RevisionPort {
  describe(): Promise<RevisionPortDescription>;
  /** Creates the repository, or gets an existing one ready. It can be called again at any time. */
  initStore(options?: InitStoreOptions): Promise<void>;
  /** Packs what many saves have left, if there is enough of it. Best when nobody works. */
  tidyStore(): Promise<void>;
  /** Whether the store holds these revisions with all before them and everything in them. */
  isWhole(revisionIds: readonly string[]): Promise<boolean>;

  readRevision(revisionId: string): Promise<RevisionRecord | undefined>;
  readTree(
    revisionId: string,
    options?: ReadTreeOptions,
  ): Promise<ImmutableRevisionTree | undefined>;
  /** The files of a revision without their contents, or those at these paths. Links and submodules are left out. */
  listTree(
    revisionId: string,
    options?: Pick<ReadTreeOptions, 'paths'>,
  ): Promise<TreeListingEntry[]>;
  /** The bytes by Git's ids. Fails where the store lacks some. */
  readContents(contents: readonly DeferredContent[]): Promise<Map<string, Uint8Array>>;
  /** How Git stores and writes the lines of texts where the attributes don't say it. */
  textSettings(): Promise<TextSettings>;
  /** Which of these contents, by Git's ids, some revision has as they are. */
  recordedAmong(oids: Iterable<string>): Promise<ReadonlySet<string>>;
  /** Begins to take contents into the store that no revision has yet. */
  takeContents(options?: {
    /** Their contents are in the store already. */
    readonly present?: string | undefined;
  }): Promise<ContentIntake>;
  /** Writes the revision. No branch moves yet. Fails with a `MissingContentsError` where the store lacks a deferred file. */
  writeRevision(revision: NewRevision): Promise<RevisionReceipt>;
  /** The trees and labels of a revision that stands for an undecided conflict. */
  conflicts(revisionId: string): Promise<RecordedConflict | undefined>;

  /**
   * Keeps a file's bytes beside the commits. They are read piece by piece, so the file may be of any size, and a second
   * time when they are new.
   */
  storeLargeObject(open: () => AsyncIterable<Uint8Array>): Promise<LfsPointer>;
  readLargeObject(pointer: LfsPointer): Promise<Uint8Array | undefined>;
  /** Who could keep large files. To be asked only where there are some, since Git LFS takes its time to answer. */
  largeFileKeepers(): Promise<LargeFileKeepers>;
  /** Makes a file of it. False where this computer lacks the object. */
  copyLargeObject(path: string, pointer: LfsPointer): Promise<boolean>;
  /**
   * Brings objects that this computer lacks from the backup, and from where the person has had some fetched before. Their
   * bytes go where `readLargeObject` reads. Fails with a `LargeObjectsElsewhereError` where only another remote can have
   * them.
   */
  fetchLargeObjectsByOid(
    pointers: readonly LfsPointer[],
    options?: FetchLargeObjectsOptions,
  ): Promise<void>;
  /** The person wants large objects from this remote of the repository. */
  agreeToLargeObjectsFrom(url: string): Promise<void>;
  /** Tells the person's own Git that the bytes of these files have come. The map has what lay there before. */
  noteFilledFiles(
    root: string | undefined,
    placeholders: ReadonlyMap<string, Uint8Array>,
  ): Promise<void>;
  /** Tells it that files are no edits in whose place earlier versions lie, until the new ones have come. */
  noteEarlierFiles(root: string | undefined, paths: readonly string[]): Promise<void>;

  /** Moves a ref only if it still names what the caller expects. */
  updateRef(update: RefUpdate): Promise<RefUpdateOutcome>;
  readRef(name: string): Promise<string | undefined>;
  /** Where the project folder stands, or nothing while it is on no branch. */
  readHead(): Promise<HeadRecord | undefined>;
  /**
   * Takes the project folder to a branch, whatever its files are. With `isAlone`, it fails while another program changes them: a
   * "git reset" would end on that branch, and take it to where it had begun.
   */
  setHead(branch: string, options?: { readonly isAlone?: boolean }): Promise<void>;
  /** Branches by the beginning of their names, or refs where the prefix begins "refs/". */
  listRefs(prefix?: string): Promise<NamedHead[]>;
  tag(version: VersionTagRequest): Promise<VersionTag>;
  listTags(): Promise<VersionTag[]>;

  /** Revisions, newest first, and none before one of its children. Without heads, those of all branches. */
  log(options?: LogOptions): Promise<RevisionEntry[]>;
  divergence(pair: { readonly head: string; readonly base: string }): Promise<Divergence>;
  /** The latest revision that both have in their history, if there is one. */
  mergeBase(one: string, other: string): Promise<string | undefined>;
  /** What each revision changed. Those without changes, and merges, are absent. */
  firstParentChanges(revisionIds: readonly string[]): Promise<Map<string, RevisionChange[]>>;
  /** What the revisions have made of a file. Merges are among them where any side had it otherwise. */
  changesOfFile(
    revisionIds: readonly string[],
    path: string,
  ): Promise<Map<string, RevisionFileChange>>;
  /** The files that one has under another name than the other, changed or not. */
  renames(pair: { readonly from: string; readonly to: string }): Promise<RevisionRename[]>;
  /** The files that differ. Without `from`, every file counts as added. */
  diff(pair: { readonly from?: string; readonly to: string }): Promise<RevisionChange[]>;

  // Checkouts. Where a root is asked for, its absence means the project folder.

  listWorktrees(): Promise<CheckoutPlace[]>;
  /** The revisions that were checked out since an earlier position in the list of them, and the position now. */
  headsSince(
    position: number,
    root?: string,
  ): Promise<{
    readonly heads: readonly string[];
    readonly position: number;
    /** What the person's own Git has done there meanwhile. */
    readonly personsMoves: readonly PersonsMove[];
  }>;
  /**
   * The revisions in which Git may have put away what somebody had changed in the project folder: stashes made since, and the
   * heads of branches that the folder has left. The time is in milliseconds since 1970.
   */
  putAwaySince(time: number): Promise<readonly string[]>;
  /** A text that changes whenever `headsSince` has more to tell. It takes two looks at the disk, so it can be asked each second. */
  movesMark(root?: string): Promise<string>;
  /** When the person's Git asked them for the words of a commit that hasn't come since. They may have given it up. */
  commitAskedAt(root?: string): Promise<number | undefined>;
  /** The folder in which the person's own Git has the files of the branch, if it isn't one of these checkouts. */
  personsFolderOf(branch: string): Promise<string | undefined>;
  /** Whether somebody is making a checkout of the branch, or was killed while they did. */
  hasDraftCheckout(branch: string): Promise<boolean>;
  /** Removes what such a process has left. */
  removeDraftCheckout(branch: string): Promise<void>;
  /**
   * The project and its checkouts know each other by their paths. Brings them together again where the project was renamed, or
   * moved or copied with all around it. Nobody else may have it open: another computer can know the same folders by other paths.
   */
  findMovedCheckouts(): Promise<void>;
  addCheckout(checkout: {
    readonly branch: string;
    /** Where a branch without revisions begins. */
    readonly from?: string;
    /** Writes the files of the revision into the new folder. It is no checkout before they are there. */
    readonly fill: (root: string, revisionId: string) => Promise<void>;
  }): Promise<CheckoutPlace>;
  /** Removes the checkout's folder, also with files that no revision has. */
  removeCheckout(checkoutId: string): Promise<void>;
  /** What the person has under way with Git itself. */
  gitOperation(root?: string): Promise<GitOperationInProgress | undefined>;
  /**
   * A text that changes whenever somebody has taken the checkout to another branch, also if it has come back since. Whoever is
   * about to do so is waited for.
   */
  headMark(root?: string): Promise<string>;
  /** A text that changes whenever somebody has written the index, as Git does last before it moves the checkout. */
  indexMark(root?: string): Promise<string>;
  /** Removes the lock that another program has left on the index then. */
  removeIndexLock(since: number, root?: string): Promise<void>;
  /** Which paths the rules leave out; folders end in "/". Without paths, all of them. */
  ignoredPaths(root?: string, paths?: readonly string[]): Promise<IgnoredPaths>;
  /** Which of these new files the rules leave out where `ignoredPaths` doesn't look: below folders with a Git of their own. */
  ignoredInRepositories(root: string | undefined, paths: readonly string[]): Promise<string[]>;
  /** Files that neither the head has nor the rules leave out. */
  newPaths(root?: string): Promise<readonly string[]>;
  /** Files that the head has although the rules leave them out. */
  savedThoughIgnored(root?: string): Promise<readonly string[]>;
  /** Which of the paths would be left out if these were all ignore files of the folder. */
  ignoredWith(
    ignoreFiles: ReadonlyMap<string, Uint8Array>,
    paths: readonly string[],
  ): Promise<string[]>;
  /** The rule that leaves out each of the paths, if there is one. The context has the rules beside the ignore files. */
  ignoreRulesFor(
    ignoreFiles: ReadonlyMap<string, Uint8Array>,
    paths: readonly string[],
    context: string,
  ): Promise<Map<string, IgnoreRule>>;
  /** What Git knows of the files' attributes beside the attributes files of the project. */
  attributesBeside(): Promise<AttributesBeside>;
  /** Whether a folder with a repository of its own is a submodule, also one of another branch. */
  isSubmodule(folder: string, root?: string): Promise<boolean>;
  /** All rules of `ignoredPaths` that stand outside of the project's ignore files. */
  ignoreContext(root?: string): Promise<string>;
  /** Among these, the rules of the checkout that go on leaving out what its ignore files no longer do. */
  stayingRules(root?: string): Promise<string[]>;
  setStayingRules(root: string | undefined, rules: readonly string[]): Promise<void>;

  listRemotes(): Promise<RevisionRemote[]>;
  setRemote(remote: RemoteSettings): Promise<void>;
  removeRemote(
    name: string,
    options?: {
      /** The person's own Git goes on knowing it. */
      readonly keepsSettings?: boolean;
    },
  ): Promise<void>;
  /** Asks a configured remote by its name, or an address that needn't be configured. */
  listRemoteRefs(
    remote: string | RemoteAddress,
    options?: Attendance & { readonly signal?: AbortSignal | undefined },
  ): Promise<NamedHead[]>;
  fetch(request: FetchRequest): Promise<{ readonly refs: readonly FetchedRef[] }>;
  /** Takes over the versions of the remote. Ours make room where both have given the same number. */
  takeVersions(remote: string, fetched: readonly FetchedRef[]): Promise<void>;
  push(request: PushRequest): Promise<PushReport>;
  /** Fails where the remote doesn't let the person in so. Nothing changes there, and their own Git has no say. */
  tryAccess(request: AccessRequest): Promise<void>;
}

export interface RevisionPortDescription {
  readonly engine: 'native-git';
  readonly version: string;
  readonly objectFormat: ObjectFormat;
  readonly changeIds: true;
  readonly conflictsAsValues: true;
  readonly transports: true;
  readonly nWayMerge: false;
  /** Whether branches can have folders of their own. */
  readonly checkouts: boolean;
  readonly largeObjects: true;
  /** Whether the disk takes "A.txt" and "a.txt" for one file. */
  readonly ignoreCase?: true;
  /** Links can't be made here: files with their targets as texts take their place. */
  readonly lacksLinks?: true;
  /** The disk keeps no modes: files have those of the head. */
  readonly lacksModes?: true;
  readonly keepsLargeObjectFiles: true;
}

export interface LargeFileKeepers {
  /** Git LFS is on this computer. */
  readonly hasGitLfs: boolean;
  /** The person made the repository, and decides how it keeps large files. */
  readonly isAdopted: boolean;
}

/** The digests that a repository names its objects by. */
export type ObjectFormat = 'sha1' | 'sha256';

export interface InitStoreOptions {
  /** False leaves the project's own files alone. */
  readonly createSetupFiles?: boolean;
  readonly additionalIgnores?: readonly string[];
}

// Revisions

export interface RevisionEntry {
  readonly id: string;
  /** Empty when another program made the commit. */
  readonly changeId: string;
  readonly parents: readonly string[];
  readonly treeId: string;
  readonly summary: RevisionSummary;
  readonly provenance: RevisionProvenance | ImportProvenance;
  /** Whom a commit of another program names. */
  readonly authorName?: string;
  readonly authorAccountId?: string;
  readonly conflicted: boolean;
}

export interface RevisionRecord extends Pick<
  RevisionEntry,
  'id' | 'parents' | 'treeId' | 'provenance' | 'summary'
> {
  readonly receipt: RevisionReceipt;
}

export interface RevisionReceipt {
  readonly commitId: string;
  readonly treeId: string;
  readonly conflicted: boolean;
}

export interface NewRevision {
  readonly tree: ImmutableRevisionTree;
  /** The first one is the revision that the files were changed from. */
  readonly parents: readonly string[];
  readonly provenance: RevisionProvenance;
  /** A function gets what differs from the first parent. */
  readonly summary: RevisionSummary | ((changes: readonly RevisionChange[]) => RevisionSummary);
  /** False records every file as it is, however large. */
  readonly largeObjects?: boolean;
  readonly conflict?: RecordedConflict;
  /** Takes the place of the name and address that the provenance gives. */
  readonly commitAuthor?: CommitAuthor;
}

/** Ours, the base and theirs in turn: an odd number of them, at least 3. */
export interface RecordedConflict {
  readonly trees: readonly string[];
  readonly labels: readonly string[];
}

export interface ReadTreeOptions {
  /** Paths that the revision lacks are skipped. */
  readonly paths?: readonly string[];
  /** False reads only what else the revision has, such as links. */
  readonly files?: false;
  /**
   * What becomes of large objects. Without it they are fetched where needed. "local" leaves the pointers of those that
   * this computer lacks; "stored" fetches them too, but leaves all files as pointers.
   */
  readonly largeObjects?: 'local' | 'stored';
  readonly signal?: AbortSignal;
}

export interface TreeListingEntry {
  readonly path: string;
  readonly oid: string;
  readonly mode: FileMode;
  readonly size: number;
}

export interface ContentIntake {
  /** Whether the revision that was named has this content. */
  isPresent(oid: string): boolean;
  /** Takes a content with Git's id of it. Once this settles, nobody needs to keep the bytes in memory. */
  add(oid: string, content: Uint8Array): Promise<void>;
  /** Settles once the store has them all. To be called also after a failure. */
  end(): Promise<void>;
}

export interface FetchLargeObjectsOptions {
  readonly signal?: AbortSignal | undefined;
  /** Hears of each object once it is here, also when others fail. */
  readonly onLargeObject?: (oid: string) => void;
}

// Refs and history

export interface NamedHead {
  readonly name: string;
  readonly head: string;
}

export interface HeadRecord {
  readonly branch: string;
  /** Absent until the branch has a revision. */
  readonly head?: string;
}

export interface RefUpdate {
  readonly name: string;
  /** Absent: the ref must not exist yet. */
  readonly expectedHead?: string | undefined;
  /** Absent: the ref is deleted. */
  readonly head?: string | undefined;
}

export type RefUpdateOutcome =
  | {
      readonly status: 'updated';
      readonly name: string;
      readonly previousHead?: string | undefined;
      readonly head?: string | undefined;
    }
  | {
      readonly status: 'conflicted';
      readonly name: string;
      readonly expectedHead?: string | undefined;
      readonly actualHead?: string | undefined;
      readonly proposedHead?: string | undefined;
    };

export interface VersionTagRequest {
  readonly revisionId: string;
  readonly name: string;
  /** The number of an existing version, to rename it. */
  readonly number?: number | undefined;
  readonly id?: string;
  readonly note?: string | undefined;
  readonly actor: RevisionActor;
  readonly createdAt?: number;
}

export interface LogOptions {
  readonly heads?: readonly string[];
  /** Leaves these revisions out, and all that are in their history. */
  readonly without?: readonly string[];
  readonly limit?: number;
}

export interface Divergence {
  /** How many revisions only `head` has. */
  readonly ahead: number;
  /** How many only `base` has. */
  readonly behind: number;
}

export interface RevisionChange {
  readonly path: string;
  readonly kind: 'added' | 'modified' | 'deleted';
}

export interface RevisionFileChange extends RevisionChange {
  /** Git's id of the new contents. Zeros where the file was deleted. */
  readonly oid: string;
}

export interface RevisionRename {
  readonly from: string;
  readonly to: string;
}

// Checkouts

/** A folder with the files of one branch: the project folder itself ("live"), or one that belongs to a branch. */
export interface CheckoutPlace {
  readonly id: string;
  readonly projectId: string;
  readonly root: string;
  readonly kind: 'live' | 'linked';
  readonly branch?: string;
  readonly baseRevisionId?: string;
}

/** The person's own Git has taken a checkout from one revision to another, or has put its files back. */
export interface PersonsMove {
  /** Absent where the branch had no revision yet. */
  readonly from?: string;
  readonly to: string;
  /** It took the files as they lay there. In all other moves, Git writes them. */
  readonly isCommit: boolean;
}

export interface IgnoredPaths {
  readonly paths: readonly string[];
  /** Ignore files that are no texts, such as pipes. What the head has in their places goes on holding. */
  readonly odd: readonly string[];
}

export interface IgnoreRule {
  /** The ignore file, or another place of rules. */
  readonly file: string;
  /** Its line, from 1 on. */
  readonly line: number;
}

export interface GitOperationInProgress {
  /**
   * "locked": another program is writing the index. "sparse": only a part of the files is checked out, and all others would
   * look as if somebody had deleted them.
   */
  readonly kind: 'rebase' | 'merge' | 'cherryPick' | 'revert' | 'detached' | 'locked' | 'sparse';
  /** When the lock was taken, in milliseconds since 1970. */
  readonly since?: number;
  /** The rest of the rebase starts programs. */
  readonly runsCommands?: true;
  /** The branch that a detached head left. */
  readonly branch?: string;
}

// Remotes

export interface RemoteAddress {
  readonly name: string;
  readonly url: string;
}

export interface RemoteSettings extends RemoteAddress {
  readonly provider?: 'github';
  /** The provider's number of the repository. */
  readonly repositoryId?: string;
  /** The project's id in the maker's cloud. The folder may get another one. */
  readonly cloudProjectId?: string;
  readonly fetchOnly?: boolean;
  /** It only gets what is published, while the project is kept elsewhere or nowhere. */
  readonly publishOnly?: boolean;
}

export interface RevisionRemote extends RemoteAddress {
  /** "qiv": the backup in the maker's cloud. */
  readonly kind: 'qiv' | 'git';
  /**
   * The person connected it on this computer. All others are remotes of their own Git, which stay as they are and get
   * nothing.
   */
  readonly isConnected: boolean;
  /** It gets what is published, and nothing else. */
  readonly isForPublishing?: true;
  /** The repository says that it was connected, which anybody may have written. Nobody has agreed to it here. */
  readonly isProposed?: true;
  /** The person has had large files fetched from there. */
  readonly givesLargeObjects?: true;
  readonly provider?: 'github';
  readonly repositoryId?: string;
  readonly cloudProjectId?: string;
  readonly fetchOnly?: true;
}

export interface FetchRequest {
  readonly remote: string;
  readonly refs: readonly string[];
  /**
   * What the caller just listed. Of these refs, only those are fetched that have moved, and copies of others are
   * forgotten.
   */
  readonly advertised?: readonly NamedHead[];
  readonly signal?: AbortSignal | undefined;
}

export interface FetchedRef extends NamedHead {
  /** What the remote had when it was asked before. */
  readonly before?: string | undefined;
}

export interface Attendance {
  /** The person waits for it: their Git may open a window where they sign in, and nothing is put off. */
  readonly isAsked?: boolean | undefined;
}

export interface AccessRequest {
  /** The address of a repository. */
  readonly url: string;
  /** What signs the person in there. */
  readonly authorization: string;
  /** They only want to read. */
  readonly fetchOnly?: boolean | undefined;
  readonly signal?: AbortSignal | undefined;
}

export interface PushRequest extends Attendance {
  readonly remote: string;
  readonly refs: readonly {
    readonly name: string;
    /** What the remote has to have under this name, or the ref is rejected. */
    readonly expected?: string | undefined;
    /** The person wants what the remote has there replaced, also by something that doesn't contain it. */
    readonly replaces?: boolean | undefined;
  }[];
  /** All refs move or none. */
  readonly atomic?: boolean;
  /** Where the remote's provider wants it, in place of the configured address. */
  readonly repositoryUrl?: string | undefined;
  /** The authorization of the person's session with that provider. */
  readonly session?: string;
  readonly signal?: AbortSignal | undefined;
}

export interface PushReport {
  readonly refs: readonly RefPushOutcome[];
  /**
   * What the remote lacks because it takes no large files, or because this computer has no Git LFS. They stay owed, and are tried
   * again now and then.
   */
  readonly largeFilesLeft: readonly LargeFile[];
}

/** A file whose bytes lie beside the commits. */
export interface LargeFile extends LfsPointer {
  readonly path: string;
}

export type RefPushOutcome =
  | { readonly status: 'updated' | 'upToDate'; readonly name: string; readonly head: string }
  /** "leaseLost": the remote has something else under the name than was expected. */
  | {
      readonly status: 'rejected';
      readonly name: string;
      readonly reason: string;
      /** The host's own rules forbid it, or something else that came with the same push. */
      readonly isDeclined?: true;
    };
