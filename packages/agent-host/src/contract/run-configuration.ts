import { z } from 'zod';
import { projectSnapshotSchema } from './project-snapshot.ts';

const tokens = z.int().positive();
const price = z.number().nonnegative(); // for a million tokens

/** Which model answers, and how it is asked. */
export const modelSelectionSchema = z.object({
  modelId: z.string().min(1),
  /** Decides the form of the requests, for example "anthropic" or "vertexai". */
  providerKind: z.string().min(1),
  contextWindow: tokens.optional(),
  maxTokens: tokens.optional(),
  /** What the model reads: "text", "image" and perhaps more. Pictures are sent to those that don't tell. */
  input: z.array(z.string()).optional(),
  modelCost: z
    .object({ input: price, output: price, cacheRead: price, cacheWrite: price })
    .optional(),
  reasoning: z
    .object({ budgetTokens: tokens.optional(), effort: z.string().optional() })
    .optional(),
});

export type ModelSelection = z.infer<typeof modelSelectionSchema>;

/** What a model can take. */
export type ModelLimits = Pick<ModelSelection, 'contextWindow' | 'maxTokens' | 'input'>;

export interface KnownLimits extends ModelLimits {
  contextWindow: number;
  maxTokens: number;
  input: string[];
}

/** With fewer tokens, the agent's instructions and tools leave no room for its work. */
export const leastContextWindow = 32_768;

/** Takes something for granted where nobody tells what a model can take. */
export function completeLimits({
  contextWindow = 128_000,
  maxTokens = 32_000,
  input = ['text'],
}: ModelLimits): KnownLimits {
  // Room for the longest answer is kept free in the window, and the chat needs the rest.
  const mostForAnswer = Math.floor(contextWindow / 4);
  return { contextWindow, maxTokens: Math.min(maxTokens, mostForAnswer), input };
}

/** Finds a model by its id, before which some servers put its maker's name. */
export function findModel<Model extends Pick<ModelSelection, 'modelId'>>(
  models: readonly Model[],
  modelId: string,
): Model | undefined {
  const byId = (id: string | undefined) => models.find((model) => model.modelId === id);
  return byId(modelId) ?? byId(modelId.split('/').at(-1));
}

/**
 * What the page chooses for a run. It is kept with the run's admission, so that the run can be resumed after a
 * restart as it was started.
 */
export const runConfigurationSchema = z.union([
  /** Qiv's own agent. */
  z.object({
    model: modelSelectionSchema,
    /** "auto" when absent. */
    toolChoice: z.enum(['auto', 'none', 'required']).optional(),
    /** The tools that are turned on. All are when absent. */
    allowedTools: z.array(z.string()).optional(),
    snapshot: projectSnapshotSchema.optional(),
  }),
  /** An outside agent on this computer. */
  z.object({
    agent: z.looseObject({
      agentId: z.string().min(1),
      hostId: z.string().optional(),
      snapshot: projectSnapshotSchema.optional(),
    }),
  }),
]);

export type RunConfiguration = z.infer<typeof runConfigurationSchema>;
export type OwnAgentConfiguration = Extract<RunConfiguration, { readonly model: unknown }>;
export type OutsideAgentConfiguration = Extract<RunConfiguration, { readonly agent: unknown }>;

/** Who pays for the model calls of a run. */
export type BillingMode = 'funded' | 'unfunded';
