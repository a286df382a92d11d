/*
 * Translates between the OpenAI Responses format and the neutral form that the rules work with. A
 * request here is a flat list of items, so `readItems` has to gather the neighbours that make up
 * one answer. In the other direction `write` streams each part of a reply as an item, and keeps
 * the finished items in `output` because the last event repeats them all.
 */
import { inputTextOf, piecesOf } from '../answers.ts';
import { readJson, type Body, type Message } from '../model-request.ts';
import { filesOf, textOf, type Wire } from './wire.ts';

export const openAiResponses: Wire = {
  name: 'openai-responses',
  path: '/v1/responses',
  read: ({ input, tools = [] }) => ({
    system: input
      .filter(isInstruction)
      .map(({ content }: Body) => textOf(content))
      .join('\n'),
    tools: tools.map(({ name, description, parameters: schema }: Body) => {
      return { name, description, schema };
    }),
    messages: readItems(input.filter((item: Body) => !isInstruction(item))),
  }),
  *write({ thinking, text, calls = [], stop }, { model, inputTokens, outputTokens, newId }) {
    const response = { id: `resp_${newId()}`, object: 'response', model };
    const output: object[] = [];
    let sequence = -1;
    // Events are numbered from 0 across the whole reply. The number is taken when the text is
    // built, so an event has to be yielded in the order it was made.
    const event = (type: string, fields: object) => {
      sequence += 1;
      const data = JSON.stringify({ type, sequence_number: sequence, ...fields });
      return `event: ${type}\ndata: ${data}\n\n`;
    };
    // Writes one item: its bare start, its text in pieces, then its finished form. The place is
    // read before the push, so the first item gets 0; swapping the two lines would shift all
    // places by one.
    const item = function* (start: object, done: object, name: string, pieces: readonly string[]) {
      const place = { output_index: output.length };
      output.push(done);
      yield event('response.output_item.added', { ...place, item: start });
      for (const delta of pieces) yield event(`response.${name}.delta`, { ...place, delta });
      yield event('response.output_item.done', { ...place, item: done });
    };
    yield event('response.created', { response: { ...response, status: 'in_progress' } });
    if (thinking !== undefined) {
      const start = { type: 'reasoning', id: `rs_${newId()}`, summary: [] };
      const summary = [{ type: 'summary_text', text: thinking }];
      const done = { ...start, summary, encrypted_content: 'sealed' };
      yield* item(start, done, 'reasoning_summary_text', piecesOf(thinking));
    }
    if (text !== undefined) {
      const start = { type: 'message', id: `msg_${newId()}`, role: 'assistant', content: [] };
      const content = [{ type: 'output_text', text, annotations: [] }];
      const done = { ...start, status: 'completed', content };
      yield* item(start, done, 'output_text', piecesOf(text));
    }
    for (const call of calls) {
      // One new id serves both fields, so `fc_` and `call_` end alike unless the call brings its
      // own id.
      const id = newId();
      const start = { type: 'function_call', id: `fc_${id}`, call_id: call.id ?? `call_${id}` };
      const done = { ...start, name: call.name, arguments: inputTextOf(call), status: 'completed' };
      // The begun item already names the call but has empty arguments, as the deltas bring them.
      const begun = { ...done, arguments: '', status: 'in_progress' };
      yield* item(begun, done, 'function_call_arguments', piecesOf(done.arguments));
    }
    const usage = {
      input_tokens: inputTokens,
      output_tokens: outputTokens,
      total_tokens: inputTokens + outputTokens,
    };
    // The status also names the closing event: `response.incomplete` after a stop, otherwise
    // `response.completed`.
    const end = stop
      ? { status: 'incomplete', incomplete_details: { reason: 'max_output_tokens' } }
      : { status: 'completed' };
    yield event(`response.${end.status}`, { response: { ...response, ...end, output, usage } });
  },
  tooLong: () =>
    'Your input exceeds the context window of this model. Please adjust your input and try again.',
  refuse: (message) => ({ error: { type: 'invalid_request_error', message, code: null } }),
};

function isInstruction({ role }: Body): boolean {
  return role === 'system' || role === 'developer';
}

/** Text and calls of one answer stand in the list one after the other. */
function readItems(items: readonly Body[]): Message[] {
  const messages: Message[] = [];
  for (const item of items) {
    if (item.type === 'function_call_output') {
      messages.push({ role: 'tool', callId: item.call_id, text: textOf(item.output) });
    } else if (item.role === 'user') {
      messages.push({ role: 'user', text: textOf(item.content), files: filesOf(item.content) });
    } else {
      // An item that is neither a tool result nor the user's joins the assistant message right
      // before it. A text "Hi" followed by two calls becomes one message with that text and both
      // calls; a tool result in between starts a new one.
      const last = messages.at(-1);
      const answer =
        last?.role === 'assistant' ? last : { role: 'assistant' as const, text: '', calls: [] };
      // The last message is taken out because a merged one is pushed in its place below; otherwise
      // the answer would stand there twice.
      if (last === answer) messages.pop();
      // `false` marks an item that isn't a call, and so adds only its text.
      const input = item.type === 'function_call' && readJson(item.arguments);
      const calls = input === false ? [] : [{ id: item.call_id, name: item.name, input }];
      messages.push({
        role: 'assistant',
        text: answer.text + textOf(item.content),
        calls: [...answer.calls, ...calls],
      });
    }
  }
  return messages;
}
