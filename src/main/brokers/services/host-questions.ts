import { CodedError } from '@zorlen/core';
import { hostQuestions, Questions } from '@zorlen/services-frames';
import type {
  HostAnswerFrame,
  HostQuestion,
  HostQuestionFrame,
  MainToServicesFrame,
  QuestionRow,
  ServicesToMainFrame,
} from '@zorlen/services-frames';

export type HostReply = Extract<ServicesToMainFrame, { readonly requestId: string }>;

type Asked<Kind extends HostQuestion> = Omit<HostQuestionFrame<Kind>, 'requestId'> & {
  readonly type: Kind;
};

/** The host hasn't answered in time, but may still work on it. */
export class LateAnswerError extends Error {}

/** Tells why the host's work on a question came to nothing. */
type Ending = (work: string) => Error;

/** What the main process asks the services host. `hostQuestions` lists it. */
export class HostQuestions {
  readonly #post: (frame: MainToServicesFrame) => void;
  readonly #questions = new Questions<HostReply, Ending>();
  readonly #counts = new Map<string, number>();

  constructor(post: (frame: MainToServicesFrame) => void) {
    this.#post = post;
  }

  /** The request id is counted unless it is given. */
  ask<Kind extends HostQuestion>(
    question: Asked<Kind>,
    boundMilliseconds: number,
    requestId = this.#nextId(question.type),
  ): Promise<HostAnswerFrame<Kind>> {
    const { late, work }: QuestionRow = hostQuestions[question.type];
    return this.#questions.ask({
      requestId,
      post: () => this.#post({ ...question, requestId } as unknown as MainToServicesFrame),
      read: (reply) => readReply(reply) as HostAnswerFrame<Kind>,
      end(ending) {
        if (work) throw ending(work);
        return undefined; // whoever asked waits for the end of the time
      },
      limit: { milliseconds: boundMilliseconds, onLate: () => new LateAnswerError(late) },
    });
  }

  answer(reply: HostReply): void {
    this.#questions.take(reply.requestId, reply);
  }

  /** The host has exited, and with it the work on some questions. */
  hostExited(): void {
    this.#questions.end((work) => new Error(`The desktop services host exited while ${work}.`));
  }

  dispose(): void {
    this.#questions.end(() => new Error('The desktop services broker was disposed.'));
  }

  #nextId(kind: HostQuestion): string {
    const { countedAs } = hostQuestions[kind];
    const count = (this.#counts.get(countedAs) ?? 0) + 1;
    this.#counts.set(countedAs, count);
    return `${countedAs}-${count}`;
  }
}

function readReply(reply: HostReply): HostReply {
  if (!('message' in reply)) return reply;
  throw 'code' in reply ? new CodedError(reply.code, reply.message) : new Error(reply.message);
}
