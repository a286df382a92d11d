import type { SessionUpdate, ToolCallUpdate } from '@agentclientprotocol/sdk';
import type {
  AssistantBlock as StoredBlock,
  AssistantMetadata,
  LiveEvent,
  ProviderMessage,
  RowBody,
  ToolInputMessage,
  ToolOutputMessage,
} from '@zorlen/agent-host/contract';
import {
  after,
  createSerialQueue,
  isEqual,
  isPlainRecord,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import type { PermissionHandle } from './grok-permission-file.ts';
import {
  emptyGrokState,
  finishGrokPresentation,
  grokNotificationAfter,
  grokVendorCostOf,
  type GrokNotification,
  type GrokUsage,
} from './grok-presentation.ts';
import { externalMetadata, qivMcpMetadata } from './metadata.ts';
import { redactPermissionMetadata } from './permission-payload.ts';
import type { SessionPresentation } from './presentation.ts';
import {
  mcpResult,
  normalizedQivMcpCall,
  withoutDuplicateMcpContent,
  type CallFacts,
  type QivMcpCall,
} from './qiv-mcp-call.ts';
import type { SessionUsage } from './session-usage.ts';
import { callFacts, callResult, toJson } from './tool-facts.ts';

/** The chat as a turn of an outside agent writes it. */
export interface ProjectedTurn {
  append(bodies: readonly RowBody[]): Promise<void>;
  publishLive?(event: LiveEventBody): void;
  /** Asks the person. */
  approve(request: PermissionPrompt): Promise<PermissionResolution>;
  readonly signal: AbortSignal;
}

type WithoutChat<Event> = Event extends unknown ? Omit<Event, 'chatId' | 'runId'> : never;
export type LiveEventBody = WithoutChat<LiveEvent>;

export interface PermissionPrompt {
  readonly prompt: string;
  readonly payload: JsonObject;
}

export interface PermissionResolution {
  readonly interruptId: string;
  readonly outcome: 'approved' | 'denied' | 'cancelled';
  readonly optionId?: string;
}

/** What the answer to a prompt tells. */
export interface PromptReport {
  readonly usage?: SessionUsage | undefined;
  readonly model?: string | undefined;
  readonly grokUsage?: GrokUsage | undefined;
}

export interface ProjectionOptions {
  readonly agentId: string;
  readonly requestId: string;
  readonly createId: () => string;
  readonly cwd: string;
  readonly qivMcpServerName?: string | undefined;
  readonly nativeToolName?: readonly (readonly string[])[];
  readonly permissionReadback?: boolean;
  readonly priorUsage?: SessionUsage | undefined;
  /** Takes over the message that shows the session. */
  readonly publishSessionState: (presentation: SessionPresentation) => Promise<void>;
  readonly now?: () => number;
}

interface AssistantBlock {
  readonly kind: 'text' | 'thinking';
  readonly durableId: string;
  readonly sourceId: string;
  readonly startedAtMs: number;
  readonly phase?: string;
  readonly reasoningSummary?: boolean;
  text: string;
  endedAt?: number;
  committed: boolean;
  finalCommitted: boolean;
}

/** Text that came while earlier one was still being worked on. */
interface Chunk {
  readonly kind: AssistantBlock['kind'];
  readonly sourceId: string;
  readonly metadata: Pick<AssistantBlock, 'phase' | 'reasoningSummary'>;
  text: string;
}

interface OpenToolCall {
  readonly toolName: string;
  /** The chat's own id of the call. */
  readonly callId: string;
  readonly qivMcp: QivMcpCall | undefined;
  update: ToolCallUpdate;
  facts: CallFacts;
  input: JsonValue;
  inputMessage: ToolInputMessage;
  output?: ToolOutputMessage;
}

interface PermissionDecision {
  readonly interruptId: string;
  readonly resolution: Omit<PermissionResolution, 'interruptId'>;
  readonly readback?: PermissionHandle | undefined;
}

const CHECKPOINT_MILLISECONDS = 2000; // so much of an answer a crash may take
const PROMPT_CHARACTERS = 500;

export type TurnProjection = ReturnType<typeof createTurnProjection>;

/** Writes what an outside agent tells during a turn into the chat, in the order in which it tells it. */
export function createTurnProjection(turn: ProjectedTurn, options: ProjectionOptions) {
  const { agentId, requestId, createId, qivMcpServerName, priorUsage } = options;
  const { now = Date.now } = options;
  const enqueue = createSerialQueue();
  const blocks: AssistantBlock[] = [];
  const calls = new Map<string, OpenToolCall>();
  const requestedPermissionCalls = new Set<string>();
  const ambiguousPermissionCalls = new Set<string>();
  const permissionDecisions = new Map<string, PermissionDecision>();
  let pending: AssistantBlock | undefined;
  let lastBlock: AssistantBlock | undefined;
  let upcoming: Chunk | undefined;
  let forgetCheckpoint: (() => void) | undefined;
  let shown: SessionPresentation | undefined;
  let isShowing = false;
  let activity: { readonly id: string; committed: boolean } | undefined;
  let grok = emptyGrokState;
  let reported: PromptReport & { readonly cost?: JsonObject; readonly context?: JsonObject } = {};
  let title: string | undefined;
  let finalised = false;
  let failure: unknown;

  /** What fails in the background is told when the turn ends. */
  const inBackground = (task: () => Promise<void>): void => {
    enqueue(task).catch((error: unknown) => (failure ??= error));
  };

  const write = (message: ProviderMessage, isKnown: boolean): Promise<void> =>
    turn.append([
      isKnown
        ? { type: 'message.envelope-replaced', messageId: message.id, replacement: message }
        : { type: 'message.appended', message },
    ]);

  const messageMetadata = (
    final: boolean,
    streamState: 'checkpoint' | 'final',
    block?: AssistantBlock,
  ): AssistantMetadata => {
    const { usage, model, cost, context, grokUsage } = reported;
    const { phase, reasoningSummary, kind, startedAtMs, endedAt } = block ?? {};
    return {
      timestamp: startedAtMs ?? now(),
      ...(phase !== undefined && { phase }),
      ...(reasoningSummary !== undefined && { reasoningSummary }),
      ...(final && model !== undefined && { model, responseModel: model }),
      ...(final && usage && { usage: usageMetadata(usage, priorUsage) }),
      ...(kind === 'thinking' && {
        reasoningTimings: [
          { contentIndex: 0, startedAtMs: startedAtMs!, ...(endedAt && { endedAtMs: endedAt }) },
        ],
      }),
      qivInternal: {
        ...externalMetadata(agentId).qivInternal!,
        streamState,
        ...(final && usage && { vendorUsage: { ...usage } }),
        ...(final && cost && { vendorCost: cost }),
        ...(final && grokUsage && { vendorPromptUsage: grokUsage }),
        ...(final && context && { vendorContext: context }),
      },
    };
  };

  /** A checkpoint keeps a block that is still being written from being lost. */
  const flushBlock = async (
    final: boolean,
    checkpoint: boolean,
    block: AssistantBlock | undefined,
  ): Promise<void> => {
    forgetCheckpoint?.();
    forgetCheckpoint = undefined;
    if (!block || block.text === '') return;
    const { kind, text, durableId } = block;
    if (!checkpoint && block.endedAt === undefined) {
      block.endedAt = now();
      const place = { messageId: durableId, contentIndex: 0, content: text };
      turn.publishLive?.(
        kind === 'text'
          ? { type: 'text-end', ...place }
          : { type: 'thinking-end', ...place, timestamp: block.endedAt },
      );
    }
    const content: StoredBlock[] = [
      kind === 'text' ? { type: 'text', text } : { type: 'thinking', thinking: text },
    ];
    const metadata = messageMetadata(final, checkpoint ? 'checkpoint' : 'final', block);
    await write({ id: durableId, role: 'assistant', content, metadata }, block.committed);
    block.committed = true;
    block.finalCommitted = !checkpoint;
    if (!checkpoint && block === pending) pending = undefined;
  };

  /** Text comes into the log before what follows it. */
  const flushBoundary = () => flushBlock(false, false, pending);

  const gather = async ({ kind, sourceId, text, metadata }: Chunk): Promise<void> => {
    if (pending && (pending.kind !== kind || pending.sourceId !== sourceId)) await flushBoundary();
    if (!pending) {
      pending = {
        kind,
        sourceId,
        ...metadata,
        durableId: createId(),
        startedAtMs: now(),
        text: '',
        committed: false,
        finalCommitted: false,
      };
      blocks.push(pending);
    }
    const block = pending;
    lastBlock = block;
    block.text += text;
    const type = kind === 'text' ? 'text-delta' : 'thinking-delta';
    turn.publishLive?.({ type, messageId: block.durableId, contentIndex: 0, delta: text });
    forgetCheckpoint ??= after(CHECKPOINT_MILLISECONDS, () => {
      forgetCheckpoint = undefined;
      if (finalised) return;
      inBackground(async () => {
        if (block === pending) await flushBlock(false, true, block);
      });
    });
  };

  const takeChunk = (chunk: Chunk): void => {
    const { kind, sourceId, text } = chunk;
    // Agents send single words, thousands in a second. What waits together is worked on together.
    if (upcoming?.kind === kind && upcoming.sourceId === sourceId) {
      upcoming.text += text;
      return;
    }
    upcoming = chunk;
    inBackground(async () => {
      if (upcoming === chunk) upcoming = undefined;
      await gather(chunk);
    });
  };

  const inputMessageOf = (
    id: string,
    { toolName, callId, input, qivMcp, facts }: Omit<OpenToolCall, 'inputMessage' | 'update'>,
  ): ToolInputMessage => ({
    id,
    role: 'tool-input',
    toolCallId: callId,
    toolName,
    call: withoutDuplicateMcpContent(facts, qivMcp),
    content: input,
    metadata: {
      ...(qivMcp ? qivMcpMetadata(agentId) : externalMetadata(agentId)),
      timestamp: now(),
    },
  });

  const projectToolCall = async (update: ToolCallUpdate): Promise<void> => {
    const known = calls.get(update.toolCallId);
    if (known) return continueToolCall(known, update);
    await flushBoundary();
    const facts = callFacts(update, options.nativeToolName);
    const qivMcp = normalizedQivMcpCall(update, qivMcpServerName, agentId);
    const shownName = qivMcp?.toolName ?? facts.nativeName ?? update.title;
    const toolName = typeof shownName === 'string' && shownName ? shownName : 'tool';
    const call = {
      update,
      facts,
      qivMcp,
      toolName,
      callId: createId(),
      input: inputOf(update, qivMcp),
    };
    const inputMessage = inputMessageOf(createId(), call);
    await write(inputMessage, false);
    const open: OpenToolCall = { ...call, inputMessage };
    calls.set(update.toolCallId, open);
    await projectToolResult(open);
  };

  const continueToolCall = async (open: OpenToolCall, update: ToolCallUpdate): Promise<void> => {
    const given = Object.entries(update).filter(
      ([, value]) => value !== undefined && value !== null,
    );
    open.update = { ...open.update, ...Object.fromEntries(given) };
    open.facts = callFacts(open.update, options.nativeToolName);
    // Some agents begin a call before they know what it is given.
    const input = inputOf(open.update, open.qivMcp);
    const isNews =
      !isEqual(input, open.input) || open.facts.title !== open.inputMessage.call?.title;
    if (isNews) {
      await flushBoundary();
      open.input = input;
      open.inputMessage = inputMessageOf(open.inputMessage.id, open);
      await write(open.inputMessage, true);
    }
    await projectToolResult(open);
  };

  const projectToolResult = async (open: OpenToolCall): Promise<void> => {
    const { update, facts, callId, toolName, qivMcp } = open;
    const { status, rawOutput } = update;
    const isFailed = status === 'failed';
    const ownResult = qivMcp && mcpResult(rawOutput ?? toolContentOf(update), isFailed);
    const content = ownResult?.content ?? callResult(facts, rawOutput, options.cwd);
    const isError = ownResult?.isError ?? isFailed;
    if (status !== 'completed' && !isFailed) {
      if (content === '') return;
      const output = typeof content === 'string' ? { message: lastLineOf(content) } : content;
      turn.publishLive?.({
        type: 'tool-output-update',
        messageId: open.inputMessage.id,
        contentIndex: 0,
        toolCallId: callId,
        toolName,
        output,
        isError: false,
      });
      return;
    }
    const decision = permissionDecisions.get(update.toolCallId);
    const isPersisted = await decision?.readback?.isPersisted();
    const output: ToolOutputMessage = {
      id: open.output?.id ?? createId(),
      role: 'tool-output',
      toolCallId: callId,
      toolName,
      content,
      isError,
      call: {
        ...withoutDuplicateMcpContent(withoutContent(facts), qivMcp, rawOutput),
        ...(isPersisted !== undefined && {
          permission: { interruptId: decision!.interruptId, persisted: isPersisted },
        }),
      },
      metadata: qivMcp ? qivMcpMetadata(agentId) : externalMetadata(agentId),
    };
    if (open.output && isEqual(open.output, output)) return;
    await flushBoundary();
    await write(output, open.output !== undefined);
    open.output = output;
  };

  /** The newest presentation, however many came meanwhile. */
  const publishSessionState = async (): Promise<void> => {
    isShowing = false;
    if (!shown) return;
    await flushBoundary();
    await options.publishSessionState(shown);
  };

  const sessionState = (presentation: SessionPresentation): void => {
    shown = { ...presentation, ...grok.presentation };
    if (isShowing || finalised) return;
    isShowing = true;
    inBackground(publishSessionState);
  };

  const publishGrokPresentation = async (): Promise<void> => {
    await flushBoundary();
    activity ??= { id: createId(), committed: false };
    const block = { type: 'acp-activity', agentId, ...grok.presentation };
    const content = [toJson(block)] as unknown as StoredBlock[];
    const metadata = externalMetadata(agentId);
    await write({ id: activity.id, role: 'assistant', content, metadata }, activity.committed);
    activity.committed = true;
  };

  const writeTheRest = async (): Promise<void> => {
    const { activity: running, subagents } = grok.presentation;
    if (agentId === 'grok' && (running || subagents.length > 0)) {
      grok = { ...grok, presentation: finishGrokPresentation(grok.presentation) };
      await publishGrokPresentation();
    }
    for (const [id, open] of calls) {
      if (!open.output) await write({ ...open.inputMessage, call: open.facts }, true);
      calls.delete(id);
    }
    const isOpen = (block: AssistantBlock) => block.text !== '' && !block.finalCommitted;
    const open = blocks.filter(isOpen);
    const carrier = lastBlock && isOpen(lastBlock) ? lastBlock : open.at(-1);
    for (const block of open) if (block !== carrier) await flushBlock(false, false, block);
    if (carrier) await flushBlock(true, false, carrier);
    else if (Object.keys(reported).length > 0) {
      const metadata = messageMetadata(true, 'final');
      await write({ id: createId(), role: 'assistant', content: [], metadata }, false);
    }
    forgetCheckpoint?.();
    finalised = true;
  };

  return {
    /** What the session tells of itself comes as a presentation instead. */
    update(update: SessionUpdate): void {
      if (finalised) return;
      switch (update.sessionUpdate) {
        case 'agent_message_chunk':
        case 'agent_thought_chunk': {
          const { content, messageId, _meta: meta } = update;
          const kind = update.sessionUpdate === 'agent_message_chunk' ? 'text' : 'thinking';
          if (content.type === 'text') {
            return takeChunk({
              kind,
              text: content.text,
              sourceId: messageId ?? 'anonymous',
              metadata: blockMetadata(meta),
            });
          }
          upcoming = undefined;
          return inBackground(async () => {
            await flushBoundary();
            const metadata = messageMetadata(false, 'final');
            const stored = [toJson(content)] as unknown as StoredBlock[];
            await write({ id: createId(), role: 'assistant', content: stored, metadata }, false);
          });
        }
        case 'tool_call':
        case 'tool_call_update':
          upcoming = undefined;
          return inBackground(() => projectToolCall(update));
        case 'usage_update': {
          const { used, size, cost } = update;
          reported = {
            ...reported,
            context: { used, size },
            ...(cost && { cost: { amount: cost.amount, currency: cost.currency } }),
          };
          return undefined;
        }
        case 'session_info_update':
          title = update.title ?? title;
          return undefined;
        default:
          return undefined;
      }
    },

    grokNotification(notification: GrokNotification): void {
      if (agentId !== 'grok' || finalised) return;
      inBackground(async () => {
        const owner = { sessionId: shown?.sessionId ?? '', promptId: requestId };
        const next = grokNotificationAfter(grok, notification, owner);
        if (next === grok) return;
        grok = next;
        const { servedModel } = grok.presentation;
        if (servedModel !== undefined) reported = { ...reported, model: servedModel };
        await publishGrokPresentation();
      });
    },

    sessionState,

    async approve(
      request: PermissionPrompt,
      readback?: PermissionHandle,
    ): Promise<PermissionResolution> {
      const { asked, callId } = await enqueue(async () => {
        await flushBoundary();
        const { toolCall } = request.payload;
        const id = isPlainRecord(toolCall) ? toolCall.toolCallId : undefined;
        const known = typeof id === 'string' ? id : undefined;
        if (known !== undefined) {
          if (requestedPermissionCalls.has(known)) ambiguousPermissionCalls.add(known);
          requestedPermissionCalls.add(known);
          permissionDecisions.delete(known);
        }
        const open = known === undefined ? undefined : calls.get(known);
        return { callId: known, asked: open ? promptFor(request, open) : request };
      });
      const resolution = await turn.approve(asked);
      const { interruptId, ...decided } = resolution;
      const isRemembered =
        !turn.signal.aborted &&
        !finalised &&
        callId !== undefined &&
        !ambiguousPermissionCalls.has(callId) &&
        decided.outcome === 'approved' &&
        isPersistentChoice(asked.payload, decided.optionId, {
          codex: options.permissionReadback === true,
          grok: readback !== undefined,
        });
      if (isRemembered) {
        permissionDecisions.set(callId, { interruptId, resolution: decided, readback });
      }
      return resolution;
    },

    report({ usage, model, grokUsage }: PromptReport): void {
      const cost = grokUsage && grokVendorCostOf(grokUsage);
      const answered = grok.presentation.servedModel ?? model;
      reported = {
        ...reported,
        ...(usage && { usage }),
        ...(answered !== undefined && { model: answered }),
        ...(grokUsage && { grokUsage }),
        ...(cost && { cost }),
      };
    },

    /** Ends the projection. It can be tried again when it fails. */
    flush(): Promise<void> {
      return enqueue(async () => {
        if (!finalised) await writeTheRest();
        if (failure) throw failure;
      });
    },

    /** What the agent has called the session during this turn. */
    get title(): string | undefined {
      return title;
    },
  };
}

function inputOf(update: ToolCallUpdate, qivMcp: QivMcpCall | undefined): JsonValue {
  if (qivMcp?.arguments) return qivMcp.arguments;
  const { rawInput, title } = update;
  return toJson(rawInput ?? { title: title ?? '' });
}

function toolContentOf({ content }: ToolCallUpdate): unknown {
  return content?.map((item) => (item.type === 'content' ? item.content : item));
}

/** Leaves out the content, which stands in the result already. */
function withoutContent(facts: CallFacts): CallFacts {
  const { content: _, ...others } = facts;
  return others as CallFacts;
}

function lastLineOf(text: string): string {
  return text.trimEnd().slice(-PROMPT_CHARACTERS).split('\n').at(-1)!;
}

function blockMetadata(meta: unknown): Chunk['metadata'] {
  const told = isPlainRecord(meta) ? (isPlainRecord(meta.codex) ? meta.codex : meta) : {};
  const { phase, reasoningSummary } = told;
  return {
    ...(typeof phase === 'string' && { phase }),
    ...(typeof reasoningSummary === 'boolean' && { reasoningSummary }),
  };
}

function promptFor(
  { payload }: PermissionPrompt,
  { facts, toolName, input }: OpenToolCall,
): PermissionPrompt {
  const toolCall = isPlainRecord(payload.toolCall) ? payload.toolCall : {};
  const titles = [toolCall.title, facts.title, toolName];
  const title = titles.find((one) => typeof one === 'string' && one !== '') as string;
  const shown = redactPermissionMetadata(input);
  const summary = JSON.stringify(shown).slice(0, PROMPT_CHARACTERS);
  return {
    prompt: shown === null ? `Allow ${title}?` : `Allow ${title} with ${summary}?`,
    payload: redactPermissionMetadata({
      ...payload,
      toolCall: { ...facts, ...toolCall, title } as JsonObject,
      input: shown,
    }) as JsonObject,
  };
}

/** Whether the agent should remember the answer, and can be asked whether it has. */
function isPersistentChoice(
  { providerPermission }: JsonObject,
  optionId: string | undefined,
  readbacks: { readonly codex: boolean; readonly grok: boolean },
): boolean {
  if (!isPlainRecord(providerPermission) || optionId === undefined) return false;
  const { readback, options } = providerPermission;
  const isRead =
    (readbacks.codex && optionId === 'allow_always' && readback === 'config-layers') ||
    (readbacks.grok && optionId === 'always-allow' && readback === 'permission-file');
  const chosen =
    Array.isArray(options) &&
    options.find((option) => isPlainRecord(option) && option.optionId === optionId);
  return isRead && isPlainRecord(chosen) && chosen.requestedScope === 'persistent';
}

/** What this turn has used, in the form in which the chat counts tokens. */
function usageMetadata(usage: SessionUsage, prior: SessionUsage | undefined): JsonObject {
  const used = (name: keyof SessionUsage) => Math.max(0, (usage[name] ?? 0) - (prior?.[name] ?? 0));
  return {
    input: used('inputTokens'),
    output: used('outputTokens'),
    cacheRead: used('cachedReadTokens'),
    cacheWrite: used('cachedWriteTokens'),
    totalTokens: used('totalTokens'),
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
  };
}
