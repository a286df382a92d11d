/*
 * Describes the tool that runs the project's geometric tests. The members narrow the run in two
 * steps: `files`, `include` and `exclude` choose files, and `testNamePattern` chooses tests within
 * them. All of them are optional, so {} is a valid call.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';

const globs = z.array(z.string().min(1).max(1024)).max(100).optional();

/**
 * `include` takes the place of the usual pattern and does not add to it, so a call that wants both
 * has to name both. The 60000 ms in the description are not filled in by the schema: an absent
 * `testTimeout` stays absent after parsing. The most it takes is 900,000 ms, which is 15 minutes.
 */
export const testModelInputSchema = z.object({
  files: z
    .array(z.string().min(1).max(4096))
    .max(256)
    .optional()
    .describe('Only these files of tests.'),
  include: globs.describe('Patterns of the files of tests, in place of "**/*.metrova.{ts,js}".'),
  exclude: globs.describe('Patterns of files that are left out.'),
  testNamePattern: z
    .string()
    .max(1024)
    .optional()
    .describe(
      'A regular expression. Only tests run whose name, after those of its groups, fits it.',
    ),
  testTimeout: z
    .int()
    .min(1)
    .max(900_000)
    .optional()
    .describe('Milliseconds for each test, with the models that it loads. 60000 unless told.'),
  workUnitLimit: z
    .int()
    .min(1)
    .optional()
    .describe('How much each claim may cost. Raise it only when a result says so.'),
});

export const testModelTool = defineTool({
  name: 'test_model',
  description:
    'Run the project’s geometric tests, files such as "plate.metrova.ts" that say what must hold of the models. Each ' +
    'requirement that isn’t met is told with its reason and a suggestion. Change the model only when the category is ' +
    '"geometry" or "model-load"; every other category means that the requirement is not decided: say so, and never ' +
    'weaken a requirement to pass. Read the skill "geometric-tests" before you write tests.',
  input: testModelInputSchema,
  execution: 'sequential',
  effect: 'none',
  oldResults: 'cleared',
  isForOutsideAgents: true,
  needsNoYes: true,
  procedure: 'runMetrovaTests',
});
