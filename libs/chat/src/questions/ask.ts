// What an agent asks a person, and what they may answer.

import { z } from 'zod';

const option = z.looseObject({
  /** Shown to the person, and the text of the answer. */
  label: z.string().min(1),
  value: z.string().optional(),
});

const field = z.looseObject({
  type: z.enum(['string', 'number', 'integer', 'boolean', 'array']),
  required: z.boolean().optional(),
});

const question = z
  .looseObject({
    id: z.string().min(1),
    question: z.string().min(1),
    options: z.array(option).max(20),
    /** The place of the option that the agent recommends. */
    recommended: z.int().nonnegative().optional(),
    /** What the answer fills, where a program has asked for a typed value. */
    field: field.optional(),
  })
  .refine(({ options, recommended = -1 }) => recommended < options.length, {
    path: ['recommended'],
    message: 'There is no such option.',
  });

const answer = z.union([
  z.strictObject({ skipped: z.literal(true) }),
  z.strictObject({
    value: z.union([z.string(), z.number(), z.boolean(), z.array(z.string())]),
  }),
  z.strictObject({ choice: z.string() }),
  z.strictObject({ text: z.string() }),
]);

const answers = z.looseObject({
  questions: z.record(z.string(), answer),
  /** Whether the person doesn't want to answer any of them. */
  declined: z.boolean().optional(),
});

const askOutcomes = ['declined', 'answered', 'defaulted', 'partial', 'cancelled'] as const;

export const askSchema = z.looseObject({
  id: z.string().min(1),
  questions: z.array(question).min(1).max(20),
  /** When the agent goes on with what was answered, in ISO 8601. Without it, the agent waits. */
  deadline: z.iso.datetime().optional(),
  answerVersion: z.literal(2).optional(),
  answers: answers.optional(),
  resolution: z.looseObject({ at: z.string(), outcome: z.enum(askOutcomes) }).optional(),
});

export type Ask = z.infer<typeof askSchema>;
export type Question = z.infer<typeof question>;
export type Answer = z.infer<typeof answer>;
export type Answers = z.infer<typeof answers>;
export type AskOutcome = (typeof askOutcomes)[number];
