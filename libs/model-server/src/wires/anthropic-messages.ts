/*
 * Translates between the Anthropic Messages format and the neutral form that the rules work with.
 * `read` turns a request body into messages, and `write` streams a reply as server-sent events,
 * block by block. Both directions meet in `signatureOf`: thinking goes out with a signature made
 * from it, and `readMessage` throws when it comes back with another one.
 */
import { inputTextOf, piecesOf } from '../answers.ts';
import type { Body, Message } from '../model-request.ts';
import { filesOf, textOf, type Wire } from './wire.ts';

export const anthropicMessages: Wire = {
  name: 'anthropic-messages',
  path: '/v1/messages',
  read: ({ system, tools = [], messages }) => ({
    system: textOf(system, '\n'),
    tools: tools.map(({ name, description, input_schema: schema }: Body) => {
      return { name, description, schema };
    }),
    messages: messages.flatMap(readMessage),
  }),
  *write({ thinking, text, calls = [], stop }, { model, inputTokens, outputTokens, newId }) {
    const event = (type: string, fields: object) =>
      `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;
    let index = -1;
    // Blocks are numbered from 0 in the order they are written, so thinking, text and one call get
    // 0, 1 and 2. All events of a block read the shared `index`, so each block has to run to its
    // end before the next one starts.
    const block = function* (start: object, deltas: readonly object[]) {
      index += 1;
      yield event('content_block_start', { index, content_block: start });
      for (const delta of deltas) yield event('content_block_delta', { index, delta });
      yield event('content_block_stop', { index });
    };
    // The output count is only a placeholder at the start; the real one follows in
    // `message_delta`.
    const usage = { input_tokens: inputTokens, output_tokens: 1 };
    const message = { id: `msg_${newId()}`, type: 'message', role: 'assistant', model, usage };
    yield event('message_start', { message: { ...message, content: [], stop_reason: null } });
    if (thinking !== undefined) {
      const pieces = piecesOf(thinking).map((piece) => ({
        type: 'thinking_delta',
        thinking: piece,
      }));
      // The signature comes as the last delta, after all the thinking it belongs to.
      const signature = { type: 'signature_delta', signature: signatureOf(thinking) };
      yield* block({ type: 'thinking', thinking: '', signature: '' }, [...pieces, signature]);
    }
    if (text !== undefined) {
      const pieces = piecesOf(text).map((piece) => ({ type: 'text_delta', text: piece }));
      yield* block({ type: 'text', text: '' }, pieces);
    }
    for (const call of calls) {
      const start = {
        type: 'tool_use',
        id: call.id ?? `toolu_${newId()}`,
        name: call.name,
        input: {},
      };
      // The input travels as pieces of JSON text, which a client can parse only once they are
      // joined.
      const pieces = piecesOf(inputTextOf(call)).map((piece) => {
        return { type: 'input_json_delta', partial_json: piece };
      });
      yield* block(start, pieces);
    }
    // A stop outranks calls: a reply that is cut off reports `max_tokens` even if it has some.
    const reason = stop ? 'max_tokens' : calls.length > 0 ? 'tool_use' : 'end_turn';
    yield event('message_delta', {
      delta: { stop_reason: reason, stop_sequence: null },
      usage: { output_tokens: outputTokens },
    });
    yield event('message_stop', {});
  },
  tooLong: (tokens, contextWindow) =>
    `prompt is too long: ${tokens} tokens > ${contextWindow} maximum`,
  refuse: (message) => ({ type: 'error', error: { type: 'invalid_request_error', message } }),
};

function readMessage({ role, content }: Body): Message[] {
  const blocks: readonly Body[] = Array.isArray(content) ? content : [];
  if (role === 'assistant') {
    for (const { type, thinking, signature } of blocks) {
      if (type === 'thinking' && signature !== signatureOf(thinking)) {
        throw new Error('`thinking` blocks in an assistant message cannot be modified.');
      }
    }
    const calls = blocks.filter(({ type }) => type === 'tool_use');
    return [
      {
        role,
        text: textOf(content),
        calls: calls.map(({ id, name, input }) => ({ id, name, input })),
      },
    ];
  }
  const results = blocks.filter(({ type }) => type === 'tool_result');
  // This counts on the tool results standing first: with two results and then a text, the slice
  // from 2 leaves the text. When nothing is left, no user message is added.
  const said = Array.isArray(content) ? blocks.slice(results.length) : content;
  return [
    ...results.map((result): Message => {
      return { role: 'tool', callId: result.tool_use_id, text: textOf(result.content) };
    }),
    ...(said.length > 0
      ? [{ role: 'user', text: textOf(said), files: filesOf(said) } satisfies Message]
      : []),
  ];
}

/** A signature in place of the provider's own, with which it tells its thinking from others' words. */
function signatureOf(thinking: string): string {
  // It is computed from the length alone, so nothing has to be remembered between requests: "hmm"
  // gives `signed-3`.
  return `signed-${thinking.length}`;
}
