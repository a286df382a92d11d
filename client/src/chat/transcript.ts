// What was said in a chat, as people read it. Compaction and cleared results concern the model alone.

import {
  admissionOf,
  askedApprovalOf,
  HistoryFold,
  isClearedContent,
  isHostReminder,
  type AssistantMessage,
  type ChatLogRow,
  type FailureDetail,
  type ProviderMessage,
  type ToolCallBlock,
  type ToolInputMessage,
  type ToolOutputMessage,
  type UserMessage,
} from '@zorlen/agent-host/contract';
import { isPlainRecord } from '@zorlen/core';
import type { AgentOption } from './outside-agents.ts';

/** A call with the words of the agent that made it. */
export interface OutsideCallBlock extends ToolCallBlock {
  readonly title?: string;
}

/** What an agent of another maker shows of its session. */
export interface AgentSession {
  readonly agentId: string;
  readonly configOptions?: readonly AgentOption[];
  readonly plan?: { readonly entries?: unknown };
}

export type Entry =
  | { readonly kind: 'words'; readonly id: string; readonly message: UserMessage }
  | { readonly kind: 'answer'; readonly id: string; readonly message: AssistantMessage }
  /** A run ended before its work was done. One that was cut has reached the longest answer of its model. */
  | {
      readonly kind: 'end';
      readonly id: string;
      readonly runId: string;
      readonly state: 'failed' | 'cancelled' | 'cut';
      readonly failure?: FailureDetail;
    }
  /** What a turn has changed, as the history keeps it. */
  | {
      readonly kind: 'saved';
      readonly id: string;
      readonly revisionId: string;
      readonly branch?: string;
      readonly paths: readonly string[];
    };

/** What the person has answered to calls that asked first, by the ids of the calls. */
export type Decisions = ReadonlyMap<string, string>;

/** Whether the answer is complete, so that no more of it will come. */
export function isWholeAnswer({ metadata }: AssistantMessage): boolean {
  return metadata?.stopReason !== undefined || metadata?.qivInternal?.['streamState'] === 'final';
}

/** The model no longer sees the result, but people do. */
function isCleared(message: ProviderMessage): boolean {
  return message.role === 'tool-output' && isClearedContent(message.content);
}

/** How Qiv's own agent and those of others call it. */
const cutReasons: ReadonlySet<string | undefined> = new Set(['length', 'max_tokens']);

/** Folds the rows of a chat's log. */
export class Transcript {
  readonly #history = new HistoryFold();
  /** The entries by id, in the order in which they are read. */
  readonly #entries = new Map<string, Entry>();
  readonly #results = new Map<string, ToolOutputMessage>();
  readonly #asking = new Map<string, string>(); // calls, by the ids of what they ask
  readonly #decisions = new Map<string, string>();
  #session: AgentSession | undefined;

  get entries(): readonly Entry[] {
    return [...this.#entries.values()];
  }

  /** What the tools answered, by the ids of their calls. */
  get results(): ReadonlyMap<string, ToolOutputMessage> {
    return this.#results;
  }

  get decisions(): Decisions {
    return this.#decisions;
  }

  get session(): AgentSession | undefined {
    return this.#session;
  }

  take(row: ChatLogRow): void {
    const isRewind =
      row.type === 'history.rewound' || row.type === 'turn.history-projection-committed';
    const before = isRewind ? this.#history.messages : [];
    this.#history.apply(row);
    if (isRewind) {
      const kept = new Set(this.#history.messages.map(({ id }) => id));
      this.#takeBack(new Set(before.map(({ id }) => id).filter((id) => !kept.has(id))));
    }
    switch (row.type) {
      case 'run.lifecycle':
        return this.#takeLifecycle(row);
      case 'interrupt.recorded':
        return this.#takeApproval(row);
      case 'turn.finalized':
        return this.#takeSaved(row);
      case 'message.appended':
      case 'turn.history-projection-committed':
        return this.#show(row.message);
      case 'message.envelope-replaced':
        if (!row.details && !isCleared(row.replacement)) this.#show(row.replacement);
    }
  }

  /** Removes messages, and what follows them about the runs that wrote them. */
  #takeBack(messageIds: ReadonlySet<string>): void {
    let isAfter = false;
    for (const { id, kind } of this.entries) {
      isAfter ||= messageIds.has(id);
      if (messageIds.has(id) || (isAfter && (kind === 'end' || kind === 'saved')))
        this.#entries.delete(id);
    }
  }

  #takeLifecycle(row: ChatLogRow & { readonly type: 'run.lifecycle' }): void {
    const { runId, state } = row;
    const id = `end of ${runId}`;
    if (state === 'admitted') {
      const admission = admissionOf(row);
      if (admission) this.#show(admission.message); // long before the agent has read it
    } else if (state === 'failed' || state === 'cancelled') {
      const { detail: failure } = row;
      this.#entries.set(id, { kind: 'end', id, runId, state, ...(failure && { failure }) });
    } else if (state === 'completed' && cutReasons.has(row.stopReason)) {
      this.#entries.set(id, { kind: 'end', id, runId, state: 'cut' });
    } else {
      this.#entries.delete(id); // the run was taken up again
    }
  }

  #takeApproval({
    interruptId,
    phase,
    payload,
  }: ChatLogRow & { type: 'interrupt.recorded' }): void {
    if (phase === 'requested') {
      const callId = askedApprovalOf(interruptId, payload)?.toolCallId;
      if (callId) this.#asking.set(interruptId, callId);
      return;
    }
    const callId = this.#asking.get(interruptId);
    if (callId !== undefined) this.#decisions.set(callId, payload.outcome);
  }

  #takeSaved(row: ChatLogRow & { readonly type: 'turn.finalized' }): void {
    const { runId, attempt, revisionId, branch, changedPaths: paths } = row;
    if (revisionId === undefined) return; // it changed nothing
    const id = `files of ${runId}:${attempt}`;
    this.#entries.set(id, {
      kind: 'saved',
      id,
      revisionId,
      paths,
      ...(branch !== undefined && { branch }),
    });
  }

  /** Calls of Qiv's own agent stand in its answers, those of others by themselves. */
  #showOutsideCall({ id, toolCallId, toolName, content, call, metadata }: ToolInputMessage): void {
    if (metadata?.qivInternal?.['origin'] !== 'external') return;
    const title = call?.title;
    const block: OutsideCallBlock = {
      type: 'toolCall',
      id: toolCallId,
      name: toolName,
      arguments: isPlainRecord(content) ? content : { input: content },
      ...(typeof title === 'string' && { title }),
    };
    this.#entries.set(id, {
      kind: 'answer',
      id,
      message: { id, role: 'assistant', content: [block] },
    });
  }

  #show(message: ProviderMessage): void {
    const { id, role } = message;
    if (role === 'tool-output') this.#results.set(message.toolCallId, message);
    if (role === 'assistant') {
      const [first] = message.content as readonly { readonly type: string }[];
      if (first?.type === 'acp-session') this.#session = first as unknown as AgentSession;
      else if (first || message.metadata?.qivInternal?.['origin'] !== 'external') {
        this.#entries.set(id, { kind: 'answer', id, message }); // others may only count tokens
      }
    }
    if (role === 'tool-input') this.#showOutsideCall(message);
    if (role === 'user' && !isHostReminder(message)) {
      this.#entries.set(id, { kind: 'words', id, message });
    }
  }
}
