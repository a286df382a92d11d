import type {
  ApprovalPrompt,
  ApprovalResolution,
  Turn,
  TurnDriver,
} from '@zorlen/agent-host/contract';
import type { SessionPool } from './pool.ts';
import type { PermissionResolution } from './projection/tool-calls.ts';

/** The part of a turn that the agent host talks to. */
export class RunningTurn implements TurnDriver {
  /** Known once the pool has the turn. */
  requestId: string | undefined;
  readonly #pool: Pick<SessionPool, 'cancel' | 'kill'>;
  readonly #report: Turn['report'];
  readonly #createId: () => string;
  readonly #ended = new AbortController();
  readonly #answers = new Map<string, (resolution: PermissionResolution) => void>();

  constructor(
    pool: Pick<SessionPool, 'cancel' | 'kill'>,
    report: Turn['report'],
    createId: () => string,
  ) {
    this.#pool = pool;
    this.#report = report;
    this.#createId = createId;
  }

  get signal(): AbortSignal {
    return this.#ended.signal;
  }

  /** Asks the person. When the turn is stopped first, they have given no answer. */
  ask(request: ApprovalPrompt): Promise<PermissionResolution> {
    const interruptId = this.#createId();
    const { promise, resolve } = Promise.withResolvers<PermissionResolution>();
    if (this.signal.aborted) resolve({ interruptId, outcome: 'cancelled' });
    else this.#answers.set(interruptId, resolve);
    this.#report({ type: 'approvalRequested', interruptId, request });
    return promise;
  }

  decide({ interruptId, outcome, optionId }: ApprovalResolution): void {
    const chosen = optionId === undefined ? {} : { optionId };
    this.#answers.get(interruptId)?.({ interruptId, outcome, ...chosen });
    this.#answers.delete(interruptId);
  }

  /** Does nothing: the agent host refuses to steer outside agents. */
  steer(): void {}

  abort(): void {
    this.#ended.abort();
    for (const [interruptId, answer] of this.#answers) {
      answer({ interruptId, outcome: 'cancelled' });
    }
    this.#answers.clear();
    if (this.requestId !== undefined) this.#pool.cancel(this.requestId);
  }

  kill(): void {
    if (this.requestId !== undefined) this.#pool.kill(this.requestId);
  }
}
