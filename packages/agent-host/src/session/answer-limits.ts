import type { AssistantMessage, AssistantMessageEvent } from '@earendil-works/pi-ai';
import { CodedError } from '@zorlen/core';

const MAX_PARTS = 500; // texts, thoughts and calls; good answers have some dozens
const MAX_LEVELS = 200; // of lists and records within each other, in the input of a call

/**
 * Ends answers that no model means. Each part costs everybody who follows the chat, and a deep input whoever reads it,
 * so that a few megabytes could keep the whole application busy for minutes.
 */
export class AnswerLimits {
  /** The inputs that are being written, by the places of their calls. */
  readonly #inputs = new Map<number, InputText>();
  #tooDeep: number | undefined;
  /** How many parts can be kept. */
  #parts = MAX_PARTS;

  check(event: AssistantMessageEvent): void {
    if (!('contentIndex' in event)) return;
    const { contentIndex, partial } = event;
    // What has come is often far ahead of what is told of it.
    if (contentIndex >= MAX_PARTS || partial.content.length > MAX_PARTS) {
      const told = event.type.endsWith('_start') ? contentIndex : contentIndex + 1;
      this.#parts = Math.min(told, MAX_PARTS); // nobody knows of the others
      throw unusable(
        `The model began more than ${MAX_PARTS} texts and calls of tools in one answer`,
      );
    }
    const isTooDeep =
      event.type === 'toolcall_delta'
        ? this.#inputs.getOrInsertComputed(contentIndex, () => new InputText()).read(event.delta) >
          MAX_LEVELS
        : event.type === 'toolcall_end' && isDeeper(event.toolCall.arguments, MAX_LEVELS);
    if (!isTooDeep) return;
    this.#tooDeep = contentIndex;
    throw unusable(`The model nested the input of a tool deeper than ${MAX_LEVELS} levels`);
  }

  /** What can be kept of an answer that ends here. */
  withoutUnusable(content: AssistantMessage['content']): AssistantMessage['content'] {
    return content
      .slice(0, this.#parts)
      .map((part, index) =>
        index === this.#tooDeep && part.type === 'toolCall' ? { ...part, arguments: {} } : part,
      );
  }
}

function unusable(reason: string): CodedError {
  const message = `${reason}, so Qiv ended it. Try again, or choose another model.`;
  return new CodedError('MODEL_ANSWER_UNUSABLE', message);
}

/** JSON that comes in pieces. */
class InputText {
  #levels = 0;
  #isInText = false;
  #isEscaped = false;

  /** Returns how deep it got within this piece. */
  read(piece: string): number {
    let deepest = this.#levels;
    for (const character of piece) {
      if (this.#isEscaped) this.#isEscaped = false;
      else if (this.#isInText && character === '\\') this.#isEscaped = true;
      else if (character === '"') this.#isInText = !this.#isInText;
      else if (!this.#isInText && (character === '{' || character === '[')) {
        this.#levels += 1;
        deepest = Math.max(deepest, this.#levels);
      } else if (!this.#isInText && (character === '}' || character === ']')) this.#levels -= 1;
    }
    return deepest;
  }
}

function isDeeper(value: unknown, levels: number): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((member) => isDeeper(member, levels - 1));
}
