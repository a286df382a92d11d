import type { Api, Model } from '@earendil-works/pi-ai';
import { ANTHROPIC_MODELS } from '@earendil-works/pi-ai/providers/anthropic.models';
import { OPENAI_MODELS } from '@earendil-works/pi-ai/providers/openai.models';
import { getOwn } from '@zorlen/core';
import { GatewayModelTransportError } from './errors.ts';
import type { ModelGatewayTransport, ModelRequest } from './model-request.ts';

interface KnownModel {
  readonly compat?: {
    readonly supportsMidConvoEffort?: boolean;
    readonly forceAdaptiveThinking?: boolean;
  };
  readonly thinkingLevelMap?: { readonly off?: string | null };
}
const knownModels = { anthropic: ANTHROPIC_MODELS, openai: OPENAI_MODELS } as unknown as Readonly<
  Record<string, Readonly<Record<string, KnownModel>>>
>;

const DEFAULT_MAX_TOKENS = 8192;
const free = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };

type SelectedModel = Pick<
  ModelRequest,
  'modelId' | 'providerKind' | 'contextWindow' | 'maxTokens' | 'input' | 'modelCost' | 'reasoning'
>;

/** The model as the clients of its provider know it. */
export function gatewayModelFor({
  request,
  transport,
}: {
  readonly request: SelectedModel;
  readonly transport: ModelGatewayTransport;
}): Model<Api> {
  const { modelId, providerKind, reasoning } = request;
  const { model: defaults } = transport;
  const contextWindow = request.contextWindow ?? defaults?.contextWindow;
  if (contextWindow === undefined) {
    throw new GatewayModelTransportError({
      code: 'INVALID_REQUEST',
      message:
        'Qiv model gateway request named no context window and this transport configures no default model.',
    });
  }
  const effort = reasoning?.effort;
  return {
    id: modelId,
    name: modelId,
    provider: providerKind,
    reasoning: true,
    input: (request.input?.includes('image') ?? true) ? ['text', 'image'] : ['text'],
    cost: request.modelCost ?? defaults?.cost ?? free,
    contextWindow,
    maxTokens: request.maxTokens ?? defaults?.maxTokens ?? DEFAULT_MAX_TOKENS,
    // Says nothing of thinking to models that aren't asked for it, and passes every effort on as it is.
    thinkingLevelMap: { off: null, ...(effort !== undefined && { [effort]: effort }) },
    ...wireOf(request, transport),
  };
}

function wireOf(
  request: SelectedModel,
  transport: ModelGatewayTransport,
): Pick<Model<Api>, 'api' | 'baseUrl'> & { readonly compat?: object } {
  const { providerKind, reasoning } = request;
  const callsUrl = callsUrlOf(transport);
  const effortInTranscript = carriesEffortInTranscript(request) && { supportsMidConvoEffort: true };
  if (providerKind === 'anthropic') {
    const known = knownModel(providerKind, request.modelId);
    // Older models refuse adaptive thinking, and take a budget of tokens in its place.
    const canAdapt = !known || known.compat?.forceAdaptiveThinking === true;
    const isAdaptive = canAdapt && reasoning && reasoning.budgetTokens === undefined;
    return {
      api: 'anthropic-messages',
      baseUrl: callsUrl.replace(/\/v1$/, ''), // its client adds that by itself
      ...(isAdaptive && { compat: { forceAdaptiveThinking: true, ...effortInTranscript } }),
    };
  }
  if (isOpenAiResponsesProviderKind(providerKind)) {
    return {
      api: 'openai-responses',
      baseUrl: callsUrl,
      // Where a tool doesn't say that it isn't strict, models have to fill in every optional field.
      compat: { supportsStrictMode: true, ...effortInTranscript },
    };
  }
  return {
    api: 'openai-completions',
    baseUrl: callsUrl,
    compat: {
      supportsFinishReason: false, // some servers don't say why an answer ends; whether it broke off is seen by the end
      ...takenFieldsOf(callsUrl),
      ...(providerKind === 'vertexai' && { supportsDeveloperRole: false }),
      ...(providerKind === 'together' && { thinkingFormat: 'openai' }),
    },
  };
}

/** Many servers refuse fields that they don't know. */
function takenFieldsOf(callsUrl: string): object {
  const isOpenAi = URL.parse(callsUrl)?.hostname === 'api.openai.com';
  return {
    ...(!isOpenAi && { supportsStore: false }), // without the field, OpenAI keeps the chats of newer accounts
    ...(isMistral(callsUrl) && { maxTokensField: 'max_tokens' }),
  };
}

export function isMistral(callsUrl: string): boolean {
  return URL.parse(callsUrl)?.hostname === 'api.mistral.ai';
}

export function isOpenAiResponsesProviderKind(providerKind: string): boolean {
  return providerKind === 'openai' || providerKind === 'azure';
}

/** Some models learn of each change of their effort in place, so that it costs no new beginning of the request. */
export function carriesEffortInTranscript({
  providerKind,
  modelId,
  reasoning,
}: Pick<SelectedModel, 'providerKind' | 'modelId' | 'reasoning'>): boolean {
  if (reasoning?.effort === undefined || reasoning.budgetTokens !== undefined) return false;
  return knownModel(providerKind, modelId)?.compat?.supportsMidConvoEffort === true;
}

/**
 * Whether the model says only in its thoughts what it is about to do. They stay empty unless that is asked for, which other
 * servers of this form may refuse.
 */
export function speaksInThoughts({ provider, id, baseUrl }: Model<Api>): boolean {
  const isOwnServer = URL.parse(baseUrl)?.hostname === 'api.anthropic.com';
  return isOwnServer && knownModel(provider, id)?.thinkingLevelMap?.off === null;
}

function knownModel(providerKind: string, modelId: string): KnownModel | undefined {
  return getOwn(getOwn(knownModels, providerKind) ?? {}, modelId);
}

/** The address to which providers' clients add the names of their calls. */
function callsUrlOf({ baseUrl, callsAtRoot }: ModelGatewayTransport): string {
  const base = baseUrl.replace(/\/+$/, '');
  const hasPath = URL.parse(base)?.pathname !== '/';
  return hasPath || callsAtRoot ? base : `${base}/v1`;
}
