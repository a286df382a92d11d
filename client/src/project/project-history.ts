import { computed, signal } from '@preact/signals';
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
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import { connectAgentHost, type AgentChannel } from './agent-channel.ts';
import { followService } from './follow-service.ts';
import { tellOfHistory } from './history-notices.ts';
import type { Project } from './project.ts';
import type { ServiceConnection } from './service-connection.ts';

/** How many revisions are read at first. More are read when the person asks for them. */
const PAGE_ROWS = 100;

const operations = {
  rebase: 'a rebase',
  merge: 'a merge',
  cherryPick: 'a cherry-pick',
  revert: 'a revert',
  detached: 'a commit that is checked out without a branch',
  locked: 'another program',
} as const;

const remedies = {
  name: 'Rename it.',
  unreadable: 'Another program keeps it to itself, or Qiv may not read it.',
  size: 'It is too large. Let Git LFS keep it, or ignore it.',
} as const;

const times = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

type Waiting = NonNullable<RevisionStatus['waiting']>;

export interface ShownRevision {
  readonly row: RevisionRow;
  /** The id of the revision before this one. Undefined for the first one, and until it is known. */
  readonly before: string | undefined;
  /** Undefined until the changes are read. */
  readonly changes: readonly Pick<FileChange, 'path' | 'kind'>[] | undefined;
}

/** The history of a project. While this is connected, the project is saved as it is edited. */
export class ProjectHistory {
  /** The revisions, the latest first. Undefined until they are read. */
  readonly rows = signal<readonly RevisionRow[] | undefined>(undefined);
  readonly hasMore = signal(false);
  /** The revision that the person looks at. */
  readonly shown = signal<ShownRevision | undefined>(undefined);
  /** What happened last. */
  readonly event = signal<RevisionEvent | undefined>(undefined);
  /** How everything stands. Undefined until the services tell it. */
  readonly status = signal<RevisionStatus | undefined>(undefined);
  /** Whether the files are saved, in a few words, and why not. */
  readonly words = computed(() => this.#wordsOf(this.status.value, this.#problem.value));
  readonly #problem = signal<string | undefined>(undefined);
  readonly #channel: ServiceConnection<AgentChannel>;

  constructor(project: Project, scope: Scope) {
    this.#channel = connectAgentHost(project, scope);
    void followService(
      scope.signal,
      (signal) => this.#listen(signal),
      (error) => (this.#problem.value = reasonOf(error)),
    );
  }

  async save(): Promise<void> {
    const answer = await this.ask({ type: 'save' });
    if (answer.status === 'failed') this.#problem.value = answer.reason;
  }

  async read(count = Math.max(PAGE_ROWS, this.rows.value?.length ?? 0)): Promise<void> {
    const rows = await this.ask({ type: 'history', limit: count + 1 });
    this.hasMore.value = rows.length > count;
    this.rows.value = rows.slice(0, count);
  }

  readMore(): Promise<void> {
    return this.read((this.rows.value?.length ?? 0) + PAGE_ROWS);
  }

  /** Shows what changed in a revision, wherever it stands. */
  async find(revisionId: string, branch?: string): Promise<boolean> {
    const isIt = (row: RevisionRow) => row.revisionId === revisionId;
    if (this.shown.value && isIt(this.shown.value.row)) return true;
    const known = this.rows.value?.find(isIt);
    if (known) {
      await this.show(known);
      return true;
    }
    const rows = await this.ask({ type: 'history', ...(branch !== undefined && { branch }) });
    const row = rows.find(isIt);
    if (row) await this.#showAmong(rows, row);
    return row !== undefined;
  }

  /** Shows what changed in a revision, or hides it again. */
  async show(row: RevisionRow): Promise<void> {
    if (this.shown.value?.row.revisionId === row.revisionId) {
      this.shown.value = undefined;
      return;
    }
    const isLast = this.rows.value?.at(-1)?.revisionId === row.revisionId;
    this.shown.value = { row, before: undefined, changes: undefined };
    if (this.hasMore.value && isLast) await this.readMore();
    await this.#showAmong(this.rows.value ?? [], row);
  }

  async #showAmong(rows: readonly RevisionRow[], row: RevisionRow): Promise<void> {
    this.shown.value = { row, before: undefined, changes: undefined };
    const place = rows.findIndex(({ revisionId }) => revisionId === row.revisionId);
    const before = rows[place + 1]?.revisionId;
    const changes = await this.ask({
      type: 'changes',
      to: row.revisionId,
      ...(before !== undefined && { from: before }),
    });
    if (this.shown.value.row === row) this.shown.value = { row, before, changes };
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
      tellOfHistory(frame.value, this);
      return;
    }
    const before = this.status.value?.headRevisionId;
    this.status.value = frame.value;
    this.#problem.value = undefined;
    if (!this.rows.value || frame.value.headRevisionId !== before) await this.read();
  }

  #wordsOf(status: RevisionStatus | undefined, problem: string | undefined) {
    if (problem !== undefined) return { short: 'Not saved', long: problem };
    if (!status) return { short: '', long: '' };
    if (status.waiting) return { short: 'Waiting', long: waitingWords(status.waiting) };
    if (status.minting) return { short: 'Saving …', long: 'The files are being saved.' };
    if (status.attention > status.conflicts.length) {
      const { failure = 'The files could not be saved.' } = status;
      return { short: 'Not saved', long: `${failure} Qiv tries again soon.` };
    }
    if (status.unsaved) return { short: 'Not all saved', long: unsavedWords(status.unsaved) };
    return status.dirty
      ? { short: 'Edited', long: 'The files are saved when you pause.' }
      : { short: 'Saved', long: 'All files are in the history.' };
  }
}

function waitingWords({ kind, since }: Waiting): string {
  if (kind !== 'locked' || since === undefined) return `Saving goes on after ${operations[kind]}.`;
  return `Saving waits for another program, which has locked the history since ${times.format(since)}.`;
}

function unsavedWords({ count, path, reason }: UnsavedFiles): string {
  if (count === 1) return `1 file can’t be saved: ${path}. ${remedies[reason]}`;
  return `${count} files can’t be saved, such as ${path}. ${remedies[reason]}`;
}

/** What a revision is called. Its record also says on which occasion Qiv saved the files, in a word of the program. */
export function titleOf({ summary }: RevisionRow): string {
  return summary.replace(/^Saved changes \([a-z]+\)$/, 'Saved changes');
}
