import { messageOf } from '@zorlen/core';
import { FileSystemError } from '../../../errors.ts';
import type { GrepMatch } from '../../calls.ts';
import type { MatchBounds } from './match-lines.ts';
import { openMatcherThread } from './matcher-thread.ts';

/** Milliseconds; a very busy machine takes long to start a thread. */
const matcherStartDeadline = 60_000;
/** Milliseconds for the matches of one file. Honest patterns take a few. */
const grepMatchDeadline = 5000;
/** Milliseconds of computing that are granted after that: on a busy machine the matcher may have waited itself. */
const grepMatchGrace = 500;
const graceCheckInterval = 250; // milliseconds

export type MatcherRequest =
  | { readonly type: 'compile'; readonly source: string; readonly flags: string }
  | ({
      readonly type: 'match';
      readonly id: number;
      readonly path: string;
      readonly text: string;
    } & MatchBounds);

export type MatcherAnswer = { readonly type: 'ready' } | MatchAnswer;

interface MatchAnswer {
  readonly id: number;
  readonly matches: GrepMatch[];
}

/** Where a grep's expression runs. */
export interface MatcherChannel {
  post(requests: readonly MatcherRequest[]): void;
  /** Milliseconds for which the matcher has had a processor until now. */
  computingTime(): Promise<number>;
  /** Ends the matcher at once, also in the middle of a match. */
  terminate(): void;
  /** Lets other searches have the matcher. Nothing is asked of it here any more. */
  release(): void;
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
  expression: { source, flags },
  openChannel = openMatcherThread,
  ...bounds
}: LineMatcherOptions): Promise<LineMatcher> {
  const matcher = new Matcher(openChannel);
  await matcher.ask('ready', {
    request: { type: 'compile', source, flags },
    deadline: matcherStartDeadline,
    lateness: 'The grep matcher did not start in time.',
  });
  let nextId = 0;
  return {
    async match(path, text) {
      const id = nextId++;
      const answer = await matcher.ask(id, {
        request: { type: 'match', id, path, text, ...bounds },
        deadline: grepMatchDeadline,
        lateness: `The grep pattern took longer than ${grepMatchDeadline} ms on ${path}; its matcher was stopped.`,
      });
      return (answer as MatchAnswer).matches;
    },
    close: () => matcher.close(),
  };
}

interface Question {
  readonly request: MatcherRequest;
  readonly deadline: number;
  /** What is wrong when the answer takes longer. */
  readonly lateness: string;
}

/**
 * Works on one question at a time, in the order they were asked. The next ones are sent ahead, and those that
 * are asked together in one message: waiting for each answer, or waking the thread for each question, takes
 * longer than most matches.
 */
class Matcher {
  readonly #channel: MatcherChannel;
  readonly #waiting = new Map<number | 'ready', Question & PromiseWithResolvers<MatcherAnswer>>();
  #unsent: MatcherRequest[] = [];
  #clock: NodeJS.Timeout | undefined;
  #failure: Error | undefined;

  constructor(openChannel: OpenMatcherChannel) {
    this.#channel = openChannel({
      onMessage: (answer) => this.#settle(answer),
      onError: (error) =>
        this.#end(new FileSystemError('EIO', `The grep matcher stopped: ${messageOf(error)}`)),
    });
  }

  async ask(id: number | 'ready', question: Question): Promise<MatcherAnswer> {
    if (this.#failure) throw this.#failure;
    const answer = Promise.withResolvers<MatcherAnswer>();
    this.#waiting.set(id, { ...question, ...answer });
    this.#send(question.request);
    if (this.#waiting.size === 1) this.#startClock();
    return answer.promise;
  }

  #send(request: MatcherRequest): void {
    this.#unsent.push(request);
    if (this.#unsent.length > 1) return;
    queueMicrotask(() => this.#channel.post(this.#unsent.splice(0)));
  }

  close(): void {
    const ended = new FileSystemError('ECANCELED', 'The grep has ended.');
    if (this.#waiting.size > 0) return this.#end(ended);
    if (!this.#failure) this.#channel.release();
    this.#failure ??= ended;
  }

  #end(failure: Error): void {
    if (this.#failure) return;
    this.#failure = failure;
    clearTimeout(this.#clock);
    this.#channel.terminate();
    for (const { reject } of this.#waiting.values()) reject(failure);
  }

  #settle(answer: MatcherAnswer): void {
    const id = 'id' in answer ? answer.id : answer.type;
    this.#waiting.get(id)?.resolve(answer);
    this.#waiting.delete(id);
    this.#startClock();
  }

  /** Only the first question is being worked on. */
  #startClock(): void {
    clearTimeout(this.#clock);
    const [first] = this.#waiting.values();
    if (!first || this.#failure) return;
    this.#clock = setTimeout(() => {
      // This thread may have been held up itself, with the answer waiting to be heard.
      setImmediate(() => {
        if (first.request.type === 'match') void this.#grantGrace(first);
        else this.#giveUp(first);
      });
    }, first.deadline);
  }

  async #grantGrace(question: Question, limit = Infinity): Promise<void> {
    const computed = await this.#channel.computingTime().catch(() => Infinity); // it has ended
    if (computed >= limit) return this.#giveUp(question);
    if (this.#failure || !this.#isFirst(question)) return;
    const nextLimit = Math.min(limit, computed + grepMatchGrace);
    this.#clock = setTimeout(() => void this.#grantGrace(question, nextLimit), graceCheckInterval);
  }

  #giveUp(question: Question): void {
    if (this.#isFirst(question)) this.#end(new FileSystemError('ETIMEDOUT', question.lateness));
  }

  #isFirst(question: Question): boolean {
    const [first] = this.#waiting.values();
    return first === question;
  }
}
