import { computed, effect, signal } from '@preact/signals';
import type {
  ConflictRead,
  ConflictRow,
  RevisionEvent,
  RevisionRequest,
} from '@zorlen/revisions/channel';
import { showNotice } from '../notice/state.ts';
import type { ProjectHistory } from '../project/project-history.ts';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';

export type Side = Extract<RevisionRequest, { readonly type: 'chooseSide' }>['side'];

export interface AgentTask {
  readonly branch: string;
  readonly paths: readonly string[];
}

/** The conflict that the person decides now. They are decided in the order in which they came up. */
export class Decisions {
  readonly conflict = computed<ConflictRow | undefined>(() =>
    this.#history.status.value?.conflicts.at(-1),
  );
  /** Both sides of the conflict. Undefined until they are read. */
  readonly sides = signal<ConflictRead | undefined>(undefined);
  /** Whether the decisions are being saved, and before them what was just typed. */
  readonly isFinishing = signal(false);
  readonly #history: ProjectHistory;

  /** The conflicts that this window gave to an agent. */
  readonly #given = new Set<unknown>();

  constructor(
    history: ProjectHistory,
    scope: Scope,
    giveToAgent: (task: AgentTask, sides: ConflictRead | undefined) => void,
  ) {
    this.#history = history;
    scope.own(
      effect(() => {
        const { value: event } = history.event;
        if (event?.type !== 'turnRequested' || !this.#given.delete(event['revisionId'])) return;
        giveToAgent(event as RevisionEvent & AgentTask, this.sides.peek());
      }),
    );
    // The branch may move on meanwhile, and then one side is another.
    const version = computed(() => {
      const { revisionId, into } = this.conflict.value ?? {};
      const branches = history.status.value?.branches ?? [];
      return `${revisionId} ${branches.find(({ name }) => name === into)?.head}`;
    });
    scope.own(
      effect(() => {
        void this.#read(version.value.split(' ', 1)[0]!);
      }),
    );
  }

  async choose(path: string, side: Side, content?: string): Promise<void> {
    const revisionId = this.conflict.value?.revisionId;
    if (revisionId === undefined) return;
    const text = content === undefined ? {} : { content };
    await this.#history.ask({ type: 'chooseSide', revisionId, path, side, ...text });
  }

  async finish(): Promise<void> {
    const revisionId = this.conflict.value?.revisionId;
    if (revisionId === undefined || this.isFinishing.value) return;
    this.isFinishing.value = true;
    try {
      await this.#history.save(); // what was just typed in any file would be in the way
      await this.#history.ask({ type: 'finishConflict', revisionId });
    } finally {
      this.isFinishing.value = false;
    }
  }

  /** The agent decides on a branch of its own, which the person merges. */
  async askAgent(): Promise<void> {
    const revisionId = this.conflict.value?.revisionId;
    if (revisionId === undefined) return;
    this.#given.add(revisionId);
    await this.#history.ask({ type: 'resolveWithAgent', revisionId });
  }

  async #read(revisionId: string): Promise<void> {
    if (revisionId === 'undefined') {
      this.sides.value = undefined;
      return;
    }
    try {
      const sides = await this.#history.ask({ type: 'readConflict', revisionId });
      if (this.conflict.peek()?.revisionId === revisionId) this.sides.value = sides;
    } catch (error) {
      showNotice(`The conflict can’t be read. ${reasonOf(error)}`);
    }
  }
}
