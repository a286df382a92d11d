// Gives this device's copy of a chat to the person's other devices, and fetches theirs. The revisions of the project
// do both; where they don't, a chat is simply this device's own.

import { after, untilAborted } from '@zorlen/core';
import type { TurnPlacementPort } from '@zorlen/types';
import { EventLogError } from '../log/event-log-error.ts';

/** Milliseconds. A command waits no longer for what other devices have written. */
const SEGMENT_BOUND = 10_000;
/** Milliseconds between two publications while a run goes on, also when it writes nothing: the others see it alive. */
const HEARTBEAT_INTERVAL = 30_000;

async function withinSegmentBound<Result>(
  operation: Promise<Result> | undefined,
  milliseconds = SEGMENT_BOUND,
): Promise<Result | undefined> {
  if (!operation) return undefined;
  const late = new AbortController();
  const callOff = after(milliseconds, () => {
    const message = 'The other devices’ copies of this chat could not be read in time.';
    late.abort(new EventLogError('SEGMENTS_UNREADABLE', message));
  });
  try {
    return await untilAborted(operation, late.signal);
  } finally {
    callOff();
  }
}

interface SharedChat {
  /** Milliseconds on the monotonic clock, until which the chat counts as this device's own. */
  unsharedUntil: number;
  pullAskedAt: number;
  /** The last answer: whether copies of other devices are fetched. */
  pulls: boolean;
  /** Whether rows were written since the last publication began. */
  hasNews: boolean;
  callOff: (() => void) | undefined;
}

export interface ChatSharingOptions {
  readonly placement: Pick<TurnPlacementPort, 'publish' | 'pull'> | undefined;
  /** The run that this host keeps going. */
  readonly liveRunOf: (chatId: string) => string | undefined;
  readonly heartbeat?: number | undefined;
  readonly segmentRefresh?: number | undefined;
}

export class ChatSharing {
  readonly #options: ChatSharingOptions;
  readonly #heartbeat: number;
  readonly #chats = new Map<string, SharedChat>();
  #isClosed = false;

  constructor(options: ChatSharingOptions) {
    this.#options = options;
    this.#heartbeat = options.heartbeat ?? HEARTBEAT_INTERVAL;
  }

  /** Notes that the chat has new rows. They are published now, or together with those that follow soon. */
  noteRows(chatId: string, runId: string): void {
    if (!this.#options.placement?.publish || this.#isClosed) return;
    const chat = this.#chatOf(chatId);
    chat.hasNews = true;
    if (!chat.callOff) this.#beat(chatId, chat, runId);
  }

  #beat(chatId: string, chat: SharedChat, runId: string): void {
    void this.publishChat(chatId, runId);
    chat.callOff = after(this.#heartbeat, () => {
      chat.callOff = undefined;
      const live = this.#options.liveRunOf(chatId);
      if (live !== undefined || chat.hasNews) this.#beat(chatId, chat, live ?? runId);
    });
  }

  /** Whether the chat is shared. Never fails. */
  async publishChat(chatId: string, runId: string): Promise<boolean> {
    const { placement } = this.#options;
    const chat = this.#chatOf(chatId);
    if (!placement?.publish || performance.now() < chat.unsharedUntil) return false;
    chat.hasNews = false;
    const requestId = `publish:${chatId}:${runId}:${Date.now()}`;
    const answer = await placement.publish({ requestId, chatId }).catch(() => undefined);
    if (answer?.status === 'refused' && answer.code === 'CHAT_NOT_SHARED') {
      chat.unsharedUntil = performance.now() + this.#heartbeat;
      return false;
    }
    const isPublished = answer !== undefined && answer.status !== 'refused';
    if (!isPublished) chat.hasNews = true; // tried again with the next beat, or the others wait for a run that is over
    return isPublished;
  }

  /** Whether the copies of other devices are fetched. What can't be told in time counts as yes. */
  async askPull(chatId: string): Promise<boolean> {
    const { placement, segmentRefresh } = this.#options;
    if (!placement?.pull) return true;
    const chat = this.#chatOf(chatId);
    const now = performance.now();
    if (now - chat.pullAskedAt < this.#heartbeat) return chat.pulls;
    chat.pullAskedAt = now;
    const pulling = placement.pull({ requestId: `pull:${chatId}:${Date.now()}`, chatId });
    const answer = await withinSegmentBound(pulling, segmentRefresh).catch(() => undefined);
    chat.pulls = !(answer?.status === 'refused' && answer.code === 'CHAT_NOT_SHARED');
    return chat.pulls;
  }

  close(): void {
    this.#isClosed = true;
    for (const { callOff } of this.#chats.values()) callOff?.();
  }

  #chatOf(chatId: string): SharedChat {
    return this.#chats.getOrInsertComputed(chatId, () => ({
      unsharedUntil: -Infinity,
      pullAskedAt: -Infinity,
      pulls: true,
      hasNews: false,
      callOff: undefined,
    }));
  }
}
