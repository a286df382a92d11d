// For pages: what agents ask, and how the answers are given.
export {
  askSchema,
  type Answer,
  type Answers,
  type Ask,
  type AskOutcome,
  type Question,
} from './ask.ts';
export { answerAsk, questionsPathOf, readQuestions, type QuestionsStore } from './record.ts';
export { areAllAnswered, isQuestionAnswerValid } from './resolve-answers.ts';
