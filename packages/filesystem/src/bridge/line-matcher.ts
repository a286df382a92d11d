import { Worker } from 'node:worker_threads';
import { createSerialQueue, messageOf } from '@zorlen/core';
import { FileSystemError } from '../errors.ts';
import type { GrepMatch } from './calls.ts';
import type { MatchBounds } from './match-lines.ts';

/** Milliseconds; a busy machine takes long to start a thread. */
const matcherStartDeadline = 10_000;
/** Milliseconds for the matches of one file. Honest patterns take a few for the largest files. */
const grepMatchDeadline = 2000;

export type MatcherRequest =
  | { readonly type: 'compile'; readonly source: string; readonly flags: string }
  | ({
      readonly type: 'match';
      readonly id: number;
      readonly path: string;
      readonly text: string;
    } & MatchBounds);

export type MatcherAnswer =
  | { readonly type: 'ready' }
  | { readonly id: number; readonly matches: GrepMatch[] };

/** Where a grep's expression runs. It can be ended at any time, also in the middle of a match. */
export interface MatcherChannel {
  post(request: MatcherRequest): void;
  terminate(): void;
}

export interface MatcherEvents {
  onMessage(answer: MatcherAnswer): void;
  onError(error: unknown): void;
}

export type OpenMatcherChannel = (events: MatcherEvents) => MatcherChannel;

export interface LineMatcherOptions extends MatchBounds {
  readonly expression: RegExp;
  readonly openChannel?: OpenMatcherChannel | undefined;
}

export interface LineMatcher {
  match(path: string, text: string): Promise<GrepMatch[]>;
  close(): void;
}

/**
 * Runs an expression that comes from outside, where a runaway match holds up nobody: it costs its deadline and
 * one thread. After the first failure the matcher is of no more use.
 */
export async function boundedLineMatcher({
  expression,
  openChannel = openMatcherThread,
  ...bounds
}: LineMatcherOptions): Promise<LineMatcher> {
  const { source, flags } = expression;
  const conversation = new Conversation(openChannel);
  const inTurn = createSerialQueue();
  let lastId = -1;

  await conversation.ask(
    { type: 'compile', source, flags },
    (answer) => ('type' in answer ? answer : undefined),
    matcherStartDeadline,
    'The grep matcher did not start in time.',
  );
  return {
    match: (path, text) =>
      inTurn(() => {
        const id = ++lastId;
        return conversation.ask(
          { type: 'match', id, path, text, ...bounds },
          (answer) => ('id' in answer && answer.id === id ? answer.matches : undefined),
          grepMatchDeadline,
          `The grep pattern took longer than ${grepMatchDeadline} ms on ${path}; its matcher was stopped.`,
        );
      }),
    close: () => conversation.end(new FileSystemError('ECANCELED', 'The grep has ended.')),
  };
}

/** One question at a time to a matcher, which is ended when an answer takes too long. */
class Conversation {
  readonly #channel: MatcherChannel;
  #failure: Error | undefined;
  #onAnswer: ((answer: MatcherAnswer) => void) | undefined;
  #reject: ((failure: Error) => void) | undefined;

  constructor(openChannel: OpenMatcherChannel) {
    this.#channel = openChannel({
      onMessage: (answer) => this.#onAnswer?.(answer),
      onError: (error) =>
        this.end(new FileSystemError('EIO', `The grep matcher stopped: ${messageOf(error)}`)),
    });
  }

  async ask<Result>(
    request: MatcherRequest,
    read: (answer: MatcherAnswer) => Result | undefined,
    deadline: number,
    lateness: string,
  ): Promise<Result> {
    if (this.#failure) throw this.#failure;
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    const timer = setTimeout(() => this.end(new FileSystemError('ETIMEDOUT', lateness)), deadline);
    this.#reject = reject;
    this.#onAnswer = (answer) => {
      const result = read(answer);
      if (result !== undefined) resolve(result);
    };
    try {
      this.#channel.post(request);
      return await promise;
    } finally {
      clearTimeout(timer);
    }
  }

  end(failure: Error): void {
    if (this.#failure) return;
    this.#failure = failure;
    this.#channel.terminate();
    this.#reject?.(failure);
  }
}

/** Node.js runs the thread's file as it stands, like every other file of this package. */
function openMatcherThread({ onMessage, onError }: MatcherEvents): MatcherChannel {
  const thread = new Worker(new URL('grep-worker.ts', import.meta.url));
  thread.on('message', onMessage);
  thread.on('error', onError);
  return {
    post: (request) => thread.postMessage(request, []),
    terminate: () => void thread.terminate(),
  };
}
