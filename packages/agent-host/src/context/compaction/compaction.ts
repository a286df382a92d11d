// Keeps a chat inside its model's context window: old tool results are cleared first, then the older part of the
// history is summarized. All of it is written into the chat, and everybody reads the same history from there.

import type { Message as LoopMessage } from '@earendil-works/pi-ai';
import { codeOf, randomUuid, type JsonObject } from '@zorlen/core';
import type { History } from '../../contract/history.ts';
import type { ToolOutputMessage } from '../../contract/messages.ts';
import type {
  ChatLogRow,
  CompactionDetails,
  OpaqueRow,
  RowBody,
  TokenAnchor,
} from '../../contract/rows.ts';
import { toProviderMessage } from '../../messages/conversion.ts';
import type { MessageIdentities } from '../../messages/identities.ts';
import { summaryMessage, summaryTextOf } from '../../contract/summary.ts';
import { clearOldToolResults, type ClearedResult } from './clear.ts';
import { contextTokens, weighAttachments, type ContextTokens } from './count.ts';
import { keepContext, tokenBudgetCutoff } from './cut.ts';
import { HostCompactionError } from './errors.ts';
import { compactionFoldOf } from './fold.ts';
import { isSummary, messageTokens, tokensOf, type ShownMessage } from './shown-message.ts';
import {
  personsWords,
  placeholderSummary,
  summarizeCompaction,
  SummaryError,
  type CompleteOnce,
} from './summarize.ts';

export type CompactionLane = 'start_of_turn' | 'between_turn' | 'overflow';

export interface CompactionOptions {
  readonly model: { readonly contextWindow: number; readonly maxTokens: number };
  readonly identities: MessageIdentities;
  readonly rows: () => Promise<readonly (ChatLogRow | OpaqueRow)[]>;
  readonly append: (body: RowBody) => void;
  readonly complete: CompleteOnce;
}

export interface CompactionRequest {
  readonly lane: CompactionLane;
  /** The history as the chat keeps it. */
  readonly history: History;
  /** The messages of the history as the model is shown them. */
  readonly messages: readonly ShownMessage[];
  /** What goes along with the history on every call: instructions, tools, and what is put in front of turns. */
  readonly others: readonly LoopMessage[];
  /** The provider's words when it refused the history, which then must get shorter whatever we count. */
  readonly overflowError?: string | undefined;
  readonly signal: AbortSignal;
}

/** The least room for the answer, and for texts that take somewhat more than we estimate. */
const LEAST_RESERVE = 16_000;
const MOST_RECENT = 20_000;
/** A turn that begins near the limit would be interrupted, and what providers remember is mostly gone by then. */
const START_SHARE = 0.8;
/** Clearing must make room for a while: each time, the whole request is charged anew. */
const CLEARED_SHARE = 0.7;
/** An overflow tells that we count too little. */
const OVERFLOW_SHARE = 0.5;
const MOST_STRIKES = 3;
const MOST_ATTEMPTS = 2;
const CHARACTERS_A_TOKEN = 3;
/** How many times as long as we estimate a text can be: in Chinese, most characters are a token. */
const MOST_DENSITY = 4;

/** The model won't summarize the same text later either. Of other failures there is no code. */
const lastingFailures: ReadonlySet<string | undefined> = new Set([
  'INVALID_REQUEST',
  'REQUEST_TOO_LARGE',
  undefined,
]);

interface Cut {
  readonly old: readonly ShownMessage[];
  readonly kept: readonly ShownMessage[];
  /** The id of the first message from which on all stay. */
  readonly firstRecent: string;
}

interface Summary {
  readonly text: string;
  readonly attempts: number;
  /** Null when the model gave no summary. */
  readonly usage: JsonObject | null;
}

export class Compaction {
  readonly #options: CompactionOptions;
  readonly #reserveTokens: number;
  /** Tokens of a history that leaves room for an answer. */
  readonly #budget: number;
  readonly #keepRecentTokens: number;

  constructor(options: CompactionOptions) {
    const { contextWindow, maxTokens } = options.model;
    this.#options = options;
    const least = Math.min(LEAST_RESERVE, contextWindow / 5);
    this.#reserveTokens = Math.floor(Math.min(Math.max(maxTokens, least), contextWindow / 2));
    this.#budget = contextWindow - this.#reserveTokens;
    this.#keepRecentTokens = Math.min(MOST_RECENT, Math.floor(this.#budget / 4));
  }

  /** Whether the history was changed. It must be read anew then. */
  async compact(asked: CompactionRequest): Promise<boolean> {
    const { lane, overflowError } = asked;
    const fold = compactionFoldOf(await this.#options.rows());
    const messages = weighAttachments(asked.messages, { ...asked, carried: fold.anchor });
    const request = { ...asked, messages };
    const before = this.#count(request, messages, fold.anchor);
    const isForced = overflowError !== undefined;
    const limit = lane === 'start_of_turn' ? this.#budget * START_SHARE : this.#budget;
    if (!isForced && before.tokens <= limit) return false;
    const details = detailsOf(request, before);

    const forced = isForced ? this.#largeResults(messages) : new Set<ShownMessage>();
    const { messages: left, cleared } = clearOldToolResults(messages, forced);
    const tokensAfter = before.tokens - savedBy(cleared);
    const goal = isForced ? before.tokens * OVERFLOW_SHARE : this.#budget * CLEARED_SHARE;
    const shown = isForced ? left : messages;
    const cut = this.#cut(shown, this.#recentTokens({ ...request, messages: shown }, before));
    if (cleared.length > 0 && (tokensAfter <= goal || !cut)) {
      const tier = 'tool_result_clearing';
      this.#writeCleared(cleared, { ...details, tier, tokensAfter, cleared: cleared.length });
      return true;
    }
    const mayFit = !isForced && before.tokens < this.#options.model.contextWindow;
    if (!cut || fold.strikes >= MOST_STRIKES) {
      if (mayFit) return false;
      // The newest results may be what is too long. The model can ask for smaller parts of them.
      const large = isForced ? [] : this.#largeUntilFits(messages, before.tokens);
      if (large.length === 0) throw tooLong(details);
      const tokensLeft = before.tokens - savedBy(large);
      const tier = 'tool_result_clearing';
      this.#writeCleared(large, {
        ...details,
        tier,
        tokensAfter: tokensLeft,
        cleared: large.length,
      });
      return true;
    }
    const made = await this.#makeSummary(cut.old, request.signal).catch((error: unknown) => {
      if (!(error instanceof SummaryError)) throw error;
      if (mayFit) return undefined; // it is tried again before the next call
      const message = `This chat is too long for its model, and it could not be summarized: ${error.message}`;
      throw new HostCompactionError('SUMMARY_UNAVAILABLE', message, details, { cause: error });
    });
    if (!made) return false;
    const stay = new Set(cut.kept.map(({ stored }) => stored.id));
    const clearedAndKept = isForced
      ? cleared.filter(({ original }) => stay.has(original.stored.id))
      : [];
    this.#writeCleared(clearedAndKept, undefined);
    this.#writeSummary(request, cut, made, { ...details, cleared: clearedAndKept.length });
    return true;
  }

  /** How much of the history is kept, in tokens of our estimate. */
  #recentTokens(
    { messages, others, overflowError }: CompactionRequest,
    { tokens, anchor }: ContextTokens,
  ): number {
    const estimated = messageTokens(messages.filter((message) => !isSummary(message)));
    // What was refused is too long, however short we take it for.
    if (overflowError !== undefined) {
      return Math.min(this.#keepRecentTokens, estimated * OVERFLOW_SHARE);
    }
    const counted = anchor ? tokens - messageTokens(others.map((message) => ({ message }))) : 0;
    const density = Math.max(1, Math.min(counted / Math.max(1, estimated), MOST_DENSITY));
    return this.#keepRecentTokens / density;
  }

  /** Decides what is summarized and what is kept. Nothing when there is nothing old enough to be summarized. */
  #cut(messages: readonly ShownMessage[], recentTokens: number): Cut | undefined {
    const cutoff = tokenBudgetCutoff(messages, recentTokens);
    const surviving = new Set(keepContext(messages).messages);
    const stays = (message: ShownMessage, place: number) =>
      place >= cutoff || surviving.has(message);
    const old = messages.filter((message, place) => !stays(message, place));
    if (old.every(isSummary)) return undefined;
    return { old, kept: messages.filter(stays), firstRecent: messages[cutoff]!.stored.id };
  }

  #writeSummary(
    request: CompactionRequest,
    { kept, firstRecent }: Cut,
    { text, attempts, usage }: Summary,
    details: CompactionDetails,
  ): void {
    const timestamp = Date.now();
    const stored = summaryMessage(randomUuid(), text, timestamp);
    const message = { role: 'user', content: stored.content as string, timestamp } as const;
    const { tokens: tokensAfter } = this.#count(
      request,
      [{ stored, message }, ...kept],
      details.anchor,
    );
    // The inputs of tools stand in the history alone, and go with their calls.
    const { history } = request;
    const stay = new Set(kept.map(({ stored }) => stored.id));
    const evictedMessageIds = history
      .slice(
        0,
        history.findIndex(({ id }) => id === firstRecent),
      )
      .flatMap(({ id }) => (stay.has(id) ? [] : [id]));
    this.#options.append({
      type: 'history.compacted',
      evictedMessageIds,
      summary: stored,
      details: {
        ...details,
        tokensAfter,
        evicted: evictedMessageIds.length,
        summarizerAttempts: attempts,
        summarizerUsage: usage,
        ...(tokensAfter > this.#budget && { overBudget: true }),
        ...(!usage && { summary: 'placeholder' }),
      },
    });
  }

  /** Fails when the model can't be asked now. */
  async #makeSummary(old: readonly ShownMessage[], signal: AbortSignal): Promise<Summary> {
    const { complete, model } = this.#options;
    const messages = old.filter((message) => !isSummary(message));
    const earlier = old.findLast(isSummary);
    const previousSummary = earlier && summaryTextOf(earlier.stored);
    let failure: unknown;
    for (let attempts = 1; attempts <= MOST_ATTEMPTS; attempts += 1) {
      try {
        const { summary: text, usage } = await summarizeCompaction({
          messages,
          previousSummary,
          complete,
          maxTokens: model.maxTokens,
          reserveTokens: this.#reserveTokens,
          maxCharacters: (this.#budget * CHARACTERS_A_TOKEN) / attempts ** 2,
          signal,
        });
        const told = JSON.parse(JSON.stringify(usage)) as JsonObject;
        if (text) return { text, attempts, usage: told };
      } catch (error) {
        if (!(error instanceof SummaryError)) throw error;
        failure = error;
      }
    }
    if (failure instanceof SummaryError && !lastingFailures.has(failureCodeOf(failure))) {
      throw failure;
    }
    const texts = [previousSummary, placeholderSummary(messages), personsWords(messages)];
    return { text: texts.filter(Boolean).join('\n\n'), attempts: MOST_ATTEMPTS, usage: null };
  }

  /** Writes that the results were cleared. The details stand on the first row only. */
  #writeCleared(cleared: readonly ClearedResult[], details: CompactionDetails | undefined): void {
    const { identities, append } = this.#options;
    for (const [index, { original, replacement }] of cleared.entries()) {
      identities.transfer(original.message, replacement);
      append({
        type: 'message.envelope-replaced',
        messageId: original.stored.id,
        replacement: toProviderMessage(replacement, identities) as ToolOutputMessage,
        ...(index === 0 && details && { details }),
      });
    }
  }

  #count(
    { others }: CompactionRequest,
    messages: readonly ShownMessage[],
    anchor: TokenAnchor | undefined,
  ): ContextTokens {
    const counted = contextTokens(messages, anchor);
    // A provider's own count holds the others too.
    if (counted.anchor) return counted;
    return { tokens: counted.tokens + messageTokens(others.map((message) => ({ message }))) };
  }

  /** As many of the large results as have to go, the oldest first. Nothing when that isn't enough. */
  #largeUntilFits(messages: readonly ShownMessage[], tokens: number): readonly ClearedResult[] {
    const large = [...this.#largeResults(messages)];
    for (let count = 1; count <= large.length; count += 1) {
      const { cleared } = clearOldToolResults(messages, new Set(large.slice(0, count)));
      if (tokens - savedBy(cleared) <= this.#budget) return cleared;
    }
    return [];
  }

  /** Results that alone take most of what is kept. */
  #largeResults(messages: readonly ShownMessage[]): Set<ShownMessage> {
    return new Set(
      messages.filter(
        (shown) =>
          shown.message.role === 'toolResult' && tokensOf(shown) > this.#keepRecentTokens / 2,
      ),
    );
  }
}

function savedBy(cleared: readonly ClearedResult[]): number {
  return cleared.reduce((sum, { original, replacement }) => {
    return sum + tokensOf(original) - tokensOf({ message: replacement });
  }, 0);
}

export function detailsOf(
  { lane, overflowError }: Pick<CompactionRequest, 'lane' | 'overflowError'>,
  { tokens, anchor }: ContextTokens,
): CompactionDetails {
  return {
    lane,
    tier: 'summarization',
    tokensBefore: tokens,
    tokensAfter: tokens,
    cleared: 0,
    evicted: 0,
    summarizerAttempts: 0,
    summarizerUsage: null,
    ...(anchor && { anchor }),
    ...(overflowError !== undefined && { discardedOverflowError: overflowError }),
  };
}

function tooLong(details: CompactionDetails): HostCompactionError {
  const message =
    'This chat no longer fits its model, even summarized. Begin a new chat, or choose a model with a larger context window.';
  return new HostCompactionError('CONTEXT_TOO_LONG', message, details);
}

/** The code of the failed call, which the transport keeps with the answer. */
function failureCodeOf({ answer }: SummaryError): string | undefined {
  return answer.diagnostics?.map(({ error }) => codeOf(error)).find(Boolean);
}
