/*
 * Runs `StoredChats` against a store in memory, to pin down when a view is carried on, replaced or
 * let go. `open` keeps the texts of the logs and their observers in two maps. `write` and `fail`
 * call the observers directly, `read` goes on from an earlier answer, and `watched` shows which
 * chats are still held, since letting go of one aborts its observer's signal. Each test opens its
 * own store.
 */
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import type { ChatReadAnswer } from '../contract/reads.ts';
import type { ChatStore } from '../store/chat-store.ts';
import type { LogObserver } from '../store/observe-logs.ts';
import { StoredChats, type ReplayLimits } from './stored-chats.ts';

const row = (sequence: number, leaderEpoch = 'e') =>
  `${JSON.stringify({
    version: 1,
    leaderEpoch,
    sequence,
    recordedAt: '2026-01-01T00:00:00.000Z',
    runId: 'r',
    type: 'message.appended',
    message: { id: `m${sequence}`, role: 'user', content: 'x'.repeat(50) },
  })}\n`;

/** Logs in memory, whose readers are told when they change. */
function open(limits?: Partial<ReplayLimits>) {
  const logs = new Map<string, string>();
  const observers = new Map<string, Set<LogObserver>>();
  const store = {
    // A chat that was never written has no text, and `encode(undefined)` gives empty bytes: it
    // reads as an empty log.
    readBytes: async (chatId: string) => new TextEncoder().encode(logs.get(chatId)),
    async observeBytes(chatId: string, { signal, ...observer }) {
      const heard = observers.getOrInsertComputed(chatId, () => new Set());
      heard.add(observer);
      signal.addEventListener('abort', () => heard.delete(observer));
      return () => heard.delete(observer);
    },
  } satisfies Partial<ChatStore>;
  // A row takes a little over 200 bytes, so four of them stay below 1000, and in most tests the
  // number of chats is the limit that counts.
  const defaults = { chats: 2, bytes: 1000, oversizedMilliseconds: 60_000 };
  const chats = new StoredChats(store as unknown as ChatStore, { ...defaults, ...limits });
  onTestFinished(() => chats.close());
  const leaving = new AbortController();
  return {
    chats,
    leaving,
    write(chatId: string, text: string) {
      logs.set(chatId, text);
      for (const { onChange } of observers.get(chatId) ?? []) onChange();
    },
    fail(chatId: string) {
      for (const { onError } of observers.get(chatId)!) onError(new Error('The disk is gone.'));
    },
    watched: () => [...observers].filter(([, heard]) => heard.size > 0).map(([chatId]) => chatId),
    // Without an answer it reads from the start. With one it goes on at that answer's end and
    // hands back the health it told, so the read waits until there is news.
    read: (chatId: string, answer?: ChatReadAnswer) => {
      const { nextCursor = 0, sourceHealth = undefined } = answer?.status === 'batch' ? answer : {};
      const request = { chatId, cursor: nextCursor, limit: 100 };
      return chats.read(
        { ...request, ...(sourceHealth && { sourceHealth }) },
        leaving.signal,
      ) as Promise<ChatReadAnswer & { readonly status: 'batch' }>;
    },
  };
}

test('a log that grows is read on, and one that was replaced is another', async () => {
  const { chats, write, read } = open();
  write('a', row(0));
  const view = await chats.view('a');
  expect(await chats.view('a')).toBe(view);
  const first = await read('a');
  const next = read('a', first);
  write('a', row(0) + row(1).trimEnd()); // the line feed may come with the next row
  const second = await next;
  expect(second).toMatchObject({ cursor: 1, events: [{ sequence: 1 }] });
  write('a', row(0) + row(1) + row(2));
  expect(await read('a', second)).toMatchObject({ events: [{ sequence: 2 }] });
  // The very same object: the view was extended in place, also across the row whose line feed came
  // late.
  expect(await chats.view('a')).toBe(view);
  expect(view.log.messages().map(({ id }) => id)).toEqual(['m0', 'm1', 'm2']);
  expect(view.ledger.position.cursor).toBe(3);
  expect(second.sourceGeneration).toBe(first.sourceGeneration);

  // Two rows are shorter than the three that are known, so they can't continue them. The view is
  // built anew and the log's old name is forgotten.
  write('a', row(0, 'other') + row(1, 'other'));
  expect(await chats.view('a')).not.toBe(view);
  expect((await read('a')).sourceGeneration).not.toBe(first.sourceGeneration);
});

test('keeps what was read last, and whatever is in use', async () => {
  const { chats, write, watched, read } = open();
  for (const chatId of ['a', 'b', 'c', 'd']) write(chatId, row(0));
  const release = chats.own('a'); // somebody hears it live
  for (const chatId of ['a', 'b', 'c', 'd']) await read(chatId);
  // `a` is in use and doesn't count. Of the three idle chats only two may stay, and `b` was used
  // longest ago.
  expect(watched()).toEqual(['a', 'c', 'd']);
  release();
  // Releasing doesn't make `a` recent: its last use was before `c` and `d`, so it is the one to
  // go.
  expect(watched()).toEqual(['c', 'd']);
});

test('keeps one large log for a while', async () => {
  const { write, watched, read } = open({ bytes: 100, oversizedMilliseconds: 1 });
  for (const chatId of ['a', 'b']) {
    write(chatId, row(0));
    await read(chatId);
  }
  // Both logs exceed 100 bytes, and only the latest such log stays. Releasing `b` drops `a`,
  // unless its own timer was faster.
  expect(watched()).not.toContain('a');
  await eventually(() => expect(watched()).toEqual([]));
});

test('a reader hears when the log can’t be watched any more, and may try again', async () => {
  const { write, fail, read } = open();
  write('a', row(0));
  const first = await read('a');
  const waiting = read('a', first);
  await eventually(() => fail('a'));
  expect(await waiting).toEqual({ status: 'refused', chatId: 'a', reason: 'unreadable' });
  // The failure dropped the old watch and view, so this read sets up new ones.
  expect(await read('a')).toMatchObject({ status: 'batch', nextCursor: 1 });
});

test('readers leave when the chat gets its writer here, or when they are told to', async () => {
  const { chats, write, leaving, read } = open();
  write('a', row(0));
  const first = await read('a');
  const waiting = read('a', first);
  // `read` takes the hand-over signal before its first await, so it hears even a hand-over that
  // follows at once.
  chats.handOver('a');
  expect(await waiting).toBeUndefined();
  // The hand-over left a fresh signal behind, so the chat can be read and waited for again.
  const stopped = read('a', first);
  leaving.abort();
  await expect(stopped).rejects.toThrow('before an authoritative observation');
  await expect(read('a')).rejects.toThrow('The read was aborted.');
});
