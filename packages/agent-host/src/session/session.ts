// One run of Qiv's own agent for one attempt: the person's words, the model's answers and the tools' results, each
// written into the chat before it counts.

import {
  runAgentLoopContinue,
  type AgentContext,
  type AgentEvent,
  type AgentMessage,
  type AgentTool as LoopTool,
  type StreamFn,
} from '@earendil-works/pi-agent-core';
import {
  createInitialSystemMessage,
  getCurrentSystemPrompt,
  type AssistantMessage as LoopAnswer,
  type Message as LoopMessage,
  type Api,
  type Model,
} from '@earendil-works/pi-ai';
import type { ToolRegistry } from '@zorlen/chat/contract';
import { randomUuid } from '@zorlen/core';
import { DocumentSentinels } from '../context/documents.ts';
import type { History } from '../contract/history.ts';
import type { ProviderMessage, UserMessage } from '../contract/messages.ts';
import type { OwnAgentConfiguration } from '../contract/run-configuration.ts';
import type { SessionSeams } from '../contract/session-seams.ts';
import {
  steerMessageId,
  type AbortReason,
  type Turn,
  type TurnReport,
} from '../contract/turn-engine.ts';
import { transportFailureOfRun } from '../gateway/failure-diagnostic.ts';
import { gatewayModelFor } from '../gateway/model-record.ts';
import type { ModelGatewayTransport, ModelRequest } from '../gateway/model-request.ts';
import { callModel } from '../gateway/transport.ts';
import { codedFailureDetail } from '../host/deferred-driver.ts';
import { fromProviderMessage, resultDetailsOf, toProviderMessage } from './conversion.ts';
import { approvingTools, type RecalledApprovals } from './approving-tools.ts';
import { EarlyTools } from './early-tools.ts';
import { EventRows } from './event-rows.ts';
import { HistoryView } from './history-view.ts';
import { callIdsIn, lostResults } from './known-calls.ts';
import {
  createAgentTools,
  interrupted,
  loopResultOf,
  unofferedResult,
  type SessionTool,
} from './loop-tools.ts';
import type { SessionClock } from './next-within.ts';
import { createSessionRecord, type SessionRecord } from './record.ts';
import { createResultBudget } from './result-budget.ts';
import { pumpAnswer, type LiveDelta } from './stream-pump.ts';
import { answersSincePause } from './texts/approval-answers.ts';
import { committedSystemPrompt, turnContextRow } from './turn-context.ts';

export interface SessionOptions {
  readonly turn: Turn;
  readonly transport: ModelGatewayTransport;
  /** Of the application. */
  readonly release: string;
  readonly systemPrompt: string;
  readonly registry: ToolRegistry;
  /** All tools that there are, in the order in which models are told of them. */
  readonly definitions: readonly SessionTool[];
  readonly seams?: AgentSeams;
  readonly recalled?: RecalledApprovals;
  readonly clock?: SessionClock;
}

/** What the model is sent next, in the forms of the agent loop. */
export interface ModelContext {
  readonly systemPrompt: string;
  readonly messages: readonly AgentMessage[];
  readonly tools: readonly LoopTool[];
}

export interface AgentSeams extends Partial<SessionSeams<ToolRegistry, ModelContext>> {
  /** What the host has to tell the model before it is asked again. It is written into the chat. */
  readonly reminderFor?: (history: History) => Promise<UserMessage | undefined>;
  /** Each stands around the calls of the model and around the wrappers before it. */
  readonly streamWrappers?: readonly ((stream: StreamFn) => StreamFn)[];
}

export type TurnEnd = Omit<Extract<TurnReport, { readonly type: 'agentEnded' }>, 'type'>;

/** A model that sends nothing for so long won't go on. Some think for minutes without a word. */
const STALL_MILLISECONDS = 300_000;

const systemClock: SessionClock = {
  setTimeout: (task, milliseconds) => setTimeout(task, milliseconds),
  clearTimeout: (timer) => clearTimeout(timer as NodeJS.Timeout),
};

export class AgentSession {
  readonly #options: SessionOptions;
  readonly #configuration: OwnAgentConfiguration;
  readonly #model: Model<Api>;
  readonly #record: SessionRecord;
  readonly #rows: EventRows;
  readonly #sentinels = new DocumentSentinels();
  readonly #view: HistoryView;
  readonly #offered: readonly SessionTool[];
  readonly #early: EarlyTools;
  readonly #stopping = new AbortController();
  readonly #steering: LoopMessage[] = [];
  readonly #stored = new WeakMap<AgentMessage, ProviderMessage>();
  #knownCallIds = new Set<string>();
  #resultBudget: ReturnType<typeof createResultBudget>;
  #lastAnswer: LoopAnswer | undefined;

  constructor(options: SessionOptions) {
    const { turn, transport, definitions } = options;
    this.#options = options;
    this.#configuration = turn.configuration as OwnAgentConfiguration;
    const { model, allowedTools } = this.#configuration;
    this.#model = gatewayModelFor({ request: model, transport });
    this.#record = createSessionRecord(turn.chat);
    this.#rows = new EventRows(this.#record, randomUuid);
    this.#view = new HistoryView({
      chatId: turn.key.chatId,
      readAttachment: (path) => turn.chat.readAttachment(path),
      sentinels: this.#sentinels,
    });
    this.#offered = definitions.filter(({ name }) => allowedTools?.includes(name) ?? true);
    this.#resultBudget = this.#newResultBudget();
    this.#early = new EarlyTools({
      tools: createAgentTools({
        definitions: this.#offered,
        registry: this.#registry(),
        runId: turn.key.runId,
        chatId: turn.key.chatId,
      }),
      record: this.#record,
      rows: this.#rows,
      publish: (event) => this.#publish(event),
    });
  }

  /** Settles once everything that the turn did stands in the chat. */
  async run(): Promise<TurnEnd> {
    try {
      try {
        const messages = await this.#begin();
        if (!messages) return { outcome: 'aborted' };
        await this.#loop(messages);
      } finally {
        await this.#early.settlePrestartedTools();
        await this.#record.saved();
      }
      return await this.#end();
    } catch (error) {
      if (this.#signal.aborted) return { outcome: 'aborted' };
      return { outcome: 'failed', failure: codedFailureDetail(error) };
    }
  }

  /** The model gets the words before its next answer. */
  steer(commandId: string, content: string): void {
    const message: LoopMessage = { role: 'user', content, timestamp: Date.now() };
    this.#record.messages.set(message, steerMessageId(commandId));
    this.#steering.push(message);
  }

  abort(reason: AbortReason): void {
    if (reason === 'relinquish') this.#record.close();
    this.#stopping.abort();
  }

  get #signal(): AbortSignal {
    return this.#stopping.signal;
  }

  /** Writes what the turn begins with, and gives the messages that the model gets. Nothing when it was stopped. */
  async #begin(): Promise<LoopMessage[] | undefined> {
    const { turn } = this.#options;
    if (this.#signal.aborted) return undefined;
    const rows = await this.#record.events();
    this.#knownCallIds = callIdsIn(rows);
    for (const lost of lostResults(await this.#record.history(), randomUuid, Date.now())) {
      this.#rows.write(lost);
    }
    const { runId } = turn.key;
    const answers = answersSincePause(rows, { runId, isNewRun: turn.mode === 'turn' });
    for (const reminder of [answers, await this.#reminder()]) {
      if (reminder) this.#rows.write(reminder);
    }
    let { systemPrompt } = this.#options;
    if (turn.mode === 'continue') {
      systemPrompt = committedSystemPrompt(rows, turn.message.id) ?? systemPrompt;
    } else {
      this.#record.append({
        type: 'turn.history-projection-committed',
        retainedMessageIds: (await this.#record.history()).map(({ id }) => id),
        message: turn.message,
        context: turnContextRow({ systemPrompt, configuration: this.#configuration }),
      });
    }
    if (this.#signal.aborted) return undefined;
    return this.#layOut(systemPrompt, await this.#shownHistory());
  }

  async #shownHistory(): Promise<History> {
    let history = await this.#record.history();
    for (const step of this.#options.seams?.historySteps ?? []) {
      history = await step(history, this.#signal);
    }
    return this.#view.materializeHistory(history);
  }

  #layOut(systemPrompt: string, history: History): LoopMessage[] {
    const messages: LoopMessage[] = [];
    for (const message of history) {
      const converted = fromProviderMessage(message, this.#model, this.#record.messages);
      if (!converted) continue;
      this.#stored.set(converted, message);
      messages.push(converted);
    }
    // The loop goes on from words or results. An answer at the end is one that was cut off before any.
    while (messages.at(-1)?.role === 'assistant') messages.pop();
    return [this.#systemMessage(systemPrompt), ...messages];
  }

  async #loop(messages: LoopMessage[]): Promise<void> {
    const wrappers = this.#options.seams?.streamWrappers ?? [];
    const context: AgentContext = { messages, tools: this.#early.loopTools };
    await runAgentLoopContinue(
      context,
      {
        model: this.#model,
        convertToLlm: (all) => all as LoopMessage[],
        getSteeringMessages: async () => this.#steering.splice(0),
        finishTurn: () => (this.#signal.aborted ? { action: 'end' } : undefined),
        prepareNextTurn: async ({ context }) => ({ context: await this.#prepareNextTurn(context) }),
      },
      (event) => this.#take(event),
      this.#signal,
      wrappers.reduce((stream, wrap) => wrap(stream), this.#stream),
    );
  }

  async #take(event: AgentEvent): Promise<void> {
    if (event.type === 'tool_execution_end') this.#answerForLoop(event);
    this.#rows.appendAgentEvent(event);
    if (event.type === 'tool_execution_start' && !this.#early.isStarted(event.toolCallId)) {
      await this.#record.saved(); // no tool runs before its input stands in the chat
    }
    if (event.type !== 'message_end' || event.message.role !== 'assistant') return;
    this.#lastAnswer = event.message;
    this.#resultBudget = this.#newResultBudget();
  }

  /** The loop answers calls itself that it can't or mustn't start. The model gets our own words for them. */
  #answerForLoop(event: Extract<AgentEvent, { readonly type: 'tool_execution_end' }>): void {
    const { toolName, result } = event;
    if (resultDetailsOf(result)) return;
    const isOffered = this.#offered.some(({ name }) => name === toolName);
    const known = new Set(this.#options.definitions.map(({ name }) => name));
    const answer = this.#signal.aborted
      ? interrupted
      : isOffered
        ? undefined
        : unofferedResult(toolName, known);
    if (answer) Object.assign(result, loopResultOf(answer, false));
  }

  readonly #stream: StreamFn = (_model, { messages }) => {
    const { turn, transport, release, clock = systemClock } = this.#options;
    const request = this.#requestFor(messages);
    return pumpAnswer({
      model: this.#model,
      call: (signal) => callModel({ transport, request, chatId: turn.key.chatId, release, signal }),
      signal: this.#signal,
      bound: { clock, milliseconds: STALL_MILLISECONDS },
      createId: randomUuid,
      knownCallIds: this.#knownCallIds,
      publish: (event) => this.#publish(event),
      prestartTool: (call) => this.#early.prestartTool(call),
    });
  };

  #requestFor(messages: readonly LoopMessage[]): ModelRequest {
    const { toolChoice, model } = this.#configuration;
    const { documents } = this.#view;
    return {
      ...model,
      systemPrompt: getCurrentSystemPrompt([...messages]),
      messages: messages
        .filter(({ role }) => role !== 'system')
        .map((message) =>
          this.#stored.getOrInsertComputed(message, () =>
            toProviderMessage(message, this.#record.messages),
          ),
        ),
      tools: this.#offered,
      ...(toolChoice && { toolChoice }),
      documents,
      sentinels: this.#sentinels,
    };
  }

  async #prepareNextTurn(current: AgentContext): Promise<AgentContext> {
    const { beforeModelCall = [] } = this.#options.seams ?? {};
    const reminder = await this.#reminder();
    const messages = [...current.messages];
    if (reminder) {
      this.#rows.write(reminder);
      messages.push(fromProviderMessage(reminder, this.#model, this.#record.messages)!);
    }
    let context: ModelContext = {
      systemPrompt: getCurrentSystemPrompt(messages as LoopMessage[]),
      messages: messages.filter(({ role }) => role !== 'system'),
      tools: current.tools ?? [],
    };
    for (const prepare of beforeModelCall)
      context = (await prepare(context, this.#signal)) ?? context;
    return {
      messages: [this.#systemMessage(context.systemPrompt), ...context.messages],
      tools: [...context.tools],
    };
  }

  async #reminder(): Promise<UserMessage | undefined> {
    const { reminderFor } = this.#options.seams ?? {};
    return reminderFor?.(await this.#record.history());
  }

  /** The loop finds the prompt and the tools in the first message. */
  #systemMessage(systemPrompt: string): LoopMessage {
    const tools = this.#offered.map(({ name, description, inputSchema: parameters }) => {
      return { name, description, parameters };
    });
    return createInitialSystemMessage(systemPrompt, tools)!;
  }

  #registry(): ToolRegistry {
    const { registry, seams, turn, recalled = new Set() } = this.#options;
    const approving = approvingTools(registry, turn, recalled);
    const wrapped = (seams?.toolWrappers ?? []).reduce((tools, wrap) => wrap(tools), approving);
    return {
      invoke: (invocation) => wrapped.invoke({ ...invocation, resultBudget: this.#resultBudget }),
    };
  }

  /** A quarter of what the model can hold, at about four characters a token. */
  #newResultBudget() {
    return createResultBudget(this.#model.contextWindow);
  }

  #publish(event: LiveDelta): void {
    const { key, publishLive } = this.#options.turn;
    const { chatId, runId } = key;
    publishLive({ ...event, chatId, runId });
  }

  async #end(): Promise<TurnEnd> {
    const answer = this.#lastAnswer;
    if (answer?.stopReason === 'stop' || answer?.stopReason === 'length') {
      return { outcome: 'completed', stopReason: answer.stopReason };
    }
    if (this.#signal.aborted || !answer) return { outcome: 'aborted' };
    const [events, messages] = await Promise.all([this.#record.events(), this.#record.history()]);
    const { runId } = this.#options.turn.key;
    const failure = transportFailureOfRun({ events, messages, runId });
    const message = answer.errorMessage;
    return {
      outcome: 'failed',
      stopReason: answer.stopReason,
      ...(failure ? { failure } : message && { failure: { message } }),
    };
  }
}
