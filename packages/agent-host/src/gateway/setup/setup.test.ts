import { startModelServer, type ModelServerOptions, type Rule } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { findModels, fitToServer, tryModel, withProtocol } from './index.ts';

async function startProvider(options: ModelServerOptions, ...rules: readonly Rule[]) {
  const server = await startModelServer(rules, options);
  onTestFinished(server.close);
  return server;
}

const limits = { contextWindow: 100_000, maxTokens: 4000, input: ['text'] };

test.each([
  // Where the server takes calls, what a person pastes, and where calls go then.
  ['/v1', '', '/v1'],
  ['/v1', '/', '/v1'],
  ['/v1', '/v1/', '/v1'],
  ['/v1', '/v1/chat/completions', '/v1'],
  ['/v1', '/v1/messages/', '/v1'],
  ['/team/v1', '/team', '/team/v1'],
  ['/api/v3', '/api/v3', '/api/v3'],
  ['', '', ''],
])('a server that takes calls below "%s" is found by "%s"', async (path, pasted, found) => {
  const { url, requests } = await startProvider({ path, models: [{ id: 'm' }] });
  const provider = { providerKind: 'other', address: url + pasted };
  const server = await findModels(provider);
  if ('at' in server) throw new Error(server.message);
  expect(server).toMatchObject({ baseUrl: url + found, models: [{ modelId: 'm' }] });
  for (const providerKind of ['other', 'openai', 'anthropic']) {
    if (providerKind === 'anthropic' && !path.endsWith('/v1')) continue; // its client insists on that
    const model = { modelId: 'm', providerKind, ...limits };
    expect(await tryModel({ transport: server, model, release: '1.0.0' })).toBeUndefined();
  }
  expect(requests.length).toBeGreaterThan(1);
});

test.each([
  ['http', 'localhost:11434'],
  ['http', '127.0.0.1:8080/v1'],
  ['http', '[::1]:8080'],
  ['http', 'gpu-box:8000'],
  ['http', 'gpu-box.local:8000'],
  ['http', '192.168.1.20:1234'],
  ['http', '172.31.0.2'],
  ['https', 'api.example.com/v1'],
  ['https', '10.example.com'],
  ['https', '172.32.0.2'],
  ['https', '[2001:db8::1]:8080'],
])('%s:// is added to %s', (protocol, address) => {
  expect(withProtocol(` ${address} `)).toBe(`${protocol}://${address}`);
});

test('a server on this computer is found without "http://", and named by it', async () => {
  const { url } = await startProvider({ models: [{ id: 'm' }] });
  const find = (address: string) => findModels({ providerKind: 'other', address });
  const address = url.replace('http://', '');
  expect(await find(address)).toMatchObject({ baseUrl: `${url}/v1`, models: [{ modelId: 'm' }] });
  expect(await find(`https://${address}`)).toMatchObject({
    message: expect.stringContaining(`Try ${url},`),
  });
});

test('each list tells in words of its own what a model can take', async () => {
  const models = [
    { id: 'embedder', type: 'embedding' },
    { id: 'a', context_length: 9, architecture: { input_modalities: ['text', 'image'] } },
    { id: 'b', max_model_len: 8 },
    {
      id: 'c',
      max_input_tokens: 7,
      max_tokens: 6,
      capabilities: { image_input: { supported: false } },
    },
    { id: 'models/claude-opus-5', display_name: 'Known' },
  ];
  const { url: address } = await startProvider({ models });
  expect(await findModels({ providerKind: 'anthropic', address })).toMatchObject({
    models: [
      { modelId: 'models/claude-opus-5', contextWindow: 1_000_000, input: ['text', 'image'] },
      { modelId: 'a', contextWindow: 9, input: ['text', 'image'] },
      { modelId: 'b', contextWindow: 8 },
      { modelId: 'c', contextWindow: 7, maxTokens: 6, input: ['text'] },
    ],
  });
});

test('says whether the address, the key or the model is wrong', async () => {
  const find = (address: string, key?: string) =>
    findModels({ providerKind: 'other', address, key });
  const listing = await startProvider({ key: 'right', models: [{ id: 'm' }] });
  expect(await find(listing.url)).toMatchObject({
    at: 'key',
    message: expect.stringMatching(/wants a key/),
  });
  expect(await find(listing.url, 'wrong')).toMatchObject({
    at: 'key',
    message: expect.stringMatching(/refuses/),
  });
  expect(await find(listing.url, 'right')).toMatchObject({ models: [{ modelId: 'm' }] });
  for (const address of ['', 'my server', 'ftp://a.example', 'https://me:key@a.example']) {
    expect(await find(address)).toMatchObject({ at: 'address' });
  }
  await listing.close();
  expect(await find(listing.url, 'right')).toMatchObject({
    at: 'address',
    message: expect.stringMatching(/Nothing.*whether the server runs/),
  });
  expect(await find('https://api.invalid')).toMatchObject({
    message: expect.stringMatching(/Nothing.*whether you are online/),
  });

  const refuse = (status: number, message: string) => () => ({
    status,
    body: { error: { message } },
  });
  for (const [rule, key, problem] of [
    [refuse(404, 'No such model.'), 'right', { at: 'model', message: /“m” isn’t found.*No such/ }],
    [refuse(400, 'm does not support tools'), 'right', { at: 'model', message: /support tools/ }],
    [
      refuse(400, 'Authentication Error, No connected db.'),
      'right',
      { at: 'key', message: /isn’t taken/ },
    ],
    [() => ({ text: 'Hi.' }), 'wrong-key', { at: 'key', message: /isn’t taken/ }],
  ] as const) {
    const { url: baseUrl } = await startProvider({ key: 'right' }, rule);
    const transport = { baseUrl, auth: { type: 'key', value: key } } as const;
    const model = { modelId: 'm', providerKind: 'other', ...limits };
    const told = await tryModel({ transport, model, release: '1.0.0' });
    expect(told).toEqual({ at: problem.at, message: expect.stringMatching(problem.message) });
    expect(told!.message).not.toContain('wrong-key');
  }
});

const ollama = (context_length: number) => ({
  '/api/ps': { models: [{ name: 'other:latest' }, { name: 'm:latest', context_length }] },
});
const lmStudio = (context_length: number) => ({
  '/api/v1/models': {
    models: [
      { key: 'other', loaded_instances: [{ id: 'other', config: { context_length: 1 } }] },
      { key: 'm', loaded_instances: [{ id: 'm:2', config: { context_length } }] },
    ],
  },
});
const llama = (n_ctx: number) => ({ '/props': { default_generation_settings: { n_ctx } } });

test.each([
  ['Ollama', ollama, /only 4,096 tokens.* 32,768.*OLLAMA_CONTEXT_LENGTH=64000/],
  ['LM Studio', lmStudio, /only 4,096 tokens.*LM Studio with a longer context/],
  ['llama.cpp', llama, /only 4,096 tokens.*--ctx-size/],
])('a model is asked for no more than %s has it read', async (_, facts, advice) => {
  const wanted = { modelId: 'm', contextWindow: 128_000, maxTokens: 32_000, input: ['text'] };
  const fit = async (tokens: number) => {
    const { url } = await startProvider({ facts: facts(tokens) });
    return fitToServer(wanted, { baseUrl: `${url}/v1` });
  };
  expect(await fit(4096)).toEqual({ at: 'model', message: expect.stringMatching(advice) });
  expect(await fit(64_000)).toMatchObject({ contextWindow: 64_000, maxTokens: 16_000 });
  expect(await fit(262_144)).toMatchObject({ contextWindow: 128_000, maxTokens: 32_000 });
  const { url } = await startProvider({});
  expect(await fitToServer(wanted, { baseUrl: url })).toMatchObject({ contextWindow: 128_000 });
});
