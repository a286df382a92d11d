import type {
  Api,
  AssistantMessage as LoopAnswer,
  AssistantMessageEvent,
  AssistantMessageEventStream,
  Model,
  SimpleStreamOptions,
  ThinkingLevel,
  TranscriptContext,
} from '@earendil-works/pi-ai';
import { normalizeContext } from '@earendil-works/pi-ai';
import { isPlainRecord } from '@zorlen/core';
import { rewriteDocumentSentinels } from '../context/documents.ts';
import { createTransportFailureDiagnostic } from '../contract/failure-diagnostic.ts';
import type { PrefixStamp } from '../contract/prefix-stamp.ts';
import { nameEnd, showRemarks } from './anthropic-messages.ts';
import { AnswerWatch } from './answer-watch.ts';
import { attemptHeader } from './billing.ts';
import { mendChatCompletions, shortenCallIds, takeTurns } from './chat-completions.ts';
import { gatewayModelFor, isMistral, speaksInThoughts } from './model-record.ts';
import type { GatewayCredential, ModelGatewayTransport, ModelRequest } from './model-request.ts';
import { fetchFor, isOnThisComputer, LONGEST_READING } from './own-server.ts';
import { prefixStampFor } from './prefix-stamp.ts';
import { budgetedContextFor } from './request-context.ts';
import {
  collectThoughtSignatures,
  restoreThoughtSignatures,
  wantsThoughtSignatures,
} from './thought-signatures.ts';

export interface ModelCall {
  readonly transport: ModelGatewayTransport;
  readonly request: ModelRequest;
  readonly chatId: string;
  /** The application's version. */
  readonly release: string;
  readonly signal: AbortSignal;
  /** The id under which the call stands in the chat, when an account pays for it. */
  readonly attemptId?: string;
}

export interface ModelAnswer {
  readonly model: Model<Api>;
  /** The provider's answer as it comes. A failed one has the failure among its diagnostics. */
  readonly events: AsyncIterable<AssistantMessageEvent>;
  /** What is kept with the answer. */
  metadataFor(answer: LoopAnswer): object;
}

/** Sends one request: nothing is tried again, since each may have to be paid. */
export async function callModel(call: ModelCall): Promise<ModelAnswer> {
  const { transport, request, release, attemptId } = call;
  const model = gatewayModelFor({ request, transport });
  const fitted = budgetedContextFor(request, model);
  const prefix = prefixStampFor({ request, model, fitted, release });
  const streamSimple = await clientFor(model.api);
  const watch = new AnswerWatch({
    isFunded: attemptId !== undefined,
    fetch: fetchFor(transport.baseUrl),
  });
  const signatures = collectThoughtSignatures();
  const mended = model.api === 'openai-completions' ? mendChatCompletions() : undefined;
  const stream = streamSimple(model, normalizeContext(fitted.context), {
    ...settingsOf(call, model),
    fetch: watch.fetch,
    onPayload: payloadHook(call.request, model, fitted.context.messages),
    onProviderStreamEvent: (piece) => {
      mended?.read(piece);
      if (model.api === 'anthropic-messages') nameEnd(piece);
      signatures.read(piece);
    },
  });
  const keep = (event: AssistantMessageEvent) => {
    signatures.sign(event);
    mended?.keep(event);
  };
  return {
    model,
    events: observed(stream, {
      watch,
      keep,
      isWhole: () => !mended || mended.isWhole || watch.isDone,
      secret: transport.auth?.value,
    }),
    metadataFor: (answer) => {
      const { operationId } = watch;
      const mark = { kind: 'billing-invocation', attemptId, operationId };
      return { ...metadataFor(answer, prefix), ...(operationId && { qivInternal: mark }) };
    },
  };
}

type StreamSimple = (
  model: Model<Api>,
  context: TranscriptContext,
  options: SimpleStreamOptions,
) => AssistantMessageEventStream;

/** Each form's client is loaded when it is needed first. */
async function clientFor(api: Api): Promise<StreamSimple> {
  const clients: Record<string, () => Promise<{ readonly streamSimple: unknown }>> = {
    'anthropic-messages': () => import('@earendil-works/pi-ai/api/anthropic-messages'),
    'openai-responses': () => import('@earendil-works/pi-ai/api/openai-responses'),
    'openai-completions': () => import('@earendil-works/pi-ai/api/openai-completions'),
  };
  const { streamSimple } = await clients[api]!();
  return streamSimple as StreamSimple;
}

function settingsOf(
  { transport, request, chatId, release, signal, attemptId }: ModelCall,
  { api }: Model<Api>,
): SimpleStreamOptions {
  const { reasoning } = request;
  const isAnthropic = api === 'anthropic-messages';
  const budget = isAnthropic ? reasoning?.budgetTokens : undefined;
  const level = reasoning?.effort ?? (budget === undefined ? undefined : 'high');
  const toolChoice = toolChoiceOf(request, isAnthropic);
  const { apiKey, headers } = authorizationFor(transport.auth, isAnthropic);
  return {
    apiKey,
    headers: { ...headers, ...(attemptId !== undefined && { [attemptHeader]: attemptId }) },
    signal,
    maxRetries: 0,
    ...(isOnThisComputer(transport.baseUrl) && { timeoutMs: LONGEST_READING }), // of the clients, who give up sooner
    identity: { userAgent: { custom: `Qiv/${release}` }, attribution: null } as never,
    ...(!isAnthropic && { sessionId: chatId }), // under it, providers look for what they remember of the chat
    ...(level !== undefined && { reasoning: level as ThinkingLevel }),
    ...(budget !== undefined && { thinkingBudgets: { [level!]: budget } }),
    ...(toolChoice && { toolChoice: toolChoice as never }),
  };
}

/** A tool is required for the first answer of a turn alone, or the turn could never end. */
function toolChoiceOf({ toolChoice, messages }: ModelRequest, isAnthropic: boolean) {
  if (toolChoice !== 'required') return toolChoice;
  if (messages.at(-1)?.role !== 'user') return 'auto';
  return isAnthropic ? 'any' : 'required';
}

/** The clients insist on a key. Whatever they make of it, only these headers are sent. */
function authorizationFor(credential: GatewayCredential | undefined, isAnthropic: boolean) {
  const bearer = credential && `Bearer ${credential.value}`;
  if (!isAnthropic) {
    return { apiKey: credential?.value ?? 'sk-none', headers: { authorization: bearer ?? null } };
  }
  const isKey = credential?.type === 'key';
  return {
    apiKey: 'none',
    headers: isKey
      ? { 'x-api-key': credential.value }
      : { 'x-api-key': null, authorization: bearer ?? null },
  };
}

function payloadHook(
  { documents, sentinels, hasStrictTemplate = false }: ModelRequest,
  model: Model<Api>,
  messages: Parameters<typeof restoreThoughtSignatures>[0],
): (payload: unknown) => unknown {
  const isStrict = hasStrictTemplate && model.api === 'openai-completions';
  const hooks = [
    rewriteDocumentSentinels({ wire: model.api, documents, sentinels }),
    ...(wantsThoughtSignatures(model, messages) ? [restoreThoughtSignatures(messages)] : []),
    ...(isStrict ? [takeTurns] : []),
    ...(isStrict || isMistral(model.baseUrl) ? [shortenCallIds] : []),
    ...(speaksInThoughts(model) ? [showRemarks] : []),
  ];
  return (payload) => hooks.reduce((body, hook) => hook(body) ?? body, payload);
}

async function* observed(
  stream: AssistantMessageEventStream,
  {
    watch,
    keep,
    isWhole,
    secret,
  }: {
    readonly watch: AnswerWatch;
    readonly keep: (event: AssistantMessageEvent) => void;
    readonly isWhole: () => boolean;
    readonly secret: string | undefined;
  },
): AsyncGenerator<AssistantMessageEvent> {
  for await (const told of stream) {
    const event = told.type === 'done' && !isWhole() ? brokenOff(told.message) : told;
    keep(event);
    if (event.type === 'error' && event.reason === 'error') {
      const failure = watch.failureOf(event.error.errorMessage ?? '');
      addFailure(event.error, failure);
      hideSecret(event.error, secret);
    }
    yield event;
  }
}

/** The client takes the end of a connection for the end of the answer. */
function brokenOff(answer: LoopAnswer): AssistantMessageEvent {
  answer.stopReason = 'error';
  answer.errorMessage = 'Stream ended without finish_reason';
  return { type: 'error', reason: 'error', error: answer };
}

/** Shorter keys aren't hidden: they are made up for servers that want none, and may be words of the failure. */
const SHORTEST_SECRET = 8;

/** Clients and servers quote the key that they refuse, and the failure is kept in the chat. */
function hideSecret(answer: LoopAnswer, secret = ''): void {
  if (secret.length < SHORTEST_SECRET) return;
  const { errorMessage, diagnostics } = answer;
  const quoted = JSON.stringify(secret).slice(1, -1);
  const text = JSON.stringify({ errorMessage, diagnostics }).replaceAll(quoted, '[key]');
  Object.assign(answer, JSON.parse(text));
}

/** Keeps the failure with the answer, for whoever tells of the run later. */
export function addFailure(answer: LoopAnswer, failure: unknown): void {
  const diagnostic = createTransportFailureDiagnostic(failure, Date.now());
  if (!diagnostic) return;
  answer.diagnostics = [...(answer.diagnostics ?? []), diagnostic] as never;
}

export function metadataFor(answer: LoopAnswer, prefix?: PrefixStamp): object {
  const { responseId, responseModel, providerThinkingLevel: reasoningLevel } = answer;
  const dropped = droppedThoughtsOf(answer);
  return {
    ...(responseId !== undefined && { responseId }),
    ...(responseModel !== undefined && { responseModel }),
    ...(reasoningLevel !== undefined && { reasoningLevel }),
    ...(dropped > 0 && { reasoningDroppedByProvider: dropped }),
    ...(prefix && { prefix }),
  };
}

/** Providers tell which of the thoughts that were sent back they didn't give to the model. */
function droppedThoughtsOf({ diagnostics = [] }: LoopAnswer): number {
  const lists = diagnostics
    .filter(({ type }) => type.endsWith('_input_transformations'))
    .map(({ details }) => (isPlainRecord(details) ? details.transformations : undefined));
  return lists.flat().filter(Boolean).length;
}
