// A chat may come from somebody else, and so may each of its rows. Some of what it keeps only models are told: the
// host's reminders, what stands in front of a turn, and how a model has thought. That counts where it was written on
// this computer, which its signature tells.

import { createHmac } from 'node:crypto';
import { isPlainRecord, type JsonObject, type PlainRecord } from '@zorlen/core';
import type { History } from '../contract/history.ts';
import type { AssistantBlock, AssistantMessage, ProviderMessage } from '../contract/messages.ts';
import type { RowBody } from '../contract/rows.ts';
import { shownContentOf } from '../contract/shown-messages.ts';
import { callsOf } from '../contract/tool-calls.ts';
import { isHostReminder } from '../contract/whose-words.ts';
import type { IsOwnContext } from './turn-context.ts';

const SIGNATURE_LENGTH = 22; // characters, which are 128 bits

export class OwnWords {
  readonly #secret: string;
  readonly #chatId: string;
  /** Looks at each message and context once, since chats are laid out anew for each call of a model. */
  readonly #told = new WeakMap<ProviderMessage, ProviderMessage | undefined>();
  readonly #contexts = new WeakMap<JsonObject, boolean>();

  /** The secret stays on this computer. */
  constructor(secret: string, chatId: string) {
    this.#secret = secret;
    this.#chatId = chatId;
  }

  /** The row with a signature on what only models are told. Earlier versions pass over it. */
  signed(body: RowBody): RowBody {
    switch (body.type) {
      case 'message.appended':
        return { ...body, message: this.#signedMessage(body.message) };
      case 'message.envelope-replaced':
        return { ...body, replacement: this.#signedMessage(body.replacement) };
      case 'safeguard.recorded':
        return body.message
          ? { ...body, message: this.#signedMessage(body.message) as typeof body.message }
          : body;
      case 'turn.history-projection-committed': {
        const signature = this.#signatureOf(body.message.id, body.context);
        return { ...body, context: { ...body.context, signature } };
      }
      default:
        return body;
    }
  }

  /** Whether this computer has put the context in front of the turn with this message. */
  readonly isOwnContext: IsOwnContext = (turnId, context) =>
    this.#contexts.getOrInsertComputed(context, () => {
      const { signature, ...signed } = context;
      return signature === this.#signatureOf(turnId, signed);
    });

  /** The history as a model may be told it: without what the chat's window doesn't show, unless it's from here. */
  toldOf(history: History): History {
    const answered = new Map<string, ProviderMessage>();
    const calls = new Set<string>();
    for (const message of history) {
      for (const { toolCallId } of callsOf(message)) calls.add(toolCallId);
      if (message.role === 'tool-output') answered.set(message.toolCallId, message);
    }
    return history.flatMap((message) => {
      // A call stands in the chat with its last result, and a result without a call doesn't.
      const isHidden =
        message.role === 'tool-output' &&
        (answered.get(message.toolCallId) !== message || !calls.has(message.toolCallId));
      if (isHidden) return [];
      return this.#told.getOrInsertComputed(message, () => this.#toldFormOf(message)) ?? [];
    });
  }

  #toldFormOf(message: ProviderMessage): ProviderMessage | undefined {
    if (isHostReminder(message)) return this.#isOwn(message) ? message : undefined;
    if (message.role === 'user') {
      const content = shownContentOf(message);
      return content === message.content ? message : { ...message, content };
    }
    if (message.role !== 'assistant' || this.#isOwn(message)) return message;
    return { ...message, content: message.content.flatMap(shownPartOf) };
  }

  #isOwn(message: ProviderMessage): boolean {
    return message.metadata?.['signature'] === this.#signatureOfMessage(message);
  }

  #signedMessage(message: ProviderMessage): ProviderMessage {
    if (message.role !== 'assistant' && !isHostReminder(message)) return message;
    const signature = this.#signatureOfMessage(message);
    return { ...message, metadata: { ...message.metadata, signature } } as ProviderMessage;
  }

  #signatureOfMessage({ id, role, content, metadata }: ProviderMessage): string {
    return this.#signatureOf(id, [role, content, metadata?.qivInternal]);
  }

  #signatureOf(id: string, signed: unknown): string {
    const text = JSON.stringify([this.#chatId, id, signed]);
    const digest = createHmac('sha256', this.#secret).update(text).digest('base64url');
    return digest.slice(0, SIGNATURE_LENGTH);
  }
}

/** What people see of a block of an answer, and the signature with which its provider knows its own thoughts again. */
function shownPartOf(block: AssistantBlock): readonly AssistantMessage['content'][number][] {
  switch (block.type) {
    case 'text': {
      const { type, text, textSignature } = block;
      return [{ type, text, ...(isSealed(textSignature, '') && { textSignature }) }];
    }
    case 'thinking': {
      const { type, thinking, redacted, thinkingSignature } = block;
      const isKept = isSealed(thinkingSignature, thinking);
      if (redacted && !isKept) return [];
      return [
        { type, thinking, ...(redacted && { redacted }), ...(isKept && { thinkingSignature }) },
      ];
    }
    case 'toolCall': {
      const { type, id, name, arguments: input, thoughtSignature } = block;
      const isKept = isSealed(thoughtSignature, '');
      return [{ type, id, name, arguments: input, ...(isKept && { thoughtSignature }) }];
    }
    default:
      return []; // of a newer version
  }
}

/**
 * Whether a signature has no words beyond those that are shown. Some providers keep a whole record there, which is sent
 * to them as it stands, and which could as well hold instructions.
 */
function isSealed(signature: unknown, shown: string): signature is string {
  if (typeof signature !== 'string') return false;
  if (!/^[[{]/.test(signature)) return isWordless(signature);
  try {
    const items = [JSON.parse(signature) as unknown].flat();
    return items.every((item) => isPlainRecord(item) && isThought(item) && isShown(item, shown));
  } catch {
    return false;
  }
}

const isWordless = (text: string): boolean => !/\s/.test(text);

const thoughtFields: ReadonlySet<string> = new Set([
  'v',
  'id',
  'phase',
  'field',
  'reasoning_opaque',
]);

function isThought(item: PlainRecord): boolean {
  if (item.type !== undefined) return String(item.type).startsWith('reasoning');
  return Object.keys(item).every((name) => thoughtFields.has(name));
}

function isShown(value: unknown, shown: string): boolean {
  if (typeof value === 'string') return isWordless(value) || shown.includes(value);
  if (typeof value !== 'object' || value === null) return true;
  return Object.values(value).every((member) => isShown(member, shown));
}
