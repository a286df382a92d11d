// Servers that speak chat completions each do it a little differently. Their client knows the form of OpenAI, so the
// pieces of an answer are brought into that form before it reads them.

import type { AssistantMessageEvent } from '@earendil-works/pi-ai';
import { getOwn, isPlainRecord, sha256Hex, type PlainRecord } from '@zorlen/core';

/** Makes the reader of one answer. It changes each piece in place. */
export function mendChatCompletions() {
  const calls = new CallNumbers();
  let hasThoughtParts = false;
  let saidWhy = false;
  let endsWithUsage = false;
  return {
    /** Whether the answer that was read until now came to its end. Not every server says why it ends. */
    get isWhole(): boolean {
      return saidWhy || endsWithUsage;
    },
    read(chunk: unknown): void {
      endsWithUsage = isUsageAlone(chunk);
      for (const delta of deltasIn(chunk)) {
        if (Array.isArray(delta.tool_calls)) {
          for (const call of delta.tool_calls.filter(isPlainRecord)) calls.number(call);
        }
        if (Array.isArray(delta.content)) {
          hasThoughtParts ||= delta.content.some(isThought);
          Object.assign(delta, textsOfParts(delta.content));
        }
        if (typeof delta.refusal === 'string')
          delta.content = textOf(delta.content) + delta.refusal;
      }
      for (const choice of choicesIn(chunk)) {
        const end = textOf(choice.finish_reason).toLowerCase();
        choice.finish_reason = getOwn(ends, end) ?? choice.finish_reason;
        saidWhy ||= Boolean(choice.finish_reason);
      }
    },
    /** Thoughts that came as parts are refused in the other form, in which the client would send them back. */
    keep(event: AssistantMessageEvent): void {
      if (!hasThoughtParts || event.type !== 'thinking_end') return;
      const block = event.partial.content[event.contentIndex];
      if (block?.type === 'thinking') delete block.thinkingSignature;
    },
  };
}

interface NumberedCall {
  readonly number: number;
  input: string;
}

/** Some servers number all calls of an answer alike, and their inputs would be joined. */
class CallNumbers {
  readonly #ids = new Set<unknown>();
  /** By the number and the id that the server gave. */
  readonly #byId = new Map<string, NumberedCall>();
  /** The latest call under each number that the server gave. */
  readonly #latest = new Map<unknown, NumberedCall>();
  #count = 0;

  number(piece: PlainRecord): void {
    const { id, index } = piece;
    const called = isPlainRecord(piece.function) ? piece.function : {};
    // Some servers send the input itself in place of its text.
    if (isPlainRecord(called.arguments)) called.arguments = JSON.stringify(called.arguments);
    const input = textOf(called.arguments);
    const latest = this.#latest.get(index);
    const key = JSON.stringify([index, id]);
    const known = id ? this.#byId.get(key) : undefined;
    const before = known ?? latest;
    // Some servers send another id with each piece, but then only the first one has a name. Others send the same id or
    // none with all calls.
    const isOther = !known && id ? true : input !== '' && isWhole(before?.input);
    const isNew = !before || (Boolean(called.name) && isOther);
    const call = isNew ? { number: this.#count++, input: '' } : before;
    call.input += input;
    this.#latest.set(index, call);
    if (id) this.#byId.set(key, call);
    if (isNew && this.#ids.has(id)) piece.id = `${textOf(id)}-${call.number}`; // the client would join them
    if (id) this.#ids.add(id);
    piece.index = call.number;
  }
}

function isWhole(input = ''): boolean {
  if (!input.endsWith('}')) return false; // sooner told, since some servers name the tool with each piece
  try {
    JSON.parse(input);
    return true;
  } catch {
    return false;
  }
}

/** What servers call the end of a whole answer. Their client takes other words for a failure. */
const ends: Readonly<Record<string, string>> = {
  stop: 'stop',
  end_turn: 'stop',
  eos: 'stop',
  eos_token: 'stop',
  stop_sequence: 'stop',
  tool_calls: 'tool_calls',
  tool_use: 'tool_calls',
  length: 'length',
  max_tokens: 'length',
  model_length: 'length',
};

function isUsageAlone(chunk: unknown): boolean {
  return isPlainRecord(chunk) && isPlainRecord(chunk.usage) && choicesIn(chunk).length === 0;
}

function choicesIn(chunk: unknown): PlainRecord[] {
  const choices = isPlainRecord(chunk) && Array.isArray(chunk.choices) ? chunk.choices : [];
  return choices.filter(isPlainRecord);
}

function deltasIn(chunk: unknown): PlainRecord[] {
  return choicesIn(chunk)
    .map(({ delta }) => delta)
    .filter(isPlainRecord);
}

const isThought = (part: unknown) => isPlainRecord(part) && part.type === 'thinking';

/** Some models answer with a list of texts and thoughts. */
function textsOfParts(parts: readonly unknown[]): PlainRecord {
  const thoughts = parts.filter(isThought).map(wordsOf).join('');
  const content = parts
    .filter((part) => !isThought(part))
    .map(wordsOf)
    .join('');
  return { content, ...(thoughts && { reasoning_content: thoughts }) };
}

function wordsOf(part: unknown): string {
  if (!isPlainRecord(part)) return textOf(part);
  const { thinking, text } = part;
  return Array.isArray(thinking) ? thinking.map(wordsOf).join('') : textOf(thinking ?? text);
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

const MISTRAL_ID = /^[a-zA-Z0-9]{9}$/;

/** Mistral refuses the ids of calls that other models made before it was chosen. Changes a request in place. */
export function shortenCallIds(payload: unknown): void {
  const shorten = (record: PlainRecord, key: string) => {
    const id = record[key];
    if (typeof id === 'string' && !MISTRAL_ID.test(id))
      record[key] = sha256Hex(Buffer.from(id)).slice(0, 9);
  };
  for (const message of messagesIn(payload)) {
    shorten(message, 'tool_call_id');
    const calls = Array.isArray(message.tool_calls) ? message.tool_calls : [];
    for (const call of calls.filter(isPlainRecord)) shorten(call, 'id');
  }
}

/**
 * Lets the person and the model speak by turns: joins what either says in a row, and has the model say a word before
 * the person goes on after the result of a tool. Changes a request in place.
 */
export function takeTurns(payload: unknown): void {
  const turns: PlainRecord[] = [];
  for (const message of callsOneByOne(messagesIn(payload))) {
    const last = turns.at(-1);
    const goesOn = message.role === last?.role && !last?.tool_calls;
    if (goesOn && (message.role === 'user' || message.role === 'assistant')) {
      turns[turns.length - 1] = { ...message, content: joined(last!.content, message.content) };
      continue;
    }
    if (message.role === 'user' && last?.role === 'tool') {
      turns.push({ role: 'assistant', content: 'I have the result.' });
    }
    turns.push(message);
  }
  if (isPlainRecord(payload) && turns.length > 0) Object.assign(payload, { messages: turns });
}

/** Puts the result of each call right behind it, as if the model had waited for it. */
function callsOneByOne(messages: readonly PlainRecord[]): PlainRecord[] {
  const results = Map.groupBy(messages, ({ tool_call_id: id }) => id);
  return messages.flatMap((message) => {
    if (message.role === 'tool') return [];
    const calls = Array.isArray(message.tool_calls) ? message.tool_calls.filter(isPlainRecord) : [];
    if (calls.length === 0) return [message];
    return calls.flatMap((call, index) => [
      { ...message, ...(index > 0 && { content: null }), tool_calls: [call] },
      ...(results.get(call.id) ?? []),
    ]);
  });
}

function joined(one: unknown, other: unknown): unknown {
  if (!Array.isArray(one) && !Array.isArray(other)) {
    return [one, other].filter(Boolean).join('\n\n');
  }
  return [one, other].flatMap((content: unknown): unknown =>
    typeof content === 'string' ? { type: 'text', text: content } : (content ?? []),
  );
}

function messagesIn(payload: unknown): PlainRecord[] {
  const messages =
    isPlainRecord(payload) && Array.isArray(payload.messages) ? payload.messages : [];
  return messages.filter(isPlainRecord);
}
