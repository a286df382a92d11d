/*
 * Puts questions on record for a person, waits for the answers and turns them into the tool's
 * result. The ask is recorded first, then awaited, then settled with its outcome, all through one
 * store built over the record files. If a step fails, the ask is settled as cancelled; an aborted
 * run rethrows, while other errors become an answer.
 */
import { isNotFoundError } from '@zorlen/core';
import { type ToolFileSystem } from '@zorlen/filesystem';
import type { z } from 'zod';
import type { RpcAnswer, RpcSuccess } from '../../contract/index.ts';
import { refusal } from '../../contract/refusals.ts';
import type { askQuestionsInputSchema } from '../../contract/schemas/ask-questions.ts';
import type { Ask, AskOutcome } from '../../questions/ask.ts';
import { recordAsk, settleAsk, type QuestionsStore } from '../../questions/record.ts';
import {
  areAllAnswered,
  askOutcomeOf,
  resolveAnswers,
  type ResolvedAnswer,
} from '../../questions/resolve-answers.ts';
import { waitForAnswers } from '../../questions/wait-for-answers.ts';
import { toRpcError } from '../errors.ts';
import type { RpcContext } from '../model-clients.ts';

type AskQuestionsInput = z.infer<typeof askQuestionsInputSchema> & {
  readonly toolCallId: string;
};

/**
 * Taken off the patience of the agent: with 300,000 ms the deadline lies 240,000 ms ahead, and the
 * last minute is left for handing over the answer.
 */
const ANSWER_MILLISECONDS = 60_000; // an agent that gave up would hear nothing, and guess

/** Asks the person in their window, and waits for what they answer there. */
export async function handleAskQuestions(
  { toolCallId, questions }: AskQuestionsInput,
  recordFiles: ToolFileSystem,
  { chatId, patience, signal }: RpcContext,
): Promise<RpcAnswer> {
  if (chatId === undefined) return refusal('unknown', 'Nobody can be asked here.');
  const store = questionsStoreOf(recordFiles);
  // Questions get ids by position, q1, q2 and so on. The resolved answers carry these ids, and the
  // result below uses them to find the wording again.
  const ask: Ask = {
    id: toolCallId,
    questions: questions.map(({ question, options = [], recommended }, index) => ({
      id: `q${index + 1}`,
      question,
      options: options.map((label) => ({ label })),
      ...(recommended !== undefined && { recommended }),
    })),
    ...(patience !== undefined && {
      deadline: new Date(Date.now() + patience - ANSWER_MILLISECONDS).toISOString(),
    }),
  };
  const settle = (outcome: AskOutcome) => settleAsk(store, { chatId, askId: ask.id, outcome });
  try {
    await recordAsk(store, chatId, ask);
    const answers = await waitForAnswers(store, { chatId, ask, signal });
    const outcome = askOutcomeOf(ask, answers);
    await settle(outcome);
    const resolved = resolveAnswers(ask, answers);
    // A declined ask is not open, even with questions unanswered, so the agent isn't told to ask
    // again. Missing answers count as open.
    const isOpen = !answers?.declined && !areAllAnswered(ask, answers);
    return {
      success: true,
      outcome,
      answers: resolved.map(({ id, answer, source }) => ({
        question: ask.questions.find((question) => question.id === id)!.question,
        answer,
        source,
      })),
      ...(isOpen && { message: openText(ask, resolved) }),
    } as RpcSuccess;
  } catch (error) {
    await settle('cancelled').catch(() => undefined); // the first failure is the one to tell
    // An aborted run gets no tool answer, so its error goes on to the caller.
    if (signal.aborted) throw error;
    return toRpcError(error);
  }
}

/** What an agent is told that can't wait until all is answered. The person then answers in the chat. */
function openText({ questions }: Ask, answers: readonly ResolvedAnswer[]): string {
  const has = (source: ResolvedAnswer['source']) => answers.some((one) => one.source === source);
  // For two questions of which one took its recommendation and the other has nothing, all three
  // sentences appear, beginning with "Nobody has answered yet.", since a recommendation is no
  // person's answer.
  const parts = [
    has('person') ? 'Not everything is answered yet.' : 'Nobody has answered yet.',
    has('recommended') &&
      'Where you recommended an option, it was taken, but nobody chose it: say so when you end your turn.',
    answers.length < questions.length &&
      'Do what doesn’t depend on the open answers, and end your turn with these questions.',
  ];
  return parts.filter(Boolean).join(' ');
}

export function questionsStoreOf(files: ToolFileSystem): QuestionsStore {
  return {
    async read(path) {
      try {
        return await files.readBinaryFile(path);
      } catch (error) {
        // Null means that there is no record yet. Other read errors must not pass for that.
        if (isNotFoundError(error)) return null;
        throw error;
      }
    },
    write: (write) => files.writeFileChecked(write),
  };
}
