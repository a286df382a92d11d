import type { AgentEvent } from '@earendil-works/pi-agent-core';
import type { ToolResultMessage } from '@earendil-works/pi-ai';
import { normalizeToolInput } from '@zorlen/chat/contract';
import { isEqual, type JsonValue } from '@zorlen/core';
import type { ProviderMessage, ToolInputMessage, ToolOutputMessage } from '../contract/messages.ts';
import { toProviderMessage } from '../messages/conversion.ts';
import type { SessionRecord } from './record.ts';

/**
 * The messages of a run as rows. One that was written early is replaced under its id later, so that it never stands
 * in the chat twice.
 */
export class EventRows {
  readonly #record: SessionRecord;
  readonly #createId: () => string;
  readonly #committedMessageIds = new Set<string>();
  /** The outputs that were written, by tool call id. */
  readonly #toolOutputs = new Map<string, ToolOutputMessage>();
  readonly #toolInputIds = new Map<string, string>();

  constructor(record: SessionRecord, createId: () => string) {
    this.#record = record;
    this.#createId = createId;
  }

  /**
   * Writes what the agent loop tells of calls, results and messages. Events of other kinds leave nothing in the chat.
   */
  appendAgentEvent(event: AgentEvent): void {
    switch (event.type) {
      case 'tool_execution_start':
        return this.writeToolInput(event.toolCallId, event.toolName, event.args);
      case 'tool_execution_end': {
        const { toolCallId, toolName, isError } = event;
        const { content = [], details } = event.result;
        const result = { toolCallId, toolName, content, details, isError };
        return this.writeToolOutput({ role: 'toolResult', ...result, timestamp: Date.now() });
      }
      case 'message_end': {
        const { message } = event;
        if (message.role === 'system') return undefined; // the loop's own, which is no part of the history
        const early =
          message.role === 'toolResult' ? this.#toolOutputs.get(message.toolCallId) : undefined;
        if (early) this.#record.messages.set(message, early.id);
        const stored = toProviderMessage(message, this.#record.messages);
        return early && isSameOutput(early, stored) ? undefined : this.write(stored);
      }
      default:
        return undefined;
    }
  }

  /** Appends the message, or replaces it when it was written before. */
  write(message: ProviderMessage): void {
    const isReplacement = this.#committedMessageIds.has(message.id);
    this.#committedMessageIds.add(message.id);
    this.#record.append(
      isReplacement
        ? { type: 'message.envelope-replaced', messageId: message.id, replacement: message }
        : { type: 'message.appended', message },
    );
  }

  writeToolInput(toolCallId: string, toolName: string, input: JsonValue): void {
    const message: ToolInputMessage = {
      id: this.#toolInputIds.getOrInsertComputed(toolCallId, this.#createId),
      role: 'tool-input',
      toolCallId,
      toolName,
      content: normalizeToolInput(toolName, input),
    };
    this.write(message);
  }

  writeToolOutput(result: ToolResultMessage): void {
    const stored = toProviderMessage(result, this.#record.messages) as ToolOutputMessage;
    this.write(stored);
    this.#toolOutputs.set(result.toolCallId, stored);
  }
}

function isSameOutput(early: ToolOutputMessage, late: ProviderMessage): boolean {
  return (
    late.role === 'tool-output' &&
    early.isError === late.isError &&
    isEqual(early.content, late.content)
  );
}
