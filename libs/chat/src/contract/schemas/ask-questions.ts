/*
 * Describes the tool by which an agent puts one to four questions to the person in a single call.
 * The schema bounds the arguments, and the entry given to defineTool ties them to the procedure
 * `askQuestions`.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';

/**
 * A question without `options` is valid and leaves the answer open. `recommended` is a place, not
 * a text: with the options ["M4", "M5"], 1 stands for "M5".
 */
export const askQuestionsInputSchema = z.object({
  questions: z
    .array(
      z.object({
        question: z.string().min(1).describe('One question, short and in plain words.'),
        options: z
          .array(z.string().min(1))
          .max(6)
          .optional()
          .describe('Answers to choose from. The person can always write another one.'),
        recommended: z
          .int()
          .nonnegative()
          .optional()
          .describe('The place of the option that you would take, counted from 0.'),
      }),
    )
    .min(1)
    .max(4),
});

export const askQuestionsTool = defineTool({
  name: 'ask_questions',
  description:
    'Ask the person what only they can decide, and wait for the answers. Ask only when the wrong guess would cost ' +
    'them work, and ask everything at once.',
  input: askQuestionsInputSchema,
  execution: 'sequential',
  effect: 'none',
  oldResults: 'kept',
  isForOutsideAgents: true,
  needsNoYes: true,
  procedure: 'askQuestions',
  takesCallId: true,
});
