import type { AssistantMessage, ImageContent, TextContent, Usage } from '@earendil-works/pi-ai';
import { agentToolNamed, toolNames } from '@zorlen/chat/contract';
import { isPersonsMessage } from '../../contract/whose-words.ts';
import { isSummary, userText, type ShownMessage } from './shown-message.ts';
import {
  summarizationPrompt,
  summarizationSystemPrompt,
  updateSummarizationPrompt,
} from './texts/summarization.ts';

/** Asks a model once, without tools. A failure is an answer too. */
export type CompleteOnce = (request: {
  readonly systemPrompt: string;
  readonly prompt: string;
  readonly maxTokens: number;
  readonly signal: AbortSignal;
}) => Promise<AssistantMessage>;

export interface SummaryRequest {
  readonly messages: readonly ShownMessage[];
  /** What an earlier summary said, which stood before them. */
  readonly previousSummary?: string | undefined;
  readonly complete: CompleteOnce;
  /** The most tokens that the model can answer with. */
  readonly maxTokens: number;
  readonly reserveTokens: number;
  /** How long the conversation may be. What is too long is cut. */
  readonly maxCharacters: number;
  readonly signal: AbortSignal;
}

/** A summary that the model didn't give. */
export class SummaryError extends Error {
  readonly answer: AssistantMessage;

  constructor(message: string, answer: AssistantMessage) {
    super(message);
    this.answer = answer;
  }
}

export async function summarizeCompaction({
  messages,
  previousSummary,
  complete,
  maxTokens,
  reserveTokens,
  maxCharacters,
  signal,
}: SummaryRequest): Promise<{ readonly summary: string; readonly usage: Usage }> {
  const sections = [
    `<conversation>\n${serializeMessages(messages, maxCharacters)}\n</conversation>`,
    ...(previousSummary === undefined
      ? [summarizationPrompt]
      : [`<previous-summary>\n${previousSummary}\n</previous-summary>`, updateSummarizationPrompt]),
  ];
  const answer = await complete({
    systemPrompt: summarizationSystemPrompt,
    prompt: sections.join('\n\n'),
    maxTokens: Math.min(Math.floor(0.8 * reserveTokens), maxTokens),
    signal,
  });
  const { stopReason, errorMessage, content, usage } = answer;
  if (stopReason === 'aborted') throw new DOMException('Compaction aborted', 'AbortError');
  if (stopReason !== 'stop') {
    const reason = errorMessage || `Compaction ended with ${stopReason}.`;
    throw new SummaryError(`Summarization failed: ${reason}`, answer);
  }
  const text = content.map((block) => (block.type === 'text' ? block.text : '')).join('');
  if (!text.trim()) return { summary: '', usage };
  const lists = fileLists(messages, previousSummary);
  return { summary: [text, lists].filter(Boolean).join('\n\n'), usage };
}

const MAX_RESULT_CHARACTERS = 2000; // the model can have whole results again
const MAX_WORDS_CHARACTERS = 20_000; // of one message

/**
 * The conversation as a text. Of one that is too long, the newest part is told, and before that what the person said:
 * wishes of the beginning still hold.
 */
export function serializeMessages(
  messages: readonly ShownMessage[],
  maxCharacters = Infinity,
): string {
  const parts = messages.flatMap((shown) => {
    const isWords = isPersonsMessage(shown.stored);
    return serialize(shown).map((text) => ({ text: withoutClosingTags(text), isWords }));
  });
  const told = new Set<object>();
  let left = maxCharacters;
  const tell = (part: (typeof parts)[number], least: number): boolean => {
    const after = left - part.text.length;
    if (after < least) return false;
    left = after;
    told.add(part);
    return true;
  };
  for (const part of parts.toReversed()) if (part.isWords) tell(part, maxCharacters / 2);
  for (const part of parts.toReversed()) if (!told.has(part) && !tell(part, 0)) break;
  const texts = parts.flatMap((part, place) => {
    if (told.has(part)) return [part.text];
    const isGap = place === 0 || told.has(parts[place - 1]!);
    return isGap ? ['[A part is left out.]'] : [];
  });
  return texts.join('\n\n');
}

function serialize({ message }: ShownMessage): string[] {
  switch (message.role) {
    case 'user': {
      const { content } = message;
      const text = typeof content === 'string' ? content : content.map(textOf).join('\n');
      return [`[User]: ${shortened(text, MAX_WORDS_CHARACTERS)}`];
    }
    case 'assistant':
      return message.content.flatMap((block) => {
        if (block.type === 'text') return [`[Assistant]: ${block.text}`];
        if (block.type !== 'toolCall') return [];
        const input = shortened(JSON.stringify(block.arguments), MAX_RESULT_CHARACTERS);
        return [`[Assistant calls ${block.name}]: ${input}`];
      });
    case 'toolResult': {
      const text = message.content.map(textOf).join('\n');
      const outcome = message.isError ? 'failed' : 'answered';
      return [`[${message.toolName} ${outcome}]: ${shortened(text, MAX_RESULT_CHARACTERS)}`];
    }
    default:
      return [];
  }
}

function textOf(block: TextContent | ImageContent): string {
  return block.type === 'text' ? block.text : '[picture]';
}

function shortened(text: string, characters: number): string {
  const more = text.length - characters;
  return more > 0 ? `${text.slice(0, characters)} [… ${more} more characters]` : text;
}

/** Files and people may write our tags too, and must not end the conversation early. */
function withoutClosingTags(text: string): string {
  return text.replaceAll(/<\/(?=conversation|previous-summary)/gi, String.raw`<\/`);
}

const readSection = 'read-files';
const modifiedSection = 'modified-files';

/** Which files the conversation was about, for a model that no longer sees it. */
export function fileLists(
  messages: readonly ShownMessage[],
  previousSummary: string | undefined,
): string {
  const read = new Set(pathsIn(previousSummary, readSection));
  const modified = new Set(pathsIn(previousSummary, modifiedSection));
  const done = new Set(
    messages.flatMap(({ message }) =>
      message.role === 'toolResult' && !message.isError ? message.toolCallId : [],
    ),
  );
  for (const { message } of messages) {
    if (message.role !== 'assistant') continue;
    for (const block of message.content) {
      if (block.type !== 'toolCall' || !done.has(block.id)) continue;
      const { effect, path: argument = '' } = agentToolNamed(block.name) ?? {};
      const path: unknown = block.arguments[argument];
      if (typeof path !== 'string') continue;
      if (block.name === toolNames.readFile) read.add(path);
      // A deleted file isn't there to be looked at again.
      if (effect === 'file' && block.name !== toolNames.deleteFile) modified.add(path);
    }
  }
  const sections = [
    section(readSection, read.difference(modified)),
    section(modifiedSection, modified),
  ];
  return sections.filter(Boolean).join('\n');
}

function pathsIn(summary = '', name: string): string[] {
  const start = summary.indexOf(`<${name}>\n`);
  const end = summary.indexOf(`\n</${name}>`, start);
  if (start < 0 || end < 0) return [];
  return summary.slice(start, end).split('\n').slice(1).filter(Boolean);
}

function section(name: string, paths: ReadonlySet<string>): string {
  return paths.size > 0 ? `<${name}>\n${[...paths].toSorted().join('\n')}\n</${name}>` : '';
}

const MAX_WISHES_CHARACTERS = 8000; // they stand in every further request

/** What the person said, for a history whose summary nobody could make. */
export function personsWords(messages: readonly ShownMessage[]): string {
  const words = messages.filter(({ stored }) => isPersonsMessage(stored)).map(userText);
  if (words.length === 0) return '';
  const share = Math.floor(MAX_WISHES_CHARACTERS / words.length);
  return ['The person said in them:', ...words.map((text) => shortened(text, share))].join('\n\n');
}

/** Stands in place of a summary that nobody could make. */
export function placeholderSummary(messages: readonly ShownMessage[]): string {
  const words = messages.filter((shown) => shown.message.role === 'user' && !isSummary(shown));
  const turns = Math.max(1, words.length);
  const count = (number: number, noun: string) => `${number} ${noun}${number === 1 ? '' : 's'}`;
  return `Compaction could not summarize ${count(messages.length, 'message')} spanning ${count(turns, 'turn')}. The project files are the source of truth for the current work.`;
}
