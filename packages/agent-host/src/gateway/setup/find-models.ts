import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { findModel, type ModelLimits } from '../../contract/run-configuration.ts';
import { isNearby } from '../own-server.ts';
import { knownModelsOf } from './known-models.ts';
import type { OfferedModel, Provider, ProviderProblem } from './provider.ts';

/** Where calls go, and what the server lists there. */
export interface FoundServer {
  readonly baseUrl: string;
  /** The server takes calls right below its address, without "/v1". */
  readonly callsAtRoot?: true;
  /** None where the server lists nothing. */
  readonly models: readonly OfferedModel[];
  /** What is known of the provider's models, also of those that it doesn't list. */
  readonly known: readonly OfferedModel[];
}

const PATIENCE_MILLISECONDS = 20_000;
const MAX_LIST_BYTES = 16 * 1024 * 1024; // the longest lists, of 400 models with their prices, take 1 MB

/** Where calls themselves go. Providers show it in their examples, so people paste it. */
const placeOfCalls = /(?<!\/)\/(?:chat\/completions|messages|responses)$/;

/** People paste addresses with or without "/v1", or with another path, so both places are asked for a list. */
export async function findModels(provider: Provider): Promise<FoundServer | ProviderProblem> {
  const address = withProtocol(provider.address).replace(/\/+$/, '').replace(placeOfCalls, '');
  const parsed = URL.parse(address);
  if (!parsed || !/^https?:$/.test(parsed.protocol) || parsed.search || parsed.hash) {
    const message =
      'An address looks like https://api.example.com/v1, or http://localhost:11434 for a server on this computer.';
    return { at: 'address', message };
  }
  if (parsed.username || parsed.password) {
    return { at: 'address', message: 'Give the key by itself, not in the address.' };
  }
  const hasPath = parsed.pathname !== '/';
  const withVersion = `${address}/v1`;
  const places = hasPath ? [address, withVersion] : [withVersion, address];
  const known = await knownModelsOf(provider.providerKind, address);
  let refuses = false;
  for (const place of address.endsWith('/v1') ? [address] : places) {
    const answer = await askForList(place, provider);
    if (answer === 'silent') {
      const { origin } = parsed;
      let advice = 'Check the address, and whether the server runs.';
      if (!isNearby(origin)) advice = 'Check the address, and whether you are online.';
      else if (parsed.protocol === 'https:') {
        advice = `Try ${origin.replace('https', 'http')}, and check whether the server runs.`;
      }
      return { at: 'address', message: `Nothing answers at ${origin}. ${advice}` };
    }
    if (answer === 'refused') refuses = true;
    else if (answer) {
      const callsAtRoot = !hasPath && place === address;
      const models = withKnownLimits(answer, known);
      return { baseUrl: place, ...(callsAtRoot && { callsAtRoot }), models, known };
    }
  }
  if (refuses) {
    const message = provider.key ? 'The server refuses this key.' : 'The server wants a key.';
    return { at: 'key', message };
  }
  return { baseUrl: hasPath ? address : withVersion, models: [], known };
}

/** Completes an address such as "localhost:11434". Keys cross the internet only where nobody else can read them. */
export function withProtocol(address: string): string {
  const given = address.trim();
  if (given === '' || /^[a-z][a-z\d+.-]*:\/\//i.test(given)) return given;
  return isNearby(`http://${given}`) ? `http://${given}` : `https://${given}`;
}

/** Returns the list, or nothing where there is none. */
async function askForList(
  place: string,
  { providerKind, key }: Provider,
): Promise<readonly OfferedModel[] | 'silent' | 'refused' | undefined> {
  const isAnthropic = providerKind === 'anthropic';
  const headers: Record<string, string> = isAnthropic ? { 'anthropic-version': '2023-06-01' } : {};
  if (key) Object.assign(headers, isAnthropic ? { 'x-api-key': key } : bearerOf(key));
  let response: Response;
  let text: string;
  try {
    response = await fetch(`${place}/models${isAnthropic ? '?limit=1000' : ''}`, {
      headers,
      redirect: 'manual', // a key is for this server alone
      signal: AbortSignal.timeout(PATIENCE_MILLISECONDS),
    });
    text = await readText(response);
  } catch {
    return 'silent';
  }
  if (response.status === 401) return 'refused';
  return response.ok ? modelsIn(text) : undefined;
}

export function bearerOf(key: string) {
  return { authorization: `Bearer ${key}` };
}

export async function readText({ body }: Response): Promise<string> {
  const decoder = new TextDecoder();
  let text = '';
  for await (const chunk of body ?? []) {
    text += decoder.decode(chunk, { stream: true });
    if (text.length > MAX_LIST_BYTES) return '';
  }
  return text;
}

function modelsIn(text: string): readonly OfferedModel[] | undefined {
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    return undefined; // a web page, for example
  }
  const list = isPlainRecord(body) ? (body.data ?? body.models) : body;
  if (!Array.isArray(list)) return undefined;
  return list.filter(isPlainRecord).filter(isForChats).map(readModel).filter(Boolean) as never;
}

/** Some lists also have models for speech, pictures or search, and tell so. */
function isForChats({ type }: PlainRecord): boolean {
  return typeof type !== 'string' || /^(?:chat|language|llm|model|vlm)$/.test(type);
}

/** Each server has words of its own for what a model can take. */
function readModel(model: PlainRecord): OfferedModel | undefined {
  const modelId = model.id ?? model.name;
  if (typeof modelId !== 'string' || modelId === '') return undefined;
  const inner = [model, model.top_provider, model.meta, model.architecture, model.capabilities];
  const facts: PlainRecord = Object.assign({}, ...inner.filter(isPlainRecord).toReversed());
  const count = (...names: readonly string[]) =>
    names.map((name) => facts[name]).find((value) => Number.isInteger(value) && Number(value) > 0);
  const contextWindow = count(
    'context_length',
    'context_window',
    'max_model_len',
    'max_context_length',
    'max_input_tokens',
    'n_ctx',
  );
  const maxTokens = count('max_completion_tokens', 'max_output_tokens', 'max_tokens');
  const input = inputIn(facts);
  return {
    modelId,
    ...(contextWindow !== undefined && { contextWindow }),
    ...(maxTokens !== undefined && { maxTokens }),
    ...(input && { input }),
  } as OfferedModel;
}

function inputIn({
  input_modalities: modalities,
  image_input: image,
  vision = isPlainRecord(image) ? image.supported : image,
}: PlainRecord): ModelLimits['input'] {
  if (Array.isArray(modalities)) return modalities.includes('image') ? ['text', 'image'] : ['text'];
  return typeof vision === 'boolean' ? (vision ? ['text', 'image'] : ['text']) : undefined;
}

/** Models that are known stand first: the others of a long list are mostly old, or not for chats. */
function withKnownLimits(
  models: readonly OfferedModel[],
  known: readonly OfferedModel[],
): readonly OfferedModel[] {
  const rank = ({ modelId }: OfferedModel) => (findModel(known, modelId) ? 0 : 1);
  return models
    .map((model) => ({ ...findModel(known, model.modelId), ...model }))
    .toSorted((one, other) => rank(one) - rank(other));
}
