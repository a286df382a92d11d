/*
 * Checks the model that gatewayModelFor builds from a request and a transport: its API, address,
 * limits and compat fields. No server is needed, as the addresses are only parsed. Each table lays
 * its changes over the shared request or swaps the transport's address.
 */
import { expect, test } from 'vitest';
import { gatewayModelFor } from './model-record.ts';

const transport = { baseUrl: 'https://gateway.example/' };
const request = { modelId: 'm', providerKind: 'anthropic', contextWindow: 1000 };

// The catalogue decides about adaptive thinking: 'm' isn't in it and counts as able, while
// claude-haiku-4-5 is known without the flag and gets no compat. A budget of tokens rules it out
// as well. The kind 'constructor' is also a property that objects inherit, and must end at chat
// completions like other unknown kinds.
test.each([
  [{}, { api: 'anthropic-messages', baseUrl: 'https://gateway.example', maxTokens: 8192 }],
  [{ reasoning: { effort: 'high' } }, { compat: { forceAdaptiveThinking: true } }],
  [{ reasoning: { budgetTokens: 5 } }, { compat: undefined }],
  [
    { modelId: 'claude-opus-5', reasoning: { effort: 'high' } },
    { compat: { forceAdaptiveThinking: true, supportsMidConvoEffort: true } },
  ],
  [{ modelId: 'claude-haiku-4-5', reasoning: { effort: 'medium' } }, { compat: undefined }],
  [
    { providerKind: 'openai', maxTokens: 5 },
    {
      api: 'openai-responses',
      baseUrl: 'https://gateway.example/v1',
      maxTokens: 5,
      compat: { supportsStrictMode: true },
    },
  ],
  [{ providerKind: 'vertexai' }, { compat: { supportsDeveloperRole: false } }],
  [{ providerKind: 'together' }, { compat: { thinkingFormat: 'openai' } }],
  [
    { providerKind: 'constructor' },
    { api: 'openai-completions', compat: { supportsStore: false } },
  ],
])('a request with %o goes to a model with %o', (change, expected) => {
  // toMatchObject wants an expected key to exist even when its value is undefined, so compat is
  // set first and overwritten where the model has one.
  expect({
    compat: undefined,
    ...gatewayModelFor({ request: { ...request, ...change }, transport }),
  }).toMatchObject(expected);
});

// A row whose third value is undefined expects the base address for anthropic too. Only a final
// "/v1" is cut off there, so "/openai/v1beta" stays whole.
test.each([
  ['https://a.example/v1', 'https://a.example/v1', 'https://a.example'],
  ['https://a.example/openai/v1beta', 'https://a.example/openai/v1beta', undefined],
])('calls go below %s as it stands', (baseUrl, openAi, anthropic = baseUrl) => {
  const urls = ['openai', 'other', 'anthropic'].map(
    (providerKind) =>
      gatewayModelFor({ request: { ...request, providerKind }, transport: { baseUrl } }).baseUrl,
  );
  expect(urls).toEqual([openAi, openAi, anthropic]);
});

test.each([
  ['https://generativelanguage.googleapis.com/v1beta/openai', { supportsStore: false }],
  ['https://api.mistral.ai/v1', { supportsStore: false, maxTokensField: 'max_tokens' }],
  ['https://api.openai.com/v1', {}], // without the field, it would keep the chats
])('chat completions at %s have the fields that it takes', (baseUrl, compat) => {
  const model = gatewayModelFor({
    request: { ...request, providerKind: 'other' },
    transport: { baseUrl },
  });
  // Compared as a whole, unlike above, so a field too many fails as well.
  expect(model.compat).toEqual({ supportsFinishReason: false, ...compat });
});

test('a request must name a context window, unless the gateway has one for it', () => {
  const { contextWindow: _, ...unbounded } = request;
  expect(() => gatewayModelFor({ request: unbounded, transport })).toThrow(/no context window/);
  // The 3 must also win over the built-in limit of 8192 tokens.
  const model = { contextWindow: 7, maxTokens: 3 };
  expect(gatewayModelFor({ request: unbounded, transport: { ...transport, model } })).toMatchObject(
    model,
  );
});
