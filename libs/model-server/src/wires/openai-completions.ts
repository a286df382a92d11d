/*
 * Translates between the OpenAI Chat Completions format and the neutral form that the rules work
 * with. `read` takes the instructions out of the message list and maps the rest one to one, while
 * `write` streams a reply as chunks that share one id. `unknownFieldOf` stands apart from both: it
 * checks a body against the fields that stricter providers accept.
 */
import { inputTextOf, piecesOf } from '../answers.ts';
import { readJson, type Body, type Message } from '../model-request.ts';
import { filesOf, textOf, type Wire } from './wire.ts';

export const openAiCompletions: Wire = {
  name: 'openai-completions',
  path: '/v1/chat/completions',
  read: ({ messages, tools = [] }) => ({
    system: messages
      .filter(isInstruction)
      .map(({ content }: Body) => textOf(content))
      .join('\n'),
    tools: tools.map(({ function: tool }: Body) => {
      return { name: tool.name, description: tool.description, schema: tool.parameters };
    }),
    messages: messages.filter((message: Body) => !isInstruction(message)).map(readMessage),
  }),
  *write({ thinking, text, calls = [], stop }, { model, inputTokens, outputTokens, newId }) {
    // Built once for each reply, so that all its chunks carry the same id and a client can tell
    // that they belong together.
    const shared = {
      id: `chatcmpl-${newId()}`,
      object: 'chat.completion.chunk',
      created: 0,
      model,
    };
    const event = (fields: object) => `data: ${JSON.stringify({ ...shared, ...fields })}\n\n`;
    // The reason stays null until the last chunk with a choice, which is how a client knows that
    // more is to come.
    const chunk = (delta: object, reason: string | null = null) =>
      event({ choices: [{ index: 0, delta, finish_reason: reason }] });
    yield chunk({ role: 'assistant', content: '' });
    for (const piece of piecesOf(thinking ?? '')) yield chunk({ reasoning_content: piece });
    for (const piece of piecesOf(text ?? '')) yield chunk({ content: piece });
    for (const [index, call] of calls.entries()) {
      const id = call.id ?? `call_${newId()}`;
      // Only this first chunk of a call has its id and name. The pieces of the arguments that
      // follow are matched to it by `index` alone, so the index has to stay the same for the whole
      // call.
      const start = {
        index,
        id,
        type: 'function',
        function: { name: call.name, arguments: '' },
        ...(call.signature && {
          extra_content: { google: { thought_signature: call.signature } },
        }),
      };
      yield chunk({ tool_calls: [start] });
      for (const piece of piecesOf(inputTextOf(call))) {
        yield chunk({ tool_calls: [{ index, function: { arguments: piece } }] });
      }
    }
    // A given `stop` is passed on as the reason itself and outranks the calls.
    yield chunk({}, stop ?? (calls.length > 0 ? 'tool_calls' : 'stop'));
    const usage = { prompt_tokens: inputTokens, completion_tokens: outputTokens };
    // The usage has a chunk of its own after the finish reason, with an empty list of choices.
    yield event({
      choices: [],
      usage: { ...usage, total_tokens: inputTokens + outputTokens },
    });
    // This end mark isn't JSON, so it can't go through `event`.
    yield 'data: [DONE]\n\n';
  },
  tooLong: (tokens, contextWindow) =>
    `This model's maximum context length is ${contextWindow} tokens. However, your messages resulted in ${tokens} tokens.`,
  refuse: (message) => ({ error: { type: 'invalid_request_error', message, code: null } }),
};

/** What Google and Mistral both know of a request, by their documentation. */
const knownFields = new Set(
  `model messages tools tool_choice parallel_tool_calls response_format reasoning_effort stream stream_options
  max_tokens max_completion_tokens temperature top_p stop n presence_penalty frequency_penalty`.split(
    /\s+/,
  ),
);
const knownOfMessages = new Set(['role', 'content', 'name', 'tool_calls', 'tool_call_id']);

/** The first field that a provider without it would refuse. */
export function unknownFieldOf(body: Body): string | undefined {
  // Fields of the body are checked before those of its messages, so an extra field at the top is
  // named even if a message has one too.
  return (
    Object.keys(body).find((name) => !knownFields.has(name)) ??
    body['messages'].flatMap(Object.keys).find((name: string) => !knownOfMessages.has(name))
  );
}

function isInstruction({ role }: Body): boolean {
  return role === 'system' || role === 'developer';
}

function readMessage({
  role,
  content,
  tool_calls: calls = [],
  tool_call_id: callId,
}: Body): Message {
  // Roles other than `tool` and `user` are read as the assistant's, so the instructions have to be
  // filtered out beforehand.
  if (role === 'tool') return { role, callId, text: textOf(content) };
  if (role === 'user') return { role, text: textOf(content), files: filesOf(content) };
  return {
    role: 'assistant',
    text: textOf(content),
    calls: calls.map((call: Body) => {
      return { id: call.id, name: call.function.name, input: readJson(call.function.arguments) };
    }),
  };
}
