import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import {
  completeLimits,
  leastContextWindow,
  type KnownLimits,
} from '../../contract/run-configuration.ts';
import type { ModelGatewayTransport } from '../model-request.ts';
import { bearerOf, readText } from './find-models.ts';
import type { ProviderProblem } from './provider.ts';

const PATIENCE_MILLISECONDS = 5000; // most servers know nothing of these questions

/** Programs that run models with a setting for how much they read. Some drop the beginning of a longer request. */
interface ModelRunner {
  /** Where it tells of the models that it has loaded, from the server's root. */
  readonly path: string;
  /** How many tokens the model reads, if the program has loaded it. */
  readonly windowIn: (body: PlainRecord, modelId: string) => unknown;
  /** How a person has it read more. */
  readonly advice: string;
}

const runners: readonly ModelRunner[] = [
  {
    path: '/api/ps',
    windowIn: ({ models }, modelId) =>
      recordsIn(models).find(({ name }) => name === modelId || name === `${modelId}:latest`)
        ?.context_length,
    advice:
      'Move the slider “Context length” in Ollama’s settings, or start it with OLLAMA_CONTEXT_LENGTH=64000.',
  },
  {
    path: '/api/v1/models',
    windowIn: ({ models }, modelId) => {
      const loaded = recordsIn(models).flatMap(({ key, loaded_instances: instances }) =>
        recordsIn(instances).filter(({ id }) => id === modelId || key === modelId),
      );
      const windows = loaded.map(({ config }) => isPlainRecord(config) && config.context_length);
      return windows.length > 0 ? Math.min(...windows.map(Number)) : undefined;
    },
    advice: 'Load the model in LM Studio with a longer context.',
  },
  {
    path: '/props',
    windowIn: ({ default_generation_settings: settings }) =>
      isPlainRecord(settings) ? settings.n_ctx : undefined,
    advice: 'Start llama.cpp with a larger --ctx-size.',
  },
];

/** Lessens a model's limits to what its server reads, now that it has loaded the model. */
export async function fitToServer(
  { modelId, ...limits }: KnownLimits & { readonly modelId: string },
  { baseUrl, auth }: ModelGatewayTransport,
): Promise<KnownLimits | ProviderProblem> {
  const { origin } = new URL(baseUrl);
  const answers = await Promise.all(
    runners.map(async ({ path, windowIn, advice }) => {
      const body = await askFor(origin + path, auth?.value);
      return { tokens: isPlainRecord(body) ? windowIn(body, modelId) : undefined, advice };
    }),
  );
  const told = answers.find(({ tokens }) => Number.isInteger(tokens) && Number(tokens) > 0);
  const contextWindow = Number(told?.tokens);
  if (!told || contextWindow >= limits.contextWindow) return limits;
  if (contextWindow >= leastContextWindow) return completeLimits({ ...limits, contextWindow });
  const [reads, needs] = [contextWindow, leastContextWindow].map((one) => one.toLocaleString('en'));
  const message = `The server has “${modelId}” read only ${reads} tokens at once, and the agent needs ${needs}. ${told.advice}`;
  return { at: 'model', message };
}

async function askFor(address: string, key: string | undefined): Promise<unknown> {
  try {
    const response = await fetch(address, {
      headers: key === undefined ? {} : bearerOf(key),
      redirect: 'manual', // a key is for this server alone
      signal: AbortSignal.timeout(PATIENCE_MILLISECONDS),
    });
    return JSON.parse(await readText(response));
  } catch {
    return undefined;
  }
}

function recordsIn(list: unknown): PlainRecord[] {
  return Array.isArray(list) ? list.filter(isPlainRecord) : [];
}
