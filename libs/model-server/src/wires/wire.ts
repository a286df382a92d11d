import type { Reply } from '../answers.ts';
import type { Body, ModelRequest } from '../model-request.ts';

/** One provider's form of requests and answers. */
export interface Wire {
  readonly name: string;
  readonly path: string;
  read(body: Body): Omit<ModelRequest, 'wire' | 'headers' | 'body' | 'model'>;
  /** The events of an answer, each as the provider writes it. */
  write(reply: Reply, answering: Answering): Iterable<string>;
  /** The body of a refusal, in the provider's words. */
  refuse(message: string): object;
  /** What it says of a request that doesn't fit its model. */
  tooLong(tokens: number, contextWindow: number): string;
}

export interface Answering {
  readonly model: string;
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly newId: () => string;
}

/** Texts of a content that is a text or a list of blocks. */
export function textOf(content: unknown, separator = ''): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .map((block: Body) => (typeof block.text === 'string' ? block.text : ''))
    .filter(Boolean)
    .join(separator);
}

export function filesOf(content: unknown): number {
  if (!Array.isArray(content)) return 0;
  return content.filter((block: Body) => typeof block.text !== 'string').length;
}
