/*
 * Polls the store, reading the record afresh on each round, and hands the last ask with the wanted
 * id to the answer check.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { Answers, Ask } from './ask.ts';
import { readQuestions, type QuestionsStore } from './record.ts';
import { areAllAnswered } from './resolve-answers.ts';

const POLL_MILLISECONDS = 500;

/** Settles once everything is answered or declined, or the ask's time is over. */
export async function waitForAnswers(
  store: QuestionsStore,
  { chatId, ask, signal }: { chatId: string; ask: Ask; signal?: AbortSignal | undefined },
): Promise<Answers | undefined> {
  const deadline = ask.deadline === undefined ? Infinity : Date.parse(ask.deadline);
  while (true) {
    signal?.throwIfAborted();
    const { asks } = await readQuestions(store, chatId);
    const answers = asks.findLast(({ id }) => id === ask.id)?.answers;
    const left = deadline - Date.now();
    // Once time is over, the answers are returned as they stand, incomplete or undefined.
    if (answers?.declined || areAllAnswered(ask, answers) || left <= 0) return answers;
    // With 120 ms left it sleeps 120 and not 500, and an abort ends the sleep.
    await wait(Math.min(POLL_MILLISECONDS, left), undefined, signal && { signal });
  }
}
