import type { AgentTool as LoopTool, AgentToolResult } from '@earendil-works/pi-agent-core';
import type { JsonObject, JsonValue } from '@zorlen/core';
import {
  normalizeToolInput,
  readWrittenInput,
  type ToolInvocation,
  type ToolRegistry,
  type ToolResult,
} from '@zorlen/chat/contract';
import type { ToolDeclaration } from '../gateway/model-request.ts';
import { toolContent, type ResultDetails } from '../messages/conversion.ts';

export interface SessionTool extends ToolDeclaration {
  /** A "sequential" tool waits for the calls before it, and those behind it wait for it. */
  readonly execution: 'sequential' | 'parallel';
  /** Whether it can work in this turn. Models are told only of those that can. */
  readonly isUsable: boolean;
  /** JSON Schema of all that the tool takes. Providers are told less in `inputSchema`. */
  readonly takenInput: JsonObject;
}

export interface AgentToolsOptions {
  readonly definitions: readonly SessionTool[];
  readonly registry: ToolRegistry;
  readonly runId: string;
  readonly chatId?: string;
  readonly approve?: ToolInvocation['approve'];
  /** What a call answers that was stopped. */
  readonly stopped?: () => ToolResult;
  /** A result that stands for a run of the tool. */
  readonly substitute?: (invocation: ToolInvocation) => Promise<ToolResult | undefined>;
}

/** The tools in the form of the agent loop. */
export function createAgentTools(options: AgentToolsOptions): LoopTool[] {
  return options.definitions.map((definition) => ({
    name: definition.name,
    label: definition.name,
    description: definition.description,
    // The loop bends whatever doesn't fit, and would make the word "null" of a text that is missing.
    parameters: definition.takenInput,
    executionMode: definition.execution,
    // The chat keeps the input in this form, too.
    prepareArguments: (input) => readToolInput(definition, input as JsonValue),
    execute: (toolCallId, input, signal = new AbortController().signal, onUpdate) => {
      const { runId, chatId, approve } = options;
      return execute(options, {
        toolCallId,
        toolName: definition.name,
        input: input as JsonValue,
        signal,
        runId,
        ...(chatId !== undefined && { chatId }),
        ...(approve && { approve }),
        ...(onUpdate && { onUpdate: (progress) => onUpdate(loopResultOf(progress, false)) }),
      });
    },
  }));
}

/** Brings the input that a model wrote into the form that the chat, the tool and the person get. */
export function readToolInput(
  { name, takenInput }: Pick<SessionTool, 'name' | 'takenInput'>,
  input: JsonValue,
  folders?: readonly string[],
): JsonValue {
  return normalizeToolInput(name, readWrittenInput(takenInput, input), folders);
}

async function execute(
  { registry, substitute, stopped = () => interrupted }: AgentToolsOptions,
  invocation: ToolInvocation,
): Promise<AgentToolResult<ResultDetails>> {
  try {
    const substituted = await substitute?.(invocation);
    if (substituted) return loopResultOf(substituted, true);
    return loopResultOf(await registry.invoke(invocation), false);
  } catch (error) {
    if (invocation.signal.aborted) return loopResultOf(stopped(), false);
    throw error;
  }
}

export function loopResultOf(
  result: ToolResult,
  substituted: boolean,
): AgentToolResult<ResultDetails> {
  const { content, isError } = result;
  return { content: toolContent(content), details: { ...result, substituted }, isError };
}

/** Results of calls that no tool answered. */
export function refusedResult(errorCode: string, message: string): ToolResult {
  const content: JsonObject = { errorCode, message };
  return { content, isError: true };
}

export const interrupted = refusedResult('USER_INTERRUPTED', 'Interrupted by user.');

/** Answers a call beside one that asks the person. */
export const postponed = refusedResult('CALL_POSTPONED', 'Not run yet. Call it again.');

/** Answers for a tool that the model wasn't offered. */
export function unofferedResult(toolName: string, knownTools: ReadonlySet<string>): ToolResult {
  if (!knownTools.has(toolName)) {
    return refusedResult('TOOL_NOT_FOUND', `Unknown tool: ${toolName}`);
  }
  const advice =
    'Do not call it again; continue without it, or tell the person what it would have done.';
  return refusedResult('TOOL_DISABLED', `${toolName} is turned off for this chat. ${advice}`);
}
