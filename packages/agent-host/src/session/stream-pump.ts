import {
  createAssistantMessageEventStream,
  type Api,
  type AssistantMessage as LoopAnswer,
  type AssistantMessageEvent,
  type AssistantMessageEventStream,
  type Model,
  type ToolCall,
} from '@earendil-works/pi-ai';
import { messageOf, type JsonValue } from '@zorlen/core';
import type { AnswerEvent, WithoutRun } from '../contract/live-events.ts';
import type { ReasoningTiming } from '../contract/messages.ts';
import { addFailure, type ModelAnswer } from '../gateway/transport.ts';
import { markAnswer, noUsage } from '../messages/conversion.ts';
import { AnswerLimits } from './answer-limits.ts';
import { nextWithin, type StallBound } from './next-within.ts';

export interface PumpOptions {
  readonly model: Model<Api>;
  readonly call: (signal: AbortSignal) => Promise<ModelAnswer>;
  readonly signal: AbortSignal;
  readonly bound: StallBound;
  readonly createId: () => string;
  /** The ids of all calls that the chat has, to which those of this answer are added. */
  readonly knownCallIds: Set<string>;
  readonly publish: (event: LiveDelta) => void;
  /** Brings the input of a call into the form that the chat, the tools and the person get. */
  readonly readInput?: (toolName: string, input: JsonValue) => JsonValue;
  /** A call stands whole in the answer that still comes. */
  readonly prestartTool: (call: CompletedCall) => Promise<void>;
}

export type LiveDelta = WithoutRun<AnswerEvent>;

export interface CompletedCall {
  readonly toolCall: ToolCall;
  readonly contentIndex: number;
  readonly messageId: string;
  /** The answer until now. */
  readonly partial: LoopAnswer;
  readonly signal: AbortSignal;
}

/** Asks the model once, and hands its answer to the loop and to whoever follows the chat while it comes. */
export function pumpAnswer(options: PumpOptions): AssistantMessageEventStream {
  const output = createAssistantMessageEventStream();
  void new AnswerPump(options, output).run();
  return output;
}

class AnswerPump {
  readonly #options: PumpOptions;
  readonly #output: AssistantMessageEventStream;
  /** The id under which the answer is shown and stored. */
  readonly #messageId: string;
  readonly #ownCallIds = new Map<number, string>();
  readonly #timings = new Map<number, ReasoningTiming>();
  readonly #limits = new AnswerLimits();
  #answer: ModelAnswer | undefined;
  #partial: LoopAnswer | undefined;
  /** The text or thought that the model is writing. */
  #active: { readonly kind: 'text' | 'thinking'; readonly index: number } | undefined;

  constructor(options: PumpOptions, output: AssistantMessageEventStream) {
    this.#options = options;
    this.#output = output;
    this.#messageId = options.createId();
  }

  async run(): Promise<void> {
    const { bound, call, signal } = this.#options;
    const stall = new AbortController();
    try {
      signal.throwIfAborted();
      this.#answer = await call(AbortSignal.any([signal, stall.signal]));
      const iterator = this.#answer.events[Symbol.asyncIterator]();
      const rearm = { used: false };
      const onStall = () => stall.abort(); // else the connection would stay open
      let { firstWord = bound.milliseconds } = bound;
      while (true) {
        const patience = { ...bound, milliseconds: firstWord };
        const next = await nextWithin({ iterator, bound: patience, onStall, rearm });
        // The beginning of an answer is told before the model has read the request.
        if (!next.done && next.value.type !== 'start') firstWord = bound.milliseconds;
        if (next.done) throw new Error('The stream ended without an answer.');
        await this.#take(next.value);
        if (next.value.type === 'done' || next.value.type === 'error') return;
      }
    } catch (error) {
      stall.abort(); // or a model that was told to end would go on for as long as it likes
      this.#fail(error);
    }
  }

  async #take(event: AssistantMessageEvent): Promise<void> {
    this.#limits.check(event);
    switch (event.type) {
      case 'start':
        this.#partial = event.partial;
        break;
      case 'text_start':
      case 'thinking_start':
        this.#open(event.type === 'text_start' ? 'text' : 'thinking', event.contentIndex);
        break;
      case 'text_delta':
      case 'thinking_delta': {
        const { contentIndex, delta } = event;
        const kind = event.type === 'text_delta' ? 'text' : 'thinking';
        this.#open(kind, contentIndex);
        this.#publish({ type: `${kind}-delta`, contentIndex, delta });
        break;
      }
      case 'text_end':
      case 'thinking_end':
        // Some providers tell the end of all blocks together, when most were closed long ago.
        if (this.#active?.index === event.contentIndex) this.closeLegacyActive();
        return;
      case 'toolcall_start':
        this.closeLegacyActive();
        this.#nameCall(event.partial.content[event.contentIndex] as ToolCall, event.contentIndex);
        break;
      case 'toolcall_end':
        await this.#completeCall(event);
        break;
      case 'done':
        return this.#end(event, event.message, event.reason);
      case 'error':
        return this.#end(event, event.error, event.reason);
      default:
    }
    this.#output.push(event);
  }

  #open(kind: 'text' | 'thinking', index: number): void {
    if (this.#active?.index === index) return;
    this.closeLegacyActive();
    this.#active = { kind, index };
    if (kind === 'thinking' && !this.#timings.has(index)) {
      this.#timings.set(index, { contentIndex: index, startedAtMs: this.#now() });
    }
  }

  /** Ends the open block, live first. Not every provider tells of an end when the next block begins. */
  closeLegacyActive(): void {
    const active = this.#active;
    const partial = this.#partial;
    this.#active = undefined;
    if (!active || !partial) return;
    const { index: contentIndex } = active;
    const block = partial.content[contentIndex];
    if (active.kind === 'text' && block?.type === 'text') {
      const content = block.text;
      this.#publish({ type: 'text-end', contentIndex, content });
      this.#output.push({ type: 'text_end', contentIndex, content, partial });
    } else if (active.kind === 'thinking' && block?.type === 'thinking') {
      const content = block.thinking;
      const timestamp = this.#now();
      const timing = this.#timings.get(contentIndex)!;
      this.#timings.set(contentIndex, { ...timing, endedAtMs: timestamp });
      this.#publish({ type: 'thinking-end', contentIndex, content, timestamp });
      this.#output.push({ type: 'thinking_end', contentIndex, content, partial });
    }
  }

  /** Some servers number the calls of each answer anew. Then a call gets an id that the chat doesn't know yet. */
  #nameCall({ id, name: toolName }: ToolCall, contentIndex: number): void {
    const { knownCallIds } = this.#options;
    const isNew = id !== '' && !knownCallIds.has(id);
    const toolCallId = isNew ? id : `call_${this.#options.createId().replaceAll('-', '')}`;
    knownCallIds.add(toolCallId);
    this.#ownCallIds.set(contentIndex, toolCallId);
    this.#publish({ type: 'tool-call-start', contentIndex, toolCallId, toolName });
  }

  async #completeCall({
    toolCall,
    contentIndex,
    partial,
  }: Extract<AssistantMessageEvent, { readonly type: 'toolcall_end' }>): Promise<void> {
    this.#finishCall(toolCall, contentIndex);
    const { signal, prestartTool } = this.#options;
    const messageId = this.#messageId;
    await prestartTool({ toolCall, contentIndex, messageId, partial, signal });
  }

  #finishCall(call: ToolCall, contentIndex: number): void {
    const { readInput } = this.#options;
    call.id = this.#ownCallIds.get(contentIndex)!;
    if (readInput) call.arguments = readInput(call.name, call.arguments) as ToolCall['arguments'];
  }

  #end(event: AssistantMessageEvent, answer: LoopAnswer, reason: string): void {
    this.closeLegacyActive();
    // An answer that was cut off may hold calls whose end was never told.
    for (const contentIndex of this.#ownCallIds.keys()) {
      this.#finishCall(answer.content[contentIndex] as ToolCall, contentIndex);
    }
    markAnswer(answer, this.#messageId, this.metadataFor(answer, reason));
    this.#output.push(event);
    this.#output.end();
  }

  metadataFor(answer: LoopAnswer, reason: string): object | undefined {
    const isSettled = answer.rawStopReason !== undefined; // comes with the usage
    const metadata = {
      ...this.#answer?.metadataFor(answer),
      ...(this.#timings.size > 0 && { reasoningTimings: [...this.#timings.values()] }),
      ...(reason === 'aborted' &&
        !isSettled && {
          usageUnsettled: { type: 'qiv.usage-unsettled', reason: 'aborted' },
        }),
    };
    return Object.keys(metadata).length > 0 ? metadata : undefined;
  }

  /** What the provider's client didn't tell itself: the loop takes failures only as answers. */
  #fail(error: unknown): void {
    const { model, signal } = this.#options;
    const reason = signal.aborted ? 'aborted' : 'error';
    const answer: LoopAnswer = {
      role: 'assistant',
      api: model.api,
      provider: model.provider,
      model: model.id,
      usage: noUsage(),
      timestamp: Date.now(),
      ...this.#partial,
      content: this.#limits.withoutUnusable(this.#partial?.content ?? []),
      stopReason: reason,
      errorMessage: messageOf(error),
    };
    if (reason === 'error') addFailure(answer, error);
    this.#end({ type: 'error', reason, error: answer }, answer, reason);
  }

  #publish(event: DistributiveOmit<LiveDelta, 'messageId'>): void {
    this.#options.publish({ ...event, messageId: this.#messageId } as LiveDelta);
  }

  #now(): number {
    return this.#options.bound.clock.now?.() ?? Date.now();
  }
}

type DistributiveOmit<Event, Key extends PropertyKey> = Event extends unknown
  ? Omit<Event, Key>
  : never;
