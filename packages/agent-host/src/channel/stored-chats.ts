import { onAbort } from '@zorlen/core';
import type { ChatLedger } from '../contract/ledger.ts';
import type { ChatReadAnswer, ChatReadRequest } from '../contract/reads.ts';
import { isNews, ledgerOf, readAnswerOf } from '../host/hosted-chat.ts';
import { readEventLog, type ReadableLog } from '../log/appender.ts';
import type { ChatStore } from '../store/chat-store.ts';

export interface ChatView {
  readonly log: ReadableLog;
  readonly ledger: ChatLedger;
}

/** Chats that this host doesn't write: they are read from their files, and nobody is kept from writing them. */
export class StoredChats {
  readonly #store: ChatStore;
  readonly #handOvers = new Map<string, Set<() => void>>();

  constructor(store: ChatStore) {
    this.#store = store;
  }

  async view(chatId: string): Promise<ChatView> {
    const log = readEventLog((await this.#store.readBytes(chatId)) ?? new Uint8Array());
    return { log, ledger: ledgerOf(log) };
  }

  /** At the end of the log it waits until the file changes, this host writes the chat or the signal aborts. */
  async read(request: ChatReadRequest, signal: AbortSignal): Promise<ChatReadAnswer> {
    const { chatId } = request;
    let changed = Promise.withResolvers<void>();
    const wake = (): void => changed.resolve();
    const handOver = new AbortController();
    const leave = this.#waitForHandOver(chatId, () => handOver.abort());
    const ended = AbortSignal.any([signal, handOver.signal]);
    const forgetEnd = onAbort(ended, wake);
    let observation: (() => void) | undefined;
    try {
      observation = await this.#store.observeBytes?.(chatId, {
        signal: ended,
        onChange: wake,
        onError: wake,
      });
      while (true) {
        const { log, ledger } = await this.view(chatId);
        const answer = readAnswerOf(chatId, log, ledger, request);
        if (isNews(answer, request.sourceHealth) || ended.aborted) return answer;
        await changed.promise;
        changed = Promise.withResolvers<void>();
      }
    } catch (error) {
      if (ended.aborted) throw error;
      return { status: 'refused', chatId, reason: 'unreadable' };
    } finally {
      observation?.();
      forgetEnd();
      leave();
    }
  }

  /** This host writes the chat from now on, and readers go on there. */
  handOver(chatId: string): void {
    for (const leave of this.#handOvers.get(chatId) ?? []) leave();
  }

  close(): void {
    for (const chatId of this.#handOvers.keys()) this.handOver(chatId);
  }

  #waitForHandOver(chatId: string, leave: () => void): () => void {
    const waiting = this.#handOvers.getOrInsertComputed(chatId, () => new Set());
    waiting.add(leave);
    return () => void waiting.delete(leave);
  }
}
