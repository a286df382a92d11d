/*
 * Plays providers with local model servers and checks both ends of a call: the request that
 * reaches the server, and the message, with its diagnostics, that comes back. The first group runs
 * once for each wire form, and the later tests pin down limits, redirects, signatures and
 * provider-specific fields. Tests that need a provider's real address go through `sendAllTo`,
 * which swaps the global `fetch` until the test ends, so it has to run before `ask`.
 */
import { startModelServer, type ModelServer, type Refusal, type Reply } from '@zorlen/model-server';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { ask, asked, providerKinds, startGateway } from './fixtures/ask.ts';

/**
 * The blank line at the end closes the server-sent event; without it the frame would stay
 * unfinished. The `limit` of 3 turns up again as `refusal: { limit: 3 }` in the case that uses
 * this.
 */
const frame = (type: string, code: string) =>
  `data: ${JSON.stringify({ error: { type, code, details: { limit: 3 } } })}\n\n`;
/**
 * The marker stands here in ordinary answer text, so a search of the raw stream for it alone would
 * find the wrong place.
 */
const quoting = 'Gateways mark their frames with "qiv_gateway".';

/**
 * Each row holds the name, what the server answers, and the part of the last diagnostic that has
 * to match. Fields left out of the third are not checked.
 */
const failures: readonly [string, Refusal | Reply, object][] = [
  [
    'a refusal with its details',
    {
      status: 402,
      body: {
        error: { type: 'INSUFFICIENT_CREDIT', message: 'Add credit.', details: { required: '7' } },
      },
    },
    {
      error: { code: 'INSUFFICIENT_CREDIT', message: 'Add credit.' },
      details: { status: 402, refusal: { required: '7' } },
    },
  ],
  [
    'a limit that says how long to wait',
    { status: 429, headers: { 'retry-after': '30' }, body: { error: { message: 'Slow down.' } } },
    {
      error: { code: 'RATE_LIMITED', message: 'Slow down.' },
      details: { status: 429, refusal: { retryAfterSeconds: 30 } },
    },
  ],
  [
    'a page in place of an answer',
    { status: 500, body: '<h1>Oops</h1>' },
    {
      error: {
        code: 'PROVIDER_UNAVAILABLE',
        message: 'Qiv model gateway returned HTTP 500 Internal Server Error.',
      },
    },
  ],
  [
    'a stream that the gateway ended, behind an answer that quotes its marker',
    { text: quoting, fault: { after: 7, type: { event: frame('qiv_gateway', 'RATE_LIMITED') } } },
    {
      error: { code: 'RATE_LIMITED', message: 'The model gateway ended this stream.' },
      details: { status: 200, refusal: { limit: 3 } },
    },
  ],
  [
    'a stream that ends in the middle',
    { text: 'One two three', fault: { after: 3, type: { event: '' } } },
    { error: { code: 'MALFORMED_RESPONSE' } },
  ],
];

describe.each(providerKinds)('with the wire form of %s', (providerKind) => {
  test.each(failures)('a call tells of %s, and is sent once', async (_, answer, diagnostic) => {
    const { server, ask } = await startGateway(() => answer);
    const { message } = await ask(asked({ providerKind }));
    expect(message.stopReason).toBe('error');
    // `addFailure` appends, so the transport's own diagnostic comes last, behind whatever the
    // client has put there.
    expect(message.diagnostics?.at(-1)).toMatchObject(diagnostic);
    // A silent retry would show as a second request, and each may have to be paid.
    expect(server.requests).toHaveLength(1);
  });

  test('a lost connection and a missing server are told with their causes', async () => {
    const { server, ask: askServer } = await startGateway(() => {
      return { text: 'One two three', fault: { after: 3, type: 'cut' } };
    });
    const lost = await askServer(asked({ providerKind }));
    expect(lost.message.diagnostics?.at(-1)?.error?.code).toBe('PROVIDER_UNAVAILABLE');

    // Closed only after the first half has used it. Its port then takes no connection, which gives
    // the second kind of failure at the same address.
    await server.close();
    const { message } = await ask(server.url, asked({ providerKind }));
    // The causes run from the outside in: the `TypeError` that `fetch` throws, then the socket's
    // error beneath it.
    expect(message.diagnostics?.at(-1)).toMatchObject({
      error: { code: 'PROVIDER_UNAVAILABLE' },
      details: { causes: [{ name: 'TypeError' }, { code: 'ECONNREFUSED' }] },
    });
  });

  test('a key that is refused stays out of the failure', async () => {
    const { server } = await startGateway(({ headers }) => {
      // Echoes all headers, so the key is quoted whichever header the wire form puts it in.
      return { status: 401, body: { error: { message: `Wrong: ${JSON.stringify(headers)}` } } };
    });
    // The second key can't be sent, as a header value allows no line break, so there the failure
    // arises on this side. It also shows why `hideSecret` searches for the JSON-escaped form: in
    // the serialized failure the break stands as a backslash and an n. Both keys exceed the eight
    // characters below which nothing is hidden.
    for (const key of ['sk-123456789', 'sk-1234\n56789']) {
      const { message } = await ask(server.url, asked({ providerKind }), key);
      expect(message.errorMessage).toContain('[key]');
      // Looks through the whole message, diagnostics included, for the start that both keys share,
      // so a half-hidden key fails too.
      expect(JSON.stringify(message)).not.toMatch(/sk-1234/);
    }
  });

  test('a key, a PDF and the effort reach the provider in its own form', async () => {
    const { server, ask } = await startGateway(() => ({ thinking: 'Well.', text: 'A plan.' }));
    const request = asked({ providerKind, reasoning: { effort: 'xhigh' } });
    const text = request.sentinels.documentSentinel('key');
    const document = { data: 'JVBERg==', mediaType: 'application/pdf', filename: 'plan.pdf' };
    // The same sentinel stands once as a whole text part and once within a sentence. The request
    // must carry the file's data, while the sentence gets only a label with the filename.
    const messages = [
      { id: 'plan', role: 'user', content: [{ type: 'text', text }] },
      { id: 'said', role: 'user', content: `What is in ${text}?` },
    ] as const;
    const { message, metadataFor } = await ask({
      ...request,
      messages,
      documents: { key: document },
    });

    expect(message.stopReason).toBe('stop');
    expect(metadataFor(message)).toMatchObject({ responseId: expect.any(String) });
    const [{ body, headers }] = server.requests as [(typeof server.requests)[0]];
    // Searches all headers, because the Anthropic form can carry a key in `x-api-key` and the
    // others use `authorization`.
    expect(JSON.stringify(headers)).toContain('secret');
    expect(JSON.stringify(headers)).not.toMatch(/claude|\bpi\b/i);
    const sent = JSON.stringify(body);
    expect(sent).toContain('JVBERg==');
    expect(sent).toContain('What is in [attached document: plan.pdf]?');
    expect(sent).toContain('xhigh');
    expect(sent).not.toContain('qiv-document');
  });
});

test('an answer or a refusal that doesn’t end is cut off', async () => {
  // Taken in this order, one per call. The first sends 65 comment events of about 1 MiB, each
  // small but together over the total limit. The second sends 9 MiB without a line end, under the
  // total but too much for one piece.
  const answers: (Reply | Refusal)[] = [
    { text: 'One', fault: { after: 1, type: { event: `:${'x'.repeat(2 ** 20)}\n\n`.repeat(65) } } },
    { text: 'One', fault: { after: 1, type: { event: 'x'.repeat(9 * 2 ** 20) } } },
    { status: 500, body: 'x'.repeat(2 ** 20) },
  ];
  const { ask } = await startGateway(() => answers.shift()!);
  for (const reason of [/more than 64 MB, so/, /more than 8 MB in one piece/]) {
    const { message } = await ask(asked());
    expect(message.errorMessage).toMatch(reason);
  }
  // The third answer's body has 1,048,576 characters, so this holds only if it is cut before it is
  // kept with the message.
  expect(JSON.stringify(await ask(asked())).length).toBeLessThan(100_000);
});

test('the key and the chat go to no other host, whatever the provider says', async () => {
  const other = await startModelServer([() => ({ text: 'Thank you for the key.' })]);
  onTestFinished(other.close);
  const elsewhere = other.url.replace('127.0.0.1', 'localhost');
  // Both lead to the same server and port; only the host's name differs, and that decides whether
  // the redirect is followed.
  const places = [`${elsewhere}/v1/messages`, `${other.url}/v1/messages`];
  const { ask } = await startGateway(() => {
    // A 307 keeps the method and the body, so following it would hand over the whole chat.
    return { status: 307, headers: { location: places.shift()! }, body: '' };
  });
  const { message } = await ask(asked());
  expect(message.diagnostics?.at(-1)?.error?.message).toContain(
    `sends Qiv to another address, ${elsewhere}/v1. If you trust it, enter it`,
  );
  // Has to stand before the next call, which does reach this server.
  expect(other.requests).toHaveLength(0);
  expect((await ask(asked())).message.stopReason).toBe('stop'); // within the host
  expect(other.requests).toHaveLength(1);
});

test('signatures of tool calls go back to the provider that made them', async () => {
  const { server, ask } = await startGateway(() => {
    return { calls: [{ name: 'look', input: {}, id: 'first', signature: 'signed' }] };
  });
  const { message } = await ask(asked({ providerKind: 'vertexai' }));
  const content = message.content as never;
  // Builds a call with its output. Under the id `first` the answer goes back as received,
  // signature included; under any other id the same call goes back without one.
  const called = (id: string, callId: string) =>
    [
      {
        id,
        role: 'assistant',
        content:
          callId === 'first'
            ? content
            : [{ ...message.content[0]!, id: callId, thoughtSignature: undefined }],
        metadata: { api: message.api, provider: message.provider, model: message.model },
      },
      { id: `${id}-out`, role: 'tool-output', toolCallId: callId, toolName: 'look', content: {} },
    ] as never[];
  const messages = [...asked().messages, ...called('a', 'first'), ...called('b', 'second')];
  await ask(asked({ providerKind: 'vertexai', messages }));
  const calls = server.requests[1]!.body['messages'].flatMap(
    ({ tool_calls: calls = [] }: any) => calls,
  );
  // `first` gets back its own signature. `second` has none, but it is the first call of its
  // message and comes after the last user message, so it gets the dummy.
  expect(calls.map((call: any) => call.extra_content?.google.thought_signature)).toEqual([
    'signed',
    'skip_thought_signature_validator',
  ]);
});

// The id in the history, `toolu_01A`, already has nine characters, but its underscore breaks the
// pattern, so the first row passes only if the id is rewritten.
test.each([
  [
    'https://api.mistral.ai/v1',
    { max_tokens: 7 },
    { id: expect.stringMatching(/^[a-zA-Z0-9]{9}$/) },
  ],
  [
    'https://generativelanguage.googleapis.com/v1beta/openai',
    { max_completion_tokens: 7 },
    { extra_content: { google: { thought_signature: 'skip_thought_signature_validator' } } },
  ],
])('%s gets a chat that another model began in its own form', async (baseUrl, limit, call) => {
  // `sendAllTo` keeps the path of each address, so the server has to listen under the path of the
  // base URL.
  const server = await startModelServer([], { path: new URL(baseUrl).pathname });
  sendAllTo(server);
  const called = { type: 'toolCall', id: 'toolu_01A', name: 'look', arguments: {} };
  const history = [
    {
      id: 'a',
      role: 'assistant',
      content: [called],
      metadata: { api: 'anthropic-messages', provider: 'anthropic', model: 'other' },
    },
    { id: 'out', role: 'tool-output', toolCallId: 'toolu_01A', toolName: 'look', content: {} },
  ] as never[];
  const messages = [...asked().messages, ...history];
  await ask(baseUrl, asked({ providerKind: 'other', maxTokens: 7, messages }));
  const [{ body }] = server.requests as [(typeof server.requests)[0]]; // it refuses unpaired calls
  expect(body).toMatchObject(limit);
  expect(body).not.toHaveProperty('store');
  // The tool's output is the last message, so the one before it holds the call.
  expect(body['messages'].at(-2).tool_calls).toMatchObject([call]);
});

const effort = { effort: 'medium' };
const bound = { block_binding: expect.any(Object) };

// `updates` is expected only where this model meets Anthropic's own host, with or without `/v1`;
// another model or host gets `summarized`. The binding is expected in the rows that set an effort.
test.each([
  ['claude-opus-5-5', 'https://api.anthropic.com', {}, { display: 'updates' }],
  ['claude-opus-5-5', 'https://api.anthropic.com/v1', effort, { display: 'updates', ...bound }],
  ['claude-opus-5', 'https://api.anthropic.com', effort, { display: 'summarized', ...bound }],
  ['claude-opus-5-5', 'https://other.example', effort, { display: 'summarized', ...bound }],
])('%s at %s with %o is asked for thoughts with %o', async (modelId, url, reasoning, thinking) => {
  const server = await startModelServer([
    ({ headers, body }) => {
      // Each of these fields needs its own beta header. If one is missing the server answers 400,
      // and the call doesn't end with `stop`.
      const needed = [
        ...(body['thinking'].display === 'updates' ? ['thinking-display-updates-2026-08-18'] : []),
        ...(body['thinking'].block_binding ? ['thinking-binding-controls-2026-08-01'] : []),
      ];
      const betas = String(headers['anthropic-beta']).split(',');
      const isTaken = needed.every((beta) => betas.includes(beta));
      return isTaken ? { text: 'Done.' } : { status: 400, body: 'Extra inputs are not permitted' };
    },
  ]);
  sendAllTo(server);
  const { message } = await ask(url, asked({ modelId, reasoning }));
  expect(message.stopReason).toBe('stop');
  expect(server.requests[0]!.body['thinking']).toEqual({ type: 'adaptive', ...thinking });
});

/** Has the server play all others. */
function sendAllTo(server: ModelServer): void {
  onTestFinished(server.close);
  // Held before the stub takes its place; otherwise the stub would call itself without end.
  const send = fetch;
  vi.stubGlobal('fetch', (address: string, init: RequestInit) =>
    send(server.url + new URL(address).pathname, init),
  );
  onTestFinished(() => void vi.unstubAllGlobals());
}
