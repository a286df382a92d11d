import {
  createAssistantMessageEventStream,
  type Api,
  type AssistantMessage,
  type Message as LoopMessage,
  type Model,
} from '@earendil-works/pi-ai';
import { messageOf } from '@zorlen/core';
import {
  detailsOf,
  type Compaction,
  type CompactionLane,
} from '../context/compaction/compaction.ts';
import { HostCompactionError } from '../context/compaction/errors.ts';
import { messageTokens, type ShownMessage } from '../context/compaction/shown-message.ts';
import type { History } from '../contract/history.ts';
import { wordsOfOverflow } from '../gateway/errors.ts';
import { addFailure } from '../gateway/transport.ts';
import { noUsage } from '../messages/conversion.ts';
import type { ModelCallMiddleware, ModelStream } from './model-call-middleware.ts';

/** The chat as it is sent next. */
export interface ProjectedHistory {
  /** The history as the chat keeps it. */
  readonly history: History;
  /** The messages of the history as the model is shown them. */
  readonly messages: readonly ShownMessage[];
  /** Messages that stand between them and in no history. */
  readonly others: readonly LoopMessage[];
  /** All of it, in order. */
  readonly sent: readonly LoopMessage[];
}

export interface InstallOptions {
  readonly compaction: Compaction;
  readonly model: Model<Api>;
  /** Reads the chat anew. */
  readonly projectHistory: () => Promise<ProjectedHistory>;
  /** An answer that was thrown away may have begun some calls. */
  readonly settleDiscardedToolCalls: () => Promise<void>;
  readonly now?: () => number;
}

/** Compacts before each turn, before each further call of the model, and when a call was refused as too long. */
export function installCompaction({
  compaction,
  model,
  projectHistory,
  settleDiscardedToolCalls,
  now = Date.now,
}: InstallOptions) {
  /** Why the next call can't be made. */
  let pending: HostCompactionError | undefined;

  const compacted = async (
    projected: ProjectedHistory,
    lane: CompactionLane,
    signal: AbortSignal,
    overflowError?: string,
  ): Promise<ProjectedHistory> => {
    try {
      const isChanged = await compaction.compact({ ...projected, lane, overflowError, signal });
      return isChanged ? await projectHistory() : projected;
    } catch (error) {
      if (signal.aborted || error instanceof HostCompactionError) throw error;
      const tokens = messageTokens(projected.messages);
      const details = detailsOf({ lane, overflowError }, { tokens });
      const options = { cause: error };
      throw new HostCompactionError('SESSION_LOG_INTEGRITY', messageOf(error), details, options);
    }
  };

  /** Returns the messages to go on with. The next call tells of a failure, in the place of the model. */
  const prepare = async (lane: CompactionLane, signal: AbortSignal): Promise<LoopMessage[]> => {
    const projected = await projectHistory();
    try {
      const { sent } = await compacted(projected, lane, signal);
      pending = undefined;
      return [...sent];
    } catch (error) {
      if (!(error instanceof HostCompactionError)) throw error;
      pending = error;
      return [...projected.sent];
    }
  };

  const fail = (error: HostCompactionError) => failureStream(model, error, now());

  const wrapStreamFn: ModelCallMiddleware = async (request, next) => {
    if (pending) {
      const failure = pending;
      pending = undefined;
      return fail(failure);
    }
    const stream = await next(request);
    const answer = await stream.result();
    const overflow = wordsOfOverflow(answer);
    if (overflow === undefined) return stream;
    const signal = request.options?.signal ?? new AbortController().signal;
    await settleDiscardedToolCalls();
    try {
      const projected = await projectHistory();
      const { sent } = await compacted(projected, 'overflow', signal, overflow);
      return await next({ ...request, context: { messages: [...sent] } });
    } catch (error) {
      if (error instanceof HostCompactionError) return fail(error);
      throw error;
    }
  };

  return {
    prepareTurn: (signal: AbortSignal) => prepare('start_of_turn', signal),
    prepareNextTurn: (signal: AbortSignal) => prepare('between_turn', signal),
    wrapStreamFn,
  };
}

/** An answer that fails at once. */
export function failureStream(
  { api, provider, id }: Model<Api>,
  error: HostCompactionError,
  timestamp: number,
): ModelStream {
  const answer: AssistantMessage = {
    role: 'assistant',
    content: [{ type: 'text', text: `Compaction failed: ${error.message}` }],
    api,
    provider,
    model: id,
    usage: noUsage(),
    stopReason: 'error',
    errorMessage: error.message,
    timestamp,
  };
  addFailure(answer, error);
  const stream = createAssistantMessageEventStream();
  stream.push({ type: 'start', partial: answer });
  stream.push({ type: 'error', reason: 'error', error: answer });
  stream.end();
  return stream;
}
