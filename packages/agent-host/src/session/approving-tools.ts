import type {
  ApprovalRequest,
  Approve,
  RecalledApproval,
  ToolInvocation,
  ToolRegistry,
  ToolResult,
} from '@zorlen/chat/contract';
import { CodedError, randomUuid, untilAborted } from '@zorlen/core';
import { answeredApprovals, spentApprovals } from '../contract/approvals.ts';
import type { Turn } from '../contract/turn-engine.ts';
import { refusedResult } from './loop-tools.ts';

/** The answers that calls have been given, so that none gets the same twice. They outlive their turns. */
export type RecalledApprovals = Set<string>;

/** Lends each call the means to ask the person, who answers while the run is paused. */
export function approvingTools(
  tools: ToolRegistry,
  turn: Pick<Turn, 'key' | 'chat' | 'interrupt'>,
  recalled: RecalledApprovals,
): ToolRegistry {
  return {
    ...tools,
    async invoke(invocation) {
      const approval = new CallApproval(turn, invocation, recalled);
      try {
        const result = await tools.invoke({ ...invocation, approve: approval.approve });
        const { used } = approval;
        return used === undefined ? result : { ...result, approval: { interruptId: used } };
      } catch (error) {
        if (approval.isAsking) return waitsForPerson;
        // A call that was stopped may have acted already, so it needs another answer.
        if (!invocation.signal.aborted) await approval.release().catch(() => undefined);
        throw error;
      }
    },
  };
}

const waitsForPerson: ToolResult = refusedResult(
  'APPROVAL_PENDING',
  'The run pauses until the person has answered. Nothing was done yet.',
);

/** What one call asks of the person, and the answer that it uses. */
class CallApproval {
  readonly approve: Approve;
  readonly #turn: Pick<Turn, 'key' | 'chat' | 'interrupt'>;
  readonly #invocation: ToolInvocation;
  readonly #recalled: RecalledApprovals;
  #used: string | undefined;
  #isAsking = false;

  constructor(
    turn: Pick<Turn, 'key' | 'chat' | 'interrupt'>,
    invocation: ToolInvocation,
    recalled: RecalledApprovals,
  ) {
    this.#turn = turn;
    this.#invocation = invocation;
    this.#recalled = recalled;
    this.approve = Object.assign((request: ApprovalRequest) => this.#ask(request), {
      recall: (key: string) => this.#recall(key),
    });
  }

  get used(): string | undefined {
    return this.#used;
  }

  /** The run is being paused for the question. */
  get isAsking(): boolean {
    return this.#isAsking;
  }

  /** Lets another call use the answer. */
  async release(): Promise<void> {
    if (this.#used !== undefined) await this.#markAs('released', this.#used);
  }

  /**
   * Asks the person, and never returns: the run ends its attempt with the question, and the call is made again later.
   */
  async #ask({ key, prompt, payload }: ApprovalRequest): Promise<never> {
    const { toolName, toolCallId, signal } = this.#invocation;
    signal.throwIfAborted();
    this.#isAsking = true;
    const mark = { approvalKey: key, approvalTool: toolName, approvalCall: toolCallId };
    const question = { kind: 'approval', prompt, payload: { ...payload, ...mark } };
    const asking = this.#turn.interrupt({ interruptId: randomUuid(), ...question });
    const { message } = await untilAborted(asking, signal);
    this.#isAsking = false;
    throw new CodedError('APPROVAL_UNAVAILABLE', message ?? 'Nobody can be asked now.');
  }

  async #recall(key: string): Promise<RecalledApproval | undefined> {
    const { key: turnKey, chat } = this.#turn;
    const { runId } = turnKey;
    const rows = await chat.rows();
    const spent = spentApprovals(rows, runId);
    const found = answeredApprovals(rows, runId).findLast(({ asked, resolution }) => {
      const { interruptId } = asked;
      const isFree = !spent.has(interruptId) && !this.#recalled.has(`${runId}/${interruptId}`);
      return asked.key === key && resolution !== undefined && isFree;
    });
    if (!found) return undefined;
    const { asked, resolution } = found;
    this.#recalled.add(`${runId}/${asked.interruptId}`);
    // The answer is spent before the tool acts: after a kill, the same action must not happen again unasked.
    await this.#markAs('spent', asked.interruptId);
    this.#used = asked.interruptId;
    return { payload: asked.payload, resolution: resolution! };
  }

  #markAs(phase: 'spent' | 'released', interruptId: string): Promise<void> {
    return this.#turn.chat.append([{ type: 'approval.spent', interruptId, phase }]);
  }
}
