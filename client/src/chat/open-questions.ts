import type { Answers, Ask, QuestionsStore } from '@zorlen/chat/questions';
import { isNotFoundError } from '@zorlen/core';
import type { Project } from '../project/project.ts';

/** What stands in the forms for an agent's questions, by the ids of the asks. The agent has yet to get it. */
export type FilledIn = ReadonlyMap<string, Answers['questions']>;

/** The files of a project, as those who ask and those who answer use them. */
export function questionsStoreOf(project: Project): QuestionsStore {
  return {
    async read(path) {
      try {
        return await (await project.files).readFile(path);
      } catch (error) {
        if (isNotFoundError(error)) return null;
        throw error;
      }
    },
    write: async (write) => (await project.files).writeFileChecked(write),
  };
}

/** What an agent asks in a chat, and nobody has answered. Calls that are over no longer wait for an answer. */
export async function openAsks(
  store: QuestionsStore,
  chatId: string,
  isOver: (askId: string) => boolean,
): Promise<readonly Ask[]> {
  const { readQuestions } = await import('@zorlen/chat/questions');
  const { asks } = await readQuestions(store, chatId);
  return asks.filter(({ id, resolution, answers }) => !resolution && !answers && !isOver(id));
}

/** Gives words as the answer, if they can be no other question's. Returns whether they were. */
export async function answerInWords(
  store: QuestionsStore,
  chatId: string,
  asks: readonly Ask[],
  text: string,
): Promise<boolean> {
  const { answerAsk, isQuestionAnswerValid } = await import('@zorlen/chat/questions');
  const [question, ...others] = asks.flatMap(({ questions }) => questions);
  if (!question || others.length > 0 || !isQuestionAnswerValid(question, { text })) return false;
  const answers = { questions: { [question.id]: { text } } };
  await answerAsk(store, { chatId, askId: asks[0]!.id, answers });
  return true;
}

/** Gives the agent the answers that are there, and lets it go on without the others. */
export async function giveAnswers(
  store: QuestionsStore,
  chatId: string,
  asks: readonly Ask[],
  filledIn: FilledIn,
): Promise<void> {
  const { answerAsk } = await import('@zorlen/chat/questions');
  for (const { id: askId, questions } of asks) {
    const skipped = questions.map(({ id }) => [id, { skipped: true }] as const);
    const answers = { questions: { ...Object.fromEntries(skipped), ...filledIn.get(askId) } };
    await answerAsk(store, { chatId, askId, answers });
  }
}
