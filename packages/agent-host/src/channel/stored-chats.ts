import { after, onAbort, randomUuid, untilAborted } from '@zorlen/core';
import type { ChatLedger } from '../contract/ledger.ts';
import type { ChatReadAnswer, ChatReadRequest } from '../contract/reads.ts';
import { isNews, ledgerOf, readAnswerOf } from '../host/hosted-chat.ts';
import type { EventLog, ReadableLog } from '../log/appender.ts';
import { MergedView, type SharedSegment } from '../log/merged-log.ts';
import { SegmentRuns } from '../log/segments.ts';
import type { ChatStore } from '../store/chat-store.ts';
import { ReplayView } from './replay-view.ts';
import { SourceWatch } from './source-watch.ts';

export interface ChatView {
  readonly log: Pick<ReadableLog, 'read' | 'readBatch' | 'messages' | 'health'>;
  readonly ledger: ChatLedger;
  readonly own?: EventLog['own'];
  readonly foreignRuns?: EventLog['foreignRuns'];
}

/** How much of chats that nobody reads stays in memory. */
export interface ReplayLimits {
  readonly chats: number;
  /** How many bytes their logs may have together. One log that is larger stays too, for a while. */
  readonly bytes: number;
  readonly oversizedMilliseconds: number;
}

const defaultLimits: ReplayLimits = {
  chats: 16,
  bytes: 32 * 1024 * 1024,
  oversizedMilliseconds: 60_000,
};

interface ReadChat {
  /** Reads and live subscriptions under way. */
  users: number;
  view: ReplayView | undefined;
  /** The chat with what other devices have written. */
  shared: SharedView | undefined;
  readonly runs: SegmentRuns;
  readonly readSegments: () => Promise<readonly SharedSegment[]>;
  /** The read of its log that is under way, as long as nobody has heard of a change since. */
  acquiring: Promise<ChatView> | undefined;
  watch: SourceWatch | undefined;
  /** Aborts when this host begins to write the chat. */
  handOver: AbortController;
  /** Wakes the readers that wait at the end of the log. */
  readonly parked: Set<() => void>;
  /** Calls off the end of a large view. */
  keep: () => void;
}

/** Chats that this host doesn't write: they are read from their files, and nobody is kept from writing them. */
export class StoredChats {
  readonly #store: ChatStore;
  readonly #limits: ReplayLimits;
  /** The chats that are in memory. Those used last stand at the end. */
  readonly #chats = new Map<string, ReadChat>();
  readonly #names = new LogNames();

  constructor(store: ChatStore, limits: ReplayLimits = defaultLimits) {
    this.#store = store;
    this.#limits = limits;
  }

  /** The chat as its log tells it now. */
  async view(chatId: string): Promise<ChatView> {
    const release = this.own(chatId);
    try {
      return await this.#acquire(chatId);
    } finally {
      release();
    }
  }

  /**
   * Rows from the cursor on. At the end of the log it waits until that changes. Nothing when this host writes the
   * chat from now on: readers go on there.
   */
  async read(request: ChatReadRequest, signal: AbortSignal): Promise<ChatReadAnswer | undefined> {
    if (signal.aborted) throw aborted('The read was aborted.');
    const { chatId } = request;
    const release = this.own(chatId);
    const chat = this.#chatOf(chatId);
    const handOver = chat.handOver.signal;
    const watch = this.#watch(chatId);
    const ending = new AbortController();
    const reasons = [signal, handOver, ending.signal, ...(watch ? [watch.failure] : [])];
    const ended = AbortSignal.any(reasons);
    try {
      await untilAborted(watch?.ready ?? Promise.resolve(), ended);
      return await untilAborted(this.#readOn(request, ended), ended);
    } catch {
      if (signal.aborted) {
        throw aborted('The read was aborted before an authoritative observation.');
      }
      if (handOver.aborted) return undefined;
      chat.view = undefined; // the next read begins with fresh bytes
      return { status: 'refused', chatId, reason: 'unreadable' };
    } finally {
      ending.abort();
      release();
    }
  }

  /** Keeps the chat in memory until the returned function is called. */
  own(chatId: string): () => void {
    const chat = this.#chatOf(chatId);
    chat.users += 1;
    chat.keep();
    this.#chats.delete(chatId);
    this.#chats.set(chatId, chat);
    return () => {
      chat.users -= 1;
      if (chat.users === 0) this.#prune();
    };
  }

  /** Sends the chat's readers on: this host writes it from now on. */
  handOver(chatId: string): void {
    const chat = this.#chats.get(chatId);
    if (!chat) return;
    forget(chat);
    chat.handOver.abort();
    chat.handOver = new AbortController();
  }

  /** Names the log for its readers: another name tells that it isn't the one that they know. */
  nameOf(chatId: string, view: ChatView): string {
    return this.#names.nameOf(chatId, view);
  }

  close(): void {
    for (const chatId of this.#chats.keys()) this.handOver(chatId);
    this.#chats.clear();
  }

  async #readOn(request: ChatReadRequest, ended: AbortSignal): Promise<ChatReadAnswer> {
    const { chatId, sourceHealth } = request;
    const { parked } = this.#chatOf(chatId);
    while (true) {
      const { promise: changed, resolve: wake } = Promise.withResolvers<void>();
      parked.add(wake); // before the look, so that no change is missed
      const forgetEnd = onAbort(ended, () => wake());
      try {
        const view = await this.#acquire(chatId);
        const answer = readAnswerOf(chatId, view.log, view.ledger, request);
        if (answer.status === 'refused') return answer;
        if (isNews(answer, sourceHealth) || ended.aborted) {
          return { ...answer, sourceGeneration: this.nameOf(chatId, view) };
        }
        await changed;
      } finally {
        forgetEnd();
        parked.delete(wake);
      }
    }
  }

  /** Everybody who asks meanwhile gets the same view, unless the log has changed since. */
  #acquire(chatId: string): Promise<ChatView> {
    const chat = this.#chatOf(chatId);
    if (chat.acquiring) return chat.acquiring;
    const acquire = async (): Promise<ChatView> => {
      const bytes = (await this.#store.readBytes(chatId)) ?? new Uint8Array();
      const segments = (await chat.readSegments()).filter(({ rows }) => rows.length > 0);
      if (chat.acquiring !== acquiring) {
        return withSegments(new ReplayView(bytes), segments, { ...chat, shared: undefined });
      }
      chat.acquiring = undefined;
      if (!chat.view?.extend(bytes)) {
        if (chat.view) this.#names.forget(chatId);
        chat.view = new ReplayView(bytes);
      }
      return withSegments(chat.view, segments, chat);
    };
    const acquiring = acquire();
    chat.acquiring = acquiring;
    acquiring.catch(() => {
      if (chat.acquiring === acquiring) chat.acquiring = undefined;
    });
    return acquiring;
  }

  /** Watches the chat's log as long as the chat is in memory. Nothing where logs can't be watched. */
  #watch(chatId: string): SourceWatch | undefined {
    const { observeBytes } = this.#store;
    if (!observeBytes) return undefined;
    const chat = this.#chatOf(chatId);
    chat.watch ??= new SourceWatch(observeBytes, chatId, {
      onChange() {
        chat.acquiring = undefined;
        for (const wake of chat.parked) wake();
      },
      onFailure: () => forget(chat),
    });
    return chat.watch;
  }

  #chatOf(chatId: string): ReadChat {
    return this.#chats.getOrInsertComputed(chatId, () => ({
      users: 0,
      view: undefined,
      shared: undefined,
      runs: new SegmentRuns(),
      readSegments: this.#store.segmentsReader?.(chatId) ?? (async () => []),
      acquiring: undefined,
      watch: undefined,
      handOver: new AbortController(),
      parked: new Set(),
      keep: () => undefined,
    }));
  }

  /** Lets go of what nobody uses and there is no room for, the longest unused first. */
  #prune(): void {
    const idle = Array.from(this.#chats).filter(([, { users }]) => users === 0);
    const sizeOf = ({ view }: ReadChat) => view?.size ?? 0;
    const isOversized = ([, chat]: (typeof idle)[number]) => sizeOf(chat) > this.#limits.bytes;
    const oversized = idle.filter(isOversized);
    const latest = oversized.pop();
    for (const [chatId] of oversized) this.#drop(chatId);
    if (latest) this.#retire(...latest);

    const small = idle.filter((entry) => !isOversized(entry));
    let bytes = small.reduce((sum, [, chat]) => sum + sizeOf(chat), 0);
    let count = small.length;
    for (const [chatId, chat] of small) {
      const isKept = count <= this.#limits.chats && bytes <= this.#limits.bytes;
      if (isKept && chat.view) continue;
      this.#drop(chatId);
      bytes -= sizeOf(chat);
      count -= 1;
    }
  }

  /** A view that is larger than all others may be lasts a while, since people go back and forth. */
  #retire(chatId: string, chat: ReadChat): void {
    chat.keep();
    chat.keep = after(this.#limits.oversizedMilliseconds, () => this.#drop(chatId));
  }

  #drop(chatId: string): void {
    const chat = this.#chats.get(chatId);
    if (!chat) return;
    forget(chat);
    this.#chats.delete(chatId);
  }
}

interface SharedView extends ChatView {
  readonly merged: MergedView;
  /** How much of this device's log it holds. */
  readonly view: ReplayView;
  readonly rows: number;
}

/** The chat as all devices have written it. */
function withSegments(
  view: ReplayView,
  segments: readonly SharedSegment[],
  chat: Pick<ReadChat, 'shared' | 'runs'>,
): ChatView {
  if (segments.length === 0) return view;
  const { shared, runs } = chat;
  const rows = view.log.logged().length;
  if (shared?.view === view && shared.rows === rows && shared.merged.isOf(segments)) return shared;
  const merged = new MergedView(view.log, segments, runs);
  const log = merged.readable;
  const foreignRuns = (now: number) => merged.foreignRuns(now);
  chat.shared = { merged, view, rows, log, own: view.log, ledger: ledgerOf(log), foreignRuns };
  return chat.shared;
}

/** Drops what was known of the log. Whoever reads the chat next looks anew. */
function forget(chat: ReadChat): void {
  chat.keep();
  chat.watch?.close();
  chat.view = undefined;
  chat.shared = undefined;
  chat.acquiring = undefined;
  chat.watch = undefined;
}

/** A log keeps its name while it only grows, also when it goes from its file to a writer here and back. */
class LogNames {
  readonly #known = new Map<string, { readonly name: string } & ChatLedger['position']>();

  nameOf(chatId: string, { log, ledger }: ChatView): string {
    const known = this.#known.get(chatId);
    const isSame = known && log.readBatch({ ...known, limit: 1 }).status === 'batch';
    const name = isSame ? known.name : randomUuid();
    this.#known.set(chatId, { ...ledger.position, name });
    return name;
  }

  forget(chatId: string): void {
    this.#known.delete(chatId);
  }
}

function aborted(message: string): DOMException {
  return new DOMException(message, 'AbortError');
}
