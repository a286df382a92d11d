// What the servers of many makers send, written after their documentation, and what becomes of it: what the person
// reads, and what the next request says of it.

import type { Rule } from '@zorlen/model-server';
import { describe, expect, test, vi } from 'vitest';
import { wordsOfFailure } from '../../../../client/src/chat/failure-words.ts';
import { failureAmong } from '../contract/failure-diagnostic.ts';
import { asked, startGateway } from '../gateway/fixtures/ask.ts';
import { hurriedClock } from './fixtures/hurried-clock.ts';
import { openAgent } from './fixtures/open-agent.ts';

/**
 * One server-sent event. The empty line at its end is what closes it, and the name is written only
 * for the formats that use one.
 */
const event = (data: object, name?: string) =>
  `${name ? `event: ${name}\n` : ''}data: ${JSON.stringify(data)}\n\n`;
const done = 'data: [DONE]\n\n';

/**
 * A chunk in the form of chat completions. The fields in "more" stand beside the choices, which is
 * where some servers put an error.
 */
const chunk = (delta: object, finish_reason: string | null = null, more = {}) =>
  event({ id: 'c', model: 'm', choices: [{ index: 0, delta, finish_reason }], ...more });
/**
 * One chunk for each delta, without an end. A stream made of this alone counts as broken off,
 * which the last of the refusals relies on.
 */
const chat = (...deltas: readonly object[]) => deltas.map((delta) => chunk(delta)).join('');
/**
 * The reason comes in a chunk with an empty delta, then the usage, if given, with no choices, and
 * the closing line last.
 */
const ended = (reason: string, usage?: object) =>
  chunk({}, reason) + (usage ? event({ id: 'c', choices: [], usage }) : '') + done;

/**
 * One piece of a tool call. JSON.stringify drops what is undefined, so a piece without id and name
 * carries only its number and more input. An object as input is sent as an object and not as text,
 * which some cases need.
 */
const part = (
  index: number | undefined,
  id: string | undefined,
  name?: string,
  input: string | object = '',
) => ({
  tool_calls: [{ index, id, type: 'function', function: { name, arguments: input } }],
});
/**
 * The arguments of a call as JSON text, {"targetFile":"a"} for "a".
 */
const reads = (file: string) => JSON.stringify({ targetFile: file });

/**
 * Each event is named after its own type, as in Anthropic's streams.
 */
const anthropic = (...events: readonly ({ readonly type: string } & object)[]) =>
  events.map((data) => event(data, data.type)).join('');
/**
 * Opens an answer in Anthropic's form. The cases add blocks, or go straight to the end.
 */
const begun = {
  type: 'message_start',
  message: { id: 'm', model: 'm', content: [], usage: { input_tokens: 5, output_tokens: 1 } },
};

/**
 * One stream and what has to come of it. Fields that are left out are not checked, apart from the
 * files: without them the next request may hold no tool results.
 */
interface Row {
  readonly name: string;
  /**
   * Without a kind, the stream is in the form of chat completions and is served as "local".
   */
  readonly kind?: 'anthropic' | 'openai' | 'vertexai';
  readonly stream: string;
  /** What the person reads: the answer, or why there is none. */
  readonly tells?: string | RegExp;
  /** The files that the agent read. */
  readonly files?: readonly string[];
  /** What the next request says of the answer. */
  readonly next?: object;
}

/**
 * The calls as the next request has to repeat them. Ids are left out, since servers send empty or
 * repeated ones. The arguments have to be text, even where they came as an object.
 */
const called = (...files: readonly string[]) => ({
  tool_calls: files.map((file) => ({
    function: { name: 'read_file', arguments: reads(file) },
  })),
});

/**
 * Servers number and name their calls in different ways. In all of these cases a piece with a
 * function name begins a call, and one without goes on with a call, whatever the ids say. The
 * first case cuts the input of "a" after nine characters, into {"targetF and ile":"a"}, and puts
 * the whole input of "b" between the halves, so there the number has to decide where a piece
 * belongs.
 */
const answers: readonly Row[] = [
  {
    name: 'calls at once, each in pieces',
    stream:
      chat(
        part(0, 'x', 'read_file'),
        part(1, 'y', 'read_file'),
        part(0, undefined, undefined, reads('a').slice(0, 9)),
        part(1, undefined, undefined, reads('b')),
        part(0, undefined, undefined, reads('a').slice(9)),
      ) + ended('tool_calls'),
    files: ['a', 'b'],
    next: called('a', 'b'),
  },
  {
    name: 'calls that all have the number 0',
    stream:
      chat(part(0, 'x', 'read_file', reads('a')), part(0, 'y', 'read_file', reads('b'))) +
      ended('tool_calls'),
    files: ['a', 'b'],
    next: called('a', 'b'),
  },
  {
    name: 'calls without ids and with one number',
    stream:
      chat(part(0, '', 'read_file', reads('a')), part(0, '', 'read_file', reads('b'))) +
      ended('tool_calls'),
    files: ['a', 'b'],
    next: called('a', 'b'),
  },
  {
    name: 'calls that all have one id, and their input as it is',
    stream:
      chat(
        part(0, 'call', 'read_file', reads('a')),
        part(1, 'call', 'read_file', { targetFile: 'b' }),
        part(1, 'call', 'read_file', reads('a')),
      ) + ended('tool_use'),
    files: ['a', 'b', 'a'],
    next: called('a', 'b', 'a'),
  },
  {
    name: 'a call with another id for each piece',
    stream:
      chat(
        part(0, 'x', 'read_file', '{"targetFile"'),
        part(0, 'y', undefined, ':"a'),
        part(0, 'z', undefined, '"}'),
      ) + ended('tool_calls'),
    files: ['a'],
    next: called('a'),
  },
  {
    name: 'a call that is signed, by a gateway before Google',
    stream:
      chat({
        tool_calls: [
          {
            ...part(0, 'x', 'read_file', reads('a')).tool_calls[0],
            extra_content: { google: { thought_signature: 'signed' } },
          },
        ],
      }) + ended('tool_calls'),
    files: ['a'],
    next: { tool_calls: [{ extra_content: { google: { thought_signature: 'signed' } } }] },
  },
  {
    name: 'thoughts and texts as parts',
    stream:
      chat(
        { role: 'assistant', content: '' },
        { content: [{ type: 'thinking', thinking: [{ type: 'text', text: 'Well' }] }] },
        { content: [{ type: 'text', text: 'A pl' }] },
        { content: 'ate.' },
      ) + ended('end_turn'),
    tells: 'A plate.',
    next: { role: 'assistant', content: 'A plate.', reasoning_content: undefined },
  },
  {
    name: 'thoughts of their own field',
    stream: chat({ reasoning_content: 'Well' }, { content: 'A plate.' }) + ended('stop'),
    tells: 'A plate.',
    next: { content: 'A plate.', reasoning_content: 'Well' },
  },
  {
    name: 'a refusal of the model',
    stream: chat({ refusal: 'I can’t ' }, { refusal: 'do that.' }) + ended('stop'),
    tells: 'I can’t do that.',
    next: { content: 'I can’t do that.' },
  },
  {
    name: 'an end that Anthropic has no such word for',
    kind: 'anthropic',
    stream: anthropic(
      begun,
      { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } } as never,
      { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'A' } } as never,
      { type: 'content_block_stop', index: 0 } as never,
      { type: 'message_delta', delta: { stop_reason: 'stop' }, usage: {} } as never,
      { type: 'message_stop' },
    ),
    tells: 'A',
  },
];

// Three places where servers report the same number of cached tokens. All three have to be
// understood.
test.each([
  { prompt_tokens_details: { cached_tokens: 40 } },
  { prompt_cache_hit_tokens: 40 },
  { cached_tokens: 40 },
])('cached tokens are told apart in %j', async (cached) => {
  const usage = { prompt_tokens: 50, completion_tokens: 2, total_tokens: 52, ...cached };
  const stream = chat({ content: 'Yes.' }) + ended('stop', usage);
  // Asks the gateway directly, as the usage can be read from its message without an agent.
  const { ask } = await startGateway(() => ({ stream }));
  const { message } = await ask(asked({ providerKind: 'local' }));
  // The 50 prompt tokens include the 40 from the cache, so 10 are left as input. Counting both in
  // full would charge the cached ones twice.
  expect(message.usage).toMatchObject({ input: 10, cacheRead: 40, output: 2 });
});

/**
 * Streams that carry an error or a filter, in the forms of several servers. Where the run fails,
 * "tells" is the client's wording and not the raw message. Two cases expect "Done." instead,
 * because the agent asks again and gets an answer. The last of them holds the text of an error
 * inside ordinary content: it must not be read as one, and is only an answer without its end.
 */
const refusals: readonly Row[] = [
  {
    name: 'missing credit, by OpenAI',
    stream: event({
      error: {
        message: 'You exceeded your current quota.',
        type: 'insufficient_quota',
        code: 'insufficient_quota',
      },
    }),
    tells: /no credit left.*You exceeded your current quota/,
  },
  {
    name: 'missing credit, by OpenAI’s responses',
    kind: 'openai',
    stream: event(
      { type: 'error', code: 'insufficient_quota', message: 'Check your plan.', param: null },
      'error',
    ),
    tells: /no credit left.*Check your plan/,
  },
  {
    name: 'missing credit, by OpenRouter',
    stream:
      ': PROCESSING\n\n' +
      chunk({ content: '' }, 'error', { error: { code: 402, message: 'Insufficient credits' } }),
    tells: /no credit left.*Insufficient credits/,
  },
  {
    name: 'what a gateway was told by the server behind it',
    stream: chunk({ content: '' }, 'error', {
      error: {
        code: 400,
        message: 'Provider returned error',
        metadata: { raw: '{"error":{"message":"Unknown tool"}}' },
      },
    }),
    tells: 'Provider returned error: Unknown tool.',
  },
  {
    name: 'a policy of Anthropic',
    kind: 'anthropic',
    stream: anthropic(
      begun,
      {
        type: 'message_delta',
        delta: {
          stop_reason: 'refusal',
          stop_details: { type: 'refusal', explanation: 'This looks like a weapon.' },
        },
        usage: { output_tokens: 1 },
      } as never,
      { type: 'message_stop' },
    ),
    tells: /holds this answer back: This looks like a weapon\.$/,
  },
  {
    name: 'a filter of another server in Anthropic’s form',
    kind: 'anthropic',
    stream: anthropic(
      begun,
      { type: 'message_delta', delta: { stop_reason: 'content_filter' }, usage: {} } as never,
      { type: 'message_stop' },
    ),
    tells: /holds this answer back\. Say it in other words/,
  },
  {
    name: 'an error by the name of an end, in Anthropic’s form',
    kind: 'anthropic',
    stream: anthropic(
      begun,
      { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } } as never,
      { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'A' } } as never,
      { type: 'content_block_stop', index: 0 } as never,
      { type: 'message_delta', delta: { stop_reason: 'network_error' }, usage: {} } as never,
      { type: 'message_stop' },
    ),
    tells: 'Done.', // after the agent has asked once more
  },
  {
    name: 'an error of Anthropic',
    kind: 'anthropic',
    stream:
      anthropic(begun) +
      event({ type: 'error', error: { type: 'api_error', message: 'Internal error' } }, 'error'),
    tells: 'The model’s server can’t answer now. It says: “Internal error.”',
  },
  {
    name: 'a broken template, by LM Studio',
    stream: event({ error: { message: 'Error rendering prompt with jinja template' } }, 'error'),
    tells: 'Error rendering prompt with jinja template.',
  },
  {
    name: 'a text alone, by LM Studio',
    stream: event({ error: 'The model has crashed' }, 'error'),
    tells: 'The model has crashed.',
  },
  {
    name: 'an error without a stream',
    stream: JSON.stringify({ error: { message: 'No such template', code: 400 } }, null, 1),
    tells: 'No such template.',
  },
  {
    name: 'a failed response',
    kind: 'openai',
    stream: event({
      type: 'response.failed',
      response: { status: 'failed', error: { code: 'server_error', message: 'Try again' } },
    }),
    tells: 'The model’s server can’t answer now. It says: “Try again.”',
  },
  {
    name: 'a filter',
    stream: chat({ content: 'A' }) + ended('content_filter'),
    tells: /holds this answer back\. Say it in other words/,
  },
  {
    name: 'a filter of responses',
    kind: 'openai',
    stream: event({
      type: 'response.incomplete',
      response: { status: 'incomplete', incomplete_details: { reason: 'content_filter' } },
    }),
    tells: /holds this answer back\. Say it in other words/,
  },
  {
    name: 'no error, but half an answer that quotes one',
    stream: chat({ content: 'An answer about "error": {"code": 402}' }),
    tells: 'Done.', // after the agent has gone on
  },
];

/**
 * Undefined leaves the stream whole. Seven bytes cut through lines and JSON, and can cut through a
 * character such as ’, which takes three bytes in UTF-8, so the reader has to join bytes before it
 * decodes them.
 */
const pieces = [undefined, 7]; // bytes

// Each stream of both tables goes through the two tests below: once as it is, in both sizes of
// pieces, and once cut short.
describe.each([...answers, ...refusals])('$name', ({ kind = 'local', stream, ...expected }) => {
  test.each(pieces)('is understood in pieces of %s bytes', async (pieceBytes) => {
    // Only the opening request has a single message. Later ones hold more, so they fall through to
    // the rule that says "Done."
    const first: Rule = ({ messages }) =>
      messages.length === 1 ? { stream, pieceBytes } : undefined;
    // Each file holds its own name in capitals, which lets the check at the end tell whose content
    // a result has.
    const agent = await openAgent({
      rules: [first, () => ({ text: 'Done.' })],
      files: { a: 'A', b: 'B' },
      providerKind: kind,
      clock: hurriedClock().clock,
    });
    await agent.say('run', 'Go');
    const end = await agent.ended('run');
    if (expected.tells !== undefined) {
      // The detail if the run has failed, otherwise false. The check of the type comes first
      // because only a lifecycle event has a state.
      const failure = end.type === 'run.lifecycle' && end.state === 'failed' && end.detail;
      // A failure is put into the words that the client shows. Otherwise the last message counts,
      // which is "Done." where the agent had to ask again.
      const told = failure ? wordsOfFailure(failure as never) : textOf(await agent.history());
      if (typeof expected.tells === 'string') expect(told).toBe(expected.tells);
      else expect(told).toMatch(expected.tells);
    }
    if (!expected.next) return;
    // Where files were read, the turn has already sent the answer back along with the results.
    // Without a call the turn ends after one request, so a second one is needed to see how the
    // answer is repeated.
    if (!expected.files) {
      await agent.say('next', 'Go on');
      await agent.ended('next');
    }
    const { messages } = agent.server.requests.at(-1)!.body;
    // The first message of the assistant is the answer under test.
    const answer = messages.find(({ role }: any) => role === 'assistant');
    // toMatchObject wants an expected key to be present even if its value is undefined. The
    // default puts it there, so a case can demand that no thoughts are sent back.
    expect({ reasoning_content: undefined, ...answer }).toMatchObject(expected.next);
    const results = messages.filter(({ role }: any) => role === 'tool');
    // One result for each call, so a call that was split in two or lost shows up here.
    expect(results).toHaveLength(expected.files?.length ?? 0);
    for (const [index, file] of expected.files?.entries() ?? []) {
      // The results have to stand in the order of the calls: for "a", "b", "a" they hold A, B, A.
      expect(results[index].content).toContain(file.toUpperCase());
    }
  });

  test('has broken off when it ends in the middle', async () => {
    vi.spyOn(console, 'error').mockReturnValue(); // the client prints the piece that it can't read
    // Usually falls inside an event, so the last piece can't be read as JSON.
    const middle = Math.floor(stream.length / 2);
    // The second cut comes right after a whole event, where nothing is garbled and only the
    // missing end gives it away.
    const afterEvent = stream.lastIndexOf('\n\n', middle) + 2;
    // Without an empty line before the middle, lastIndexOf gives -1 and the sum is 1. Such a
    // stream has no whole event to cut after, so only the middle is tried.
    for (const end of afterEvent > 1 ? [middle, afterEvent] : [middle]) {
      const { ask } = await startGateway(() => ({ stream: stream.slice(0, end) }));
      const { message } = await ask(asked({ providerKind: kind }));
      // Both cuts have to give the same code, also for streams that would have told of an error:
      // half of one must not pass for a complete answer.
      expect(failureAmong(message.diagnostics)?.code).toBe('MALFORMED_RESPONSE');
    }
  });
});

/**
 * Joins the text parts of the last message and skips the others, so thoughts don't count as what
 * the person reads. The history must not be empty.
 */
function textOf(history: readonly { readonly content?: unknown }[]): string {
  const parts = history.at(-1)!.content as readonly {
    readonly type: string;
    readonly text: string;
  }[];
  return parts.flatMap(({ type, text }) => (type === 'text' ? [text] : [])).join('');
}
