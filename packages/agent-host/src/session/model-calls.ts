import type {
  Api,
  AssistantMessage as LoopAnswer,
  AssistantMessageEventStream,
  Model,
} from '@earendil-works/pi-ai';
import { randomUuid } from '@zorlen/core';
import type { CompleteOnce } from '../context/compaction/summarize.ts';
import { failureAmong } from '../contract/failure-diagnostic.ts';
import type { LiveEvent, ModelWait, WithoutRun } from '../contract/live-events.ts';
import type { OwnAgentConfiguration } from '../contract/run-configuration.ts';
import type { Turn } from '../contract/turn-engine.ts';
import type { ModelGatewayTransport, ModelRequest } from '../gateway/model-request.ts';
import { isOnThisComputer, LONGEST_READING } from '../gateway/own-server.ts';
import { callModel, type ModelAnswer } from '../gateway/transport.ts';
import { refusedCallText } from './texts/refused-call.ts';
import { askPatiently, Waits, type WaitOptions } from './ask-patiently.ts';
import type { ModelCallMiddleware, ModelCallRequest } from './model-call-middleware.ts';
import type { SessionClock, StallBound } from './next-within.ts';
import type { CallPurpose, PaidCalls } from './paid-calls.ts';
import { pumpAnswer, type PumpOptions } from './stream-pump.ts';

export interface ModelCallsOptions
  extends
    Pick<PumpOptions, 'prestartTool' | 'readInput'>,
    Pick<ModelRequest, 'documents' | 'sentinels'> {
  readonly turn: Turn;
  readonly publish: (event: WithoutRun<LiveEvent>) => void;
  readonly transport: ModelGatewayTransport;
  /** The application's version. */
  readonly release: string;
  readonly model: Model<Api>;
  readonly clock: SessionClock;
  /** Ends the turn. */
  readonly signal: AbortSignal;
  /** Keeps the paid calls. Nothing when no account pays for them. */
  readonly paidCalls: PaidCalls | undefined;
}

/** Milliseconds. A model that sends nothing for so long won't go on. Some think for minutes without a word. */
const STALL = 300_000;

/** Asks the model of one session. */
export class ModelCalls {
  readonly #options: ModelCallsOptions;
  readonly #bound: StallBound;
  /** The waits after answers that broke off in their middle. They begin anew after each whole answer. */
  #waits = new Waits();
  /** What the server had against a call in the last answer. */
  #refusedCall: string | undefined;

  constructor(options: ModelCallsOptions) {
    this.#options = options;
    const { clock, transport } = options;
    const firstWord = isOnThisComputer(transport.baseUrl) ? LONGEST_READING : STALL;
    this.#bound = { clock, milliseconds: STALL, firstWord };
  }

  /** Asks for the next answer of the turn. The ids of its calls are added to those that are known. */
  answer(request: ModelRequest, knownCallIds: Set<string>): AssistantMessageEventStream {
    const { signal, prestartTool, readInput, publish } = this.#options;
    return this.#ask(request, 'generation', {
      signal,
      knownCallIds,
      prestartTool,
      publish,
      ...(readInput && { readInput }),
    });
  }

  /** Asks for a text that is no part of the chat. */
  readonly complete: CompleteOnce = async ({ systemPrompt, prompt, maxTokens, signal }) => {
    const { turn, documents, sentinels } = this.#options;
    const { reasoning: _, ...model } = (turn.configuration as OwnAgentConfiguration).model;
    const request: ModelRequest = {
      ...model,
      maxTokens,
      systemPrompt,
      messages: [{ id: 'prompt', role: 'user', content: [{ type: 'text', text: prompt }] }],
      tools: [],
      documents,
      sentinels,
    };
    const ask = () =>
      this.#ask(request, 'compaction', {
        signal,
        knownCallIds: new Set(),
        prestartTool: async () => undefined,
        publish: () => undefined,
      });
    const options = { ...this.#waitOptions(signal), keepsBeginning: false };
    return (await askPatiently(ask, options)).result();
  };

  /** Waits while the model's server can't answer. */
  readonly askPatiently: ModelCallMiddleware = async (request, next) => {
    const options = { ...this.#waitOptions(this.#options.signal), before: this.#waits };
    const ask = async () => {
      const stream = await next(withReminder(request, this.#refusedCall));
      const failure = failureAmong((await stream.result()).diagnostics);
      this.#refusedCall = failure?.details?.['isForCall'] === true ? failure.message : undefined;
      return stream;
    };
    const stream = await askPatiently(ask, { ...options, keepsBeginning: true });
    if ((await stream.result()).stopReason !== 'error') this.#waits = new Waits();
    return stream;
  };

  /** Waits until the turn can go on after an answer that broke off. False after all others. */
  async waitToGoOn(answer: LoopAnswer): Promise<boolean> {
    if (answer.content.length === 0) return false; // it was asked for again already
    return this.#waits.pass(answer, this.#waitOptions(this.#options.signal));
  }

  #waitOptions(signal: AbortSignal): WaitOptions {
    const { clock, publish } = this.#options;
    const tellWait = (wait?: ModelWait) => publish({ type: 'model-wait', ...(wait && { wait }) });
    return { clock, signal, tellWait };
  }

  #ask(
    request: ModelRequest,
    purpose: CallPurpose,
    options: Omit<PumpOptions, 'model' | 'call' | 'bound' | 'createId'>,
  ): AssistantMessageEventStream {
    return pumpAnswer({
      ...options,
      model: this.#options.model,
      call: (signal) => this.#call(request, purpose, signal),
      bound: this.#bound,
      createId: randomUuid,
    });
  }

  async #call(
    request: ModelRequest,
    purpose: CallPurpose,
    signal: AbortSignal,
  ): Promise<ModelAnswer> {
    const { turn, transport, release, paidCalls } = this.#options;
    const call = { transport, request, chatId: turn.key.chatId, release, signal };
    const { modelId } = request;
    const attemptId = await paidCalls?.prepareInvocation({ purpose, modelId, signal });
    if (attemptId === undefined) return callModel(call);
    const answer = await callModel({ ...call, attemptId });
    return { ...answer, events: this.#bindTo(attemptId, answer) };
  }

  /** The answer, whose operation stands in the chat before its end is told. */
  async *#bindTo(attemptId: string, { events, metadataFor }: ModelAnswer): ModelAnswer['events'] {
    for await (const event of events) {
      const answer = event.type === 'done' ? event.message : event.type === 'error' && event.error;
      if (answer) await this.#options.paidCalls!.bindInvocation(attemptId, metadataFor(answer));
      yield event;
    }
  }
}

/** Tells the model for this request alone what was wrong with its last answer, of which the chat has no call. */
function withReminder(request: ModelCallRequest, refusal: string | undefined): ModelCallRequest {
  if (refusal === undefined) return request;
  const { context } = request;
  const content = refusedCallText(refusal);
  const reminder = { role: 'user', content, timestamp: Date.now() } as const;
  return { ...request, context: { ...context, messages: [...context.messages, reminder] } };
}
