// What was said in a chat, as people read it. All that a model is told in the person's name or in its own stands there,
// since the chat may come from somebody else.

import {
  askedApprovalOf,
  isCompactionSummaryRow,
  isHostReminder,
  ShownMessages,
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

/** A call with the words of the agent that made it. */
export interface OutsideCallBlock extends ToolCallBlock {
  readonly title?: string;
}

export type Entry =
  | { readonly kind: 'words'; readonly id: string; readonly message: UserMessage }
  | { readonly kind: 'answer'; readonly id: string; readonly message: AssistantMessage }
  /** What the model is told in place of what was said before. */
  | { readonly kind: 'summary'; readonly id: string; readonly message: UserMessage }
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

/** How Qiv's own agent and those of others call it. */
const cutReasons: ReadonlySet<string | undefined> = new Set(['length', 'max_tokens']);

/** Folds the rows of a chat's log. */
export class Transcript {
  readonly #messages = new ShownMessages();
  /** The entries by their names, in the order in which they are read. */
  readonly #entries = new Map<string, Entry>();
  readonly #results = new Map<string, ToolOutputMessage>();
  readonly #asking = new Map<string, string>(); // calls, by the ids of what they ask
  readonly #decisions = new Map<string, string>();
  /** The agents of other makers, by the runs that were begun with them. */
  readonly #agents = new Map<string, string>();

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

  /** The agent of another maker that a run was begun with. */
  agentOf(runId: string): string | undefined {
    return this.#agents.get(runId);
  }

  take(row: ChatLogRow): void {
    const change = this.#messages.take(row);
    if (!change) return;
    this.#takeBack(change.takenBack);
    for (const message of change.shown) this.#show(message);
    if (row.type === 'run.lifecycle') this.#takeLifecycle(row);
    if (row.type === 'interrupt.recorded') this.#takeApproval(row);
    if (row.type === 'turn.finalized') this.#takeSaved(row);
  }

  /** Removes messages, and what follows them about the runs that wrote them. */
  #takeBack(messageIds: ReadonlySet<string>): void {
    if (messageIds.size === 0) return;
    let isAfter = false;
    for (const [name, { id, kind }] of this.#entries) {
      const isOfRun = kind === 'end' || kind === 'saved';
      const isGone = !isOfRun && messageIds.has(id);
      isAfter ||= isGone;
      if (isGone || (isAfter && isOfRun)) this.#entries.delete(name);
    }
  }

  #takeLifecycle(row: ChatLogRow & { readonly type: 'run.lifecycle' }): void {
    const { runId, state } = row;
    const id = `end of ${runId}`;
    const agentId = state === 'admitted' && agentIdIn(row.configuration);
    if (agentId) this.#agents.set(runId, agentId);
    if (state === 'failed' || state === 'cancelled') {
      const { detail: failure } = row;
      this.#entries.set(id, { kind: 'end', id, runId, state, ...(failure && { failure }) });
    } else if (state === 'completed' && cutReasons.has(row.stopReason)) {
      this.#entries.set(id, { kind: 'end', id, runId, state: 'cut' });
    } else if (state !== 'admitted') {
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
    this.#entries.set(nameOfMessage(id), {
      kind: 'answer',
      id,
      message: { id, role: 'assistant', content: [block] },
    });
  }

  #show(message: ProviderMessage): void {
    const { id, role } = message;
    if (role === 'tool-output') this.#results.set(message.toolCallId, message);
    if (role === 'assistant') {
      // Outside agents also write what they show of their session, and how many tokens they took.
      const blocks = message.content as readonly { readonly type: string }[];
      const isSaid = blocks.some(({ type }) => type !== 'acp-session');
      if (isSaid || message.metadata?.qivInternal?.['origin'] !== 'external') {
        this.#entries.set(nameOfMessage(id), { kind: 'answer', id, message });
      }
    }
    if (role === 'tool-input') this.#showOutsideCall(message);
    if (role === 'user' && !isHostReminder(message)) {
      const isFolded = isCompactionSummaryRow(message) && typeof message.content === 'string';
      const kind = isFolded ? 'summary' : 'words';
      this.#entries.set(nameOfMessage(id), { kind, id, message });
    }
  }
}

function agentIdIn(configuration: unknown): string | undefined {
  const agent = isPlainRecord(configuration) ? configuration.agent : undefined;
  return isPlainRecord(agent) && typeof agent.agentId === 'string' ? agent.agentId : undefined;
}

/** Keeps an end or a saved turn from taking the place of a message, whatever id that has. */
const nameOfMessage = (id: string): string => `message ${id}`;
