import type {
  ApprovalRequest,
  Approve,
  RecalledApproval,
  ToolInvocation,
  ToolRegistry,
  ToolResult,
} from '@zorlen/chat/contract';
import { CodedError, randomUuid, untilAborted } from '@zorlen/core';
import { askedApprovalOf } from '../contract/approvals.ts';
import type { Turn } from '../contract/turn-engine.ts';
import type { AnsweredNote, ApprovalNotes } from './approval-notes.ts';
import { refusedResult } from './loop-tools.ts';

/** Lends each call the means to ask the person, who answers while the run is paused. */
export function approvingTools(
  tools: ToolRegistry,
  turn: Pick<Turn, 'key' | 'chat' | 'interrupt'>,
  notes: ApprovalNotes,
): ToolRegistry {
  return {
    ...tools,
    async invoke(invocation) {
      const approval = new CallApproval(turn, invocation, notes);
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
  readonly #notes: ApprovalNotes;
  #used: AnsweredNote | undefined;
  #isAsking = false;

  constructor(
    turn: Pick<Turn, 'key' | 'chat' | 'interrupt'>,
    invocation: ToolInvocation,
    notes: ApprovalNotes,
  ) {
    this.#turn = turn;
    this.#invocation = invocation;
    this.#notes = notes;
    this.approve = Object.assign((request: ApprovalRequest) => this.#ask(request), {
      recall: (key: string) => this.#recall(key),
    });
  }

  get used(): string | undefined {
    return this.#used?.asked.interruptId;
  }

  /** The run is being paused for the question. */
  get isAsking(): boolean {
    return this.#isAsking;
  }

  /** Lets another call use the answer. */
  async release(): Promise<void> {
    if (!this.#used) return;
    await this.#notes.giveBack(this.#used);
    await this.#markAs('released', this.#used);
  }

  /**
   * Asks the person, and never returns: the run ends its attempt with the question, and the call is made again later.
   */
  async #ask({ key, prompt, payload }: ApprovalRequest): Promise<never> {
    const { toolName, toolCallId, signal } = this.#invocation;
    const { key: run, interrupt } = this.#turn;
    const interruptId = randomUuid();
    const mark = { approvalKey: key, approvalTool: toolName, approvalCall: toolCallId };
    const context = { ...payload, ...mark };
    await this.#notes.noteQuestion(run, askedApprovalOf(interruptId, { prompt, context })!);
    signal.throwIfAborted();
    this.#isAsking = true;
    const asking = interrupt({ interruptId, kind: 'approval', prompt, payload: context });
    const { message } = await untilAborted(asking, signal);
    this.#isAsking = false;
    throw new CodedError('APPROVAL_UNAVAILABLE', message ?? 'Nobody can be asked now.');
  }

  async #recall(key: string): Promise<RecalledApproval | undefined> {
    // The answer is forgotten before the tool acts: after a kill, the same action must not happen again unasked.
    const answer = await this.#notes.takeAnswer(this.#turn.key, key);
    if (!answer) return undefined;
    this.#used = answer;
    await this.#markAs('spent', answer);
    return { payload: answer.asked.payload, resolution: answer.resolution };
  }

  /** Earlier versions, perhaps on another device, go by these rows. */
  #markAs(phase: 'spent' | 'released', { asked }: AnsweredNote): Promise<void> {
    const { interruptId } = asked;
    return this.#turn.chat.append([{ type: 'approval.spent', interruptId, phase }]);
  }
}
