import { computed, signal } from '@preact/signals';
import { Topic } from '@zorlen/core';
import type {
  FileChange,
  RevisionAnswer,
  RevisionChannelFrame,
  RevisionEvent,
  RevisionRequest,
  RevisionRow,
  RevisionStatus,
  UnsavedFiles,
} from '@zorlen/revisions/channel';
import { FIRST_ROWS, RevisionList } from './revision-list.ts';
import { closeNotice, notice, showForNow, type Notice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import { connectAgentHost, type AgentChannel } from './agent-channel.ts';
import { followService } from './follow-service.ts';
import { tellOfHistory, withdrawOffer } from './history-notices.ts';
import type { Project } from './project.ts';
import type { ServiceConnection } from './service-connection.ts';

const operations = {
  rebase: 'the end of a rebase',
  merge: 'the end of a merge',
  cherryPick: 'the end of a cherry-pick',
  revert: 'the end of a revert',
  locked: 'another program',
} as const;

const remedies = {
  name: 'Rename it.',
  unreadable: 'Another program keeps it to itself, or Qiv may not read it.',
  size: 'It is too large. Let Git LFS keep it, or ignore it.',
  filter: 'It goes through a filter of Git, which may encrypt it. Save it with Git itself.',
  rules: 'It is no text, so what it said before goes on holding. Remove it.',
} as const;

const times = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

/** The person waits for it, and their own text is still to be written. */
const KEEP_MILLISECONDS = 5000;

/** Their message to the agent waits for it, and so does the question before a deletion. */
const LOOK_MILLISECONDS = 2000;

const after = <Value>(milliseconds: number, value: Value): Promise<Value> =>
  new Promise((resolve) => setTimeout(resolve, milliseconds, value));

type Waiting = NonNullable<RevisionStatus['waiting']>;

export interface ShownRevision {
  readonly row: RevisionRow;
  /** Undefined until the changes are read. */
  readonly changes: readonly Pick<FileChange, 'path' | 'kind'>[] | undefined;
}

/** The history of a project. While this is connected, the project is saved as it is edited. */
export class ProjectHistory {
  readonly list = new RevisionList((request) => this.ask(request));
  /** The revision that the person looks at. */
  readonly shown = signal<ShownRevision | undefined>(undefined);
  /** The branch whose files the person looks at beside their own. */
  readonly otherBranch = signal<string | undefined>(undefined);
  /** Tells its name each time that the person asks to see it, since another tab may hide it by then. */
  readonly looks = new Topic<string>({ name: 'branch-looks' });
  /** What happened last. */
  readonly event = signal<RevisionEvent | undefined>(undefined);
  /** How everything stands. Undefined until the services tell it. */
  readonly status = signal<RevisionStatus | undefined>(undefined);
  /** The branches that people work on, without discarded ones and those that keep conflicts. */
  readonly branches = computed(() =>
    (this.status.value?.branches ?? []).filter(
      ({ name, isDiscarded }) => !name.startsWith('conflicts/') && !isDiscarded,
    ),
  );
  /** Whether the files are saved, in a few words, and why not. */
  readonly words = computed(() => this.#wordsOf(this.status.value, this.#problem.value));
  /** The person has left all branches with their own Git. Nothing is saved until they begin one. */
  readonly isOnNoBranch = computed(() => {
    const { waiting, line } = this.status.value ?? {};
    return waiting?.kind === 'detached' && line === undefined;
  });
  readonly #problem = signal<string | undefined>(undefined);
  readonly #channel: ServiceConnection<AgentChannel>;
  readonly #scope: Scope;
  /** A notice that asks for something, or offers to take something back, until a change of the status after which that is void. */
  #offer:
    | { readonly notice: Notice; isOver(before: RevisionStatus, now: RevisionStatus): boolean }
    | undefined;

  constructor(project: Project, scope: Scope) {
    this.#scope = scope;
    this.#channel = connectAgentHost(project, scope);
    scope.own(withdrawOffer);
    void followService(
      scope.signal,
      (signal) => this.#listen(signal),
      (error) => (this.#problem.value = reasonOf(error)),
    );
  }

  /** Tells that something of it can't be read, until the project is left. */
  tellUnread(error: unknown): void {
    this.#scope.own(showForNow(`The history can’t be read. ${reasonOf(error)}`));
  }

  async save(): Promise<void> {
    const answer = await this.ask({ type: 'save' });
    if (answer.status === 'failed') this.#problem.value = answer.reason;
  }

  /**
   * Saves what is about to be replaced or deleted, as far as that can be done soon. Of the file at the path, it also saves what
   * an agent has written that still works.
   */
  async keepSaved(path?: string): Promise<void> {
    const saved = this.ask({ type: 'save', path }).catch(() => undefined);
    await Promise.race([saved, after(KEEP_MILLISECONDS, undefined)]);
  }

  /** Whether the person keeps the file, or some of a folder, out of the history, as with a key. Undefined if that takes long. */
  isLeftOut(path: string): Promise<boolean | undefined> {
    // Without a history, no rule holds.
    const answer = this.ask({ type: 'isLeftOut', path }).catch(() => false);
    return Promise.race([answer, after(LOOK_MILLISECONDS, undefined)]);
  }

  /** Finds branches that were made in a terminal. */
  lookForBranches(): void {
    this.ask({ type: 'readBranches' }).catch(() => undefined); // those that are known can be chosen all the same
  }

  /** Shows the files of a branch. No file moves. */
  lookAt(branch: string | undefined): void {
    const other = branch === this.status.value?.line?.name ? undefined : branch;
    this.otherBranch.value = other;
    if (other !== undefined) this.looks.emit(other);
  }

  /** Shows what changed in a revision, wherever it stands. Returns whether it is still there. */
  async find(revisionId: string): Promise<boolean> {
    if (this.shown.value?.row.revisionId === revisionId) return true;
    const row = await this.rowOf(revisionId);
    if (row) await this.#show(row);
    return row !== undefined;
  }

  /** Shows what changed in a revision, or hides it again. */
  async toggle(row: RevisionRow): Promise<void> {
    if (this.shown.value?.row.revisionId === row.revisionId) this.shown.value = undefined;
    else await this.#show(row);
  }

  async #show(row: RevisionRow): Promise<void> {
    this.shown.value = { row, changes: undefined };
    const { revisionId: to, before: from, path } = row;
    const changed = await this.ask({ type: 'changes', to, ...(from !== undefined && { from }) });
    // A decision for the branch's own side changes nothing there, and the file can be brought back from it all the same.
    const isMissing = path !== undefined && !changed.some((change) => change.path === path);
    const changes = isMissing ? [{ path, kind: 'modified' as const }, ...changed] : changed;
    const { value: shown } = this.shown; // somebody may have hidden it meanwhile
    if (shown?.row === row) this.shown.value = { row, changes };
  }

  /** The revision as the list has it: files of one name in two languages keep their endings beside each other. */
  async rowOf(revisionId: string): Promise<RevisionRow | undefined> {
    const latest = await this.ask({ type: 'history', limit: FIRST_ROWS });
    const listed = latest.find((row) => row.revisionId === revisionId);
    if (listed) return listed;
    const [row] = await this.ask({ type: 'history', from: revisionId, limit: FIRST_ROWS });
    return row;
  }

  async ask<Request extends RevisionRequest>(
    request: Request,
  ): Promise<RevisionAnswer<Request['type']>> {
    const channel = await this.#channel.client;
    return (await channel.call('revision', { request })) as RevisionAnswer<Request['type']>;
  }

  async #listen(signal: AbortSignal): Promise<void> {
    const channel = await this.#channel.client;
    for await (const frame of channel.listen('revisions', undefined, { signal })) {
      await this.#hear(frame as RevisionChannelFrame);
    }
  }

  async #hear(frame: RevisionChannelFrame): Promise<void> {
    if (frame.kind === 'event') {
      if (frame.value.type === 'revisions.unavailable') {
        this.#problem.value = String(frame.value['message']);
      }
      this.event.value = frame.value;
      this.#tell(frame.value);
      return;
    }
    const before = this.status.value;
    this.status.value = frame.value;
    this.#problem.value = undefined;
    const isRead = this.list.rows.value !== undefined;
    const { headRevisionId, line } = frame.value;
    if (before && this.#offer?.isOver(before, frame.value)) withdraw(this.#offer.notice);
    if (this.otherBranch.value === line?.name) this.lookAt(undefined); // it was switched to
    // On no branch there are no rows, also where the next branch begins at that revision.
    const hasMoved = headRevisionId !== before?.headRevisionId || line?.name !== before?.line?.name;
    if (!isRead || hasMoved) await this.list.refresh();
  }

  #tell(event: RevisionEvent): void {
    const { value: before } = notice;
    tellOfHistory(event, this);
    const { value: told } = notice;
    if (!told || told === before) return;
    if (ofProjectAlone.has(event.type)) this.#scope.own(() => withdraw(told));
    if (event.type === 'toast.restored') {
      const canUndo = ({ restore }: RevisionStatus) => restore.canUndoRestore;
      this.#offer = { notice: told, isOver: (before, now) => canUndo(before) && !canUndo(now) };
    }
    if (event.type === 'toast.branch') {
      const isMerge = ({ headRevisionId }: RevisionStatus) =>
        headRevisionId === event['revisionId'];
      this.#offer = { notice: told, isOver: (before, now) => isMerge(before) && !isMerge(now) };
    }
    if (event.type === 'toast.error') {
      // It may have asked for a decision that has been made since.
      const isOver = (before: RevisionStatus, now: RevisionStatus) =>
        now.conflicts.length < before.conflicts.length;
      this.#offer = { notice: told, isOver };
    }
  }

  #wordsOf(status: RevisionStatus | undefined, problem: string | undefined) {
    if (problem !== undefined) return { short: 'Not saved', long: problem };
    if (!status) return unknown;
    if (status.waiting) {
      const short = status.waiting.kind === 'detached' ? 'Not saved' : 'Waiting';
      return { short, long: waitingWords(status.waiting) };
    }
    if (status.minting) return { short: 'Saving …', long: 'The files are being saved.' };
    if (status.attention > status.conflicts.length) {
      const { failure = 'The files could not be saved.' } = status;
      return { short: 'Not saved', long: `${failure} Qiv tries again soon.` };
    }
    if (status.unsaved) return { short: 'Not all saved', long: unsavedWords(status.unsaved) };
    if (!status.isCompared) return unknown;
    return status.dirty
      ? { short: 'Edited', long: 'The files are saved when you pause.' }
      : { short: 'Saved', long: 'All files are in the history.' };
  }
}

function withdraw(told: Notice): void {
  if (notice.value === told) closeNotice();
}

/** What would be wrong about the next project that is opened. */
const ofProjectAlone: ReadonlySet<string> = new Set([
  'toast.ownRepository',
  'toast.error',
  'switchRefused',
]);

/** Nothing is said of files that nobody has looked at since the start. */
const unknown = { short: '', long: '' };

function waitingWords({ kind, since }: Waiting): string {
  if (kind === 'detached') return 'These files are on no branch, so they aren’t saved.';
  if (kind === 'sparse') {
    return 'Saving waits, since only a part of the files is checked out. Run “git sparse-checkout disable” to go on.';
  }
  if (kind !== 'locked' || since === undefined) return `Saving waits for ${operations[kind]}.`;
  return `Saving waits for another program, which has locked the history since ${times.format(since)}.`;
}

function unsavedWords({ count, path, reason }: UnsavedFiles): string {
  if (count === 1) return `1 file can’t be saved: ${path}. ${remedies[reason]}`;
  return `${count} files can’t be saved, such as ${path}. ${remedies[reason]}`;
}
