import type { AgentTool as LoopTool, AgentToolResult } from '@earendil-works/pi-agent-core';
import {
  validateToolArguments,
  type AssistantMessage as LoopAnswer,
  type ToolCall,
  type ToolResultMessage,
} from '@earendil-works/pi-ai';
import { CodedError, messageOf, type JsonValue } from '@zorlen/core';
import { checkpointMark, toProviderMessage, type ResultDetails } from '../messages/conversion.ts';
import type { EventRows } from './event-rows.ts';
import type { SessionRecord } from './record.ts';
import type { CompletedCall, LiveDelta } from './stream-pump.ts';

/**
 * Each call that starts early writes the answer until then once more. Together these rows take so many characters, or
 * twice as many as the answer itself. Calls beyond that start once the answer is there.
 */
const EARLY_CHARACTERS = 65_536;

type LoopResult = AgentToolResult<ResultDetails>;

type Outcome =
  | { readonly ok: true; readonly value: LoopResult }
  | { readonly ok: false; readonly error: unknown };

interface StartedCall {
  readonly toolName: string;
  /** What the tool answered. The promise never fails. */
  readonly result: Promise<Outcome>;
}

export interface EarlyToolsOptions {
  readonly tools: readonly LoopTool[];
  readonly record: SessionRecord;
  readonly rows: EventRows;
  readonly publish: (event: LiveDelta) => void;
}

/** Runs tools that only look while the model still writes the rest of its answer. */
export class EarlyTools {
  readonly #options: EarlyToolsOptions;
  /** The calls that were started by their ids, until the loop asks for the result. */
  readonly #started = new Map<string, StartedCall>();
  readonly #sizes = new WeakMap<object, number>();
  /** The characters that were written early of the last answer. */
  #written = { messageId: '', characters: 0 };

  constructor(options: EarlyToolsOptions) {
    this.#options = options;
  }

  /** The tools for the loop: one that was started is waited for, and not run again. */
  get loopTools(): LoopTool[] {
    return this.#options.tools.map((tool) => ({
      ...tool,
      execute: async (toolCallId, ...rest) => {
        const started = this.#started.get(toolCallId);
        if (!started) return tool.execute(toolCallId, ...rest);
        this.#started.delete(toolCallId);
        const outcome = await started.result;
        if (outcome.ok) return outcome.value;
        throw outcome.error;
      },
    }));
  }

  /** Whether the call was started. Its input stands in the chat then. */
  isStarted(toolCallId: string): boolean {
    return this.#started.has(toolCallId);
  }

  /** Starts a call of the answer that still comes, once its input stands in the chat. */
  async prestartTool(call: CompletedCall): Promise<void> {
    const { toolCall, contentIndex, messageId, partial, signal } = call;
    const { record, rows, publish } = this.#options;
    const { id: toolCallId, name: toolName } = toolCall;
    const tool = this.#toolOf(toolCall);
    if (this.#started.has(toolCallId) || !tool || this.#hasToWait(partial, contentIndex)) return;
    const input = validInputOf(tool, toolCall);
    if (input === undefined) return; // the loop tells the model what is wrong

    // The rest may have come already, but nothing of it counts until the whole answer is written.
    const begun = { ...partial, content: partial.content.slice(0, contentIndex + 1) };
    if (!this.#hasRoomFor(begun, messageId)) return;
    record.messages.set(begun, messageId);
    const answer = toProviderMessage(begun, record.messages);
    const { stopReason: _, ...metadata } = answer.metadata ?? {};
    const qivInternal = { ...checkpointMark, ...metadata.qivInternal };
    rows.write({ ...answer, metadata: { ...metadata, qivInternal } });
    rows.writeToolInput(toolCallId, toolName, input);
    await record.saved();

    const onUpdate = ({ details }: LoopResult): void => {
      const { content: output, isError } = details;
      const place = { messageId, contentIndex, toolCallId, toolName };
      publish({ type: 'tool-output-update', ...place, output, isError });
    };
    const result = tool.execute(toolCallId, input, signal, onUpdate).then(
      (value): Outcome => ({ ok: true, value }),
      (error: unknown): Outcome => ({ ok: false, error }),
    );
    this.#started.set(toolCallId, { toolName, result });
  }

  /** Writes what the loop didn't ask for, since its answer broke off. */
  async settlePrestartedTools(): Promise<void> {
    const { rows, record } = this.#options;
    if (this.#started.size === 0) return;
    for (const [toolCallId, { toolName, result }] of this.#started) {
      rows.writeToolOutput(resultMessageOf(toolCallId, toolName, await result));
      this.#started.delete(toolCallId);
    }
    try {
      await record.saved();
    } catch (cause) {
      const text =
        'Qiv could not save a tool result. Resume to check the current project before continuing.';
      throw new CodedError('TOOL_RESULT_PERSISTENCE_FAILED', text, { cause });
    }
  }

  #hasRoomFor({ content }: LoopAnswer, messageId: string): boolean {
    const size = content
      .map((block) => this.#sizes.getOrInsertComputed(block, () => JSON.stringify(block).length))
      .reduce((sum, characters) => sum + characters, 0);
    const before = this.#written.messageId === messageId ? this.#written.characters : 0;
    const characters = before + size;
    if (characters > Math.max(EARLY_CHARACTERS, 2 * size)) return false;
    this.#written = { messageId, characters };
    return true;
  }

  #toolOf({ name }: ToolCall): LoopTool | undefined {
    return this.#options.tools.find((tool) => tool.name === name);
  }

  /** A call may depend on what a "sequential" one before it changes. */
  #hasToWait({ content }: LoopAnswer, contentIndex: number): boolean {
    return content
      .slice(0, contentIndex + 1)
      .some(
        (block) => block.type === 'toolCall' && this.#toolOf(block)?.executionMode === 'sequential',
      );
  }
}

function validInputOf(tool: LoopTool, toolCall: ToolCall): JsonValue | undefined {
  try {
    const prepared = tool.prepareArguments?.(toolCall.arguments) ?? toolCall.arguments;
    const plain = JSON.parse(JSON.stringify(prepared)) as ToolCall['arguments'];
    return validateToolArguments(tool, { ...toolCall, arguments: plain }) as JsonValue;
  } catch {
    return undefined;
  }
}

function resultMessageOf(
  toolCallId: string,
  toolName: string,
  outcome: Outcome,
): ToolResultMessage {
  const { content, details } = outcome.ok
    ? outcome.value
    : { content: [{ type: 'text' as const, text: messageOf(outcome.error) }], details: undefined };
  return {
    role: 'toolResult',
    toolCallId,
    toolName,
    content,
    ...(details && { details: details as never }),
    isError: details?.isError ?? !outcome.ok,
    timestamp: Date.now(),
  };
}
