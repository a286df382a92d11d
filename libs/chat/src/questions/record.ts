// The record of what a chat's agents have asked. The agent adds its asks, the person's page answers them.

import { chatFiles, chatsDirectory, type CheckedResult } from '@zorlen/types';
import { stringify } from 'yaml';
import { z } from 'zod';
import { parseYaml } from '../records/parse-yaml.ts';
import { askSchema, type Answers, type Ask, type AskOutcome } from './ask.ts';

/** The project's files as both sides use them. */
export interface QuestionsStore {
  /** Null when there is no file. */
  read(path: string): Promise<Uint8Array | null>;
  /** Writes nothing when the file doesn't hold the expected bytes. */
  write(write: {
    readonly path: string;
    readonly data: Uint8Array;
    readonly preconditions: readonly {
      readonly path: string;
      readonly expected: Uint8Array | null;
    }[];
  }): Promise<CheckedResult>;
}

const questionsFileSchema = z.looseObject({
  version: z.union([z.literal(1), z.literal(2)]).optional(),
  asks: z.array(askSchema).default([]),
});

export type QuestionsFile = z.infer<typeof questionsFileSchema>;

const recordName = 'questions record';
const MOST_ATTEMPTS = 10; // a page and an agent seldom write at the same moment, and never so often

export function questionsPathOf(chatId: string): string {
  return `${chatsDirectory}/${chatId}/${chatFiles.questions}`;
}

/** Where a record lies that was made for a chat without a folder of its own. */
function sharedPathOf(chatId: string): string {
  return `.qiv/questions/${chatId}.yaml`;
}

export async function readQuestions(store: QuestionsStore, chatId: string): Promise<QuestionsFile> {
  return (await load(store, chatId)).record;
}

/** Adds an ask, and returns the path of the record. */
export async function recordAsk(store: QuestionsStore, chatId: string, ask: Ask): Promise<string> {
  const checked = askSchema.parse(ask);
  await change(store, chatId, (asks) => [...asks, { ...checked, answerVersion: 2 }]);
  return questionsPathOf(chatId);
}

export function answerAsk(
  store: QuestionsStore,
  { chatId, askId, answers }: { chatId: string; askId: string; answers: Answers },
): Promise<void> {
  return change(store, chatId, (asks) =>
    asks.map((ask) => (ask.id === askId ? { ...ask, answers } : ask)),
  );
}

export function settleAsk(
  store: QuestionsStore,
  { chatId, askId, outcome }: { chatId: string; askId: string; outcome: AskOutcome },
): Promise<void> {
  const resolution = { at: new Date().toISOString(), outcome };
  return change(store, chatId, (asks) =>
    asks.map((ask) => (ask.id === askId ? { ...ask, resolution } : ask)),
  );
}

/** Goes on from whatever another writer has left, so that nobody's answer is lost. */
async function change(
  store: QuestionsStore,
  chatId: string,
  changed: (asks: readonly Ask[]) => Ask[],
): Promise<void> {
  const path = questionsPathOf(chatId);
  for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt += 1) {
    const { record, bytes } = await load(store, chatId);
    const data = new TextEncoder().encode(stringify({ ...record, asks: changed(record.asks) }));
    const { status } = await store.write({
      path,
      data,
      preconditions: [{ path, expected: bytes }],
    });
    if (status !== 'conflict') return;
  }
  throw new Error(`${path} keeps changing, so nothing was added to it.`);
}

async function load(store: QuestionsStore, chatId: string) {
  const bytes = await store.read(questionsPathOf(chatId));
  const found = bytes ?? (await store.read(sharedPathOf(chatId)));
  const text = new TextDecoder('utf-8', { fatal: true }).decode(found ?? new Uint8Array());
  const record = parseYaml(text, questionsFileSchema, recordName) ?? { asks: [] };
  return { record, bytes };
}
