import { after, CodedError } from '@zorlen/core';
import type { MainToServicesFrame, ServicesToMainFrame } from '@zorlen/services-frames';

type ToHost<Type> = Extract<MainToServicesFrame, { readonly type: Type }>;
type FromHost<Type> = Extract<ServicesToMainFrame, { readonly type: Type }>;

/** What the main process asks the services host, and how it is answered. */
interface Answers {
  'machines-streaming': FromHost<'machines-streaming-answered'>;
  'terminal-sessions': FromHost<'terminal-sessions-answered'>;
  'agent-host-release': FromHost<'agent-host-released'>;
  'machine-binding-complete': FromHost<'machine-binding-completed'>;
  permissions: FromHost<'permissions-answered'>;
}

export type Question<Kind extends keyof Answers = keyof Answers> = Omit<
  ToHost<Kind>,
  'requestId'
> & { readonly type: Kind };

export type HostAnswer =
  | Answers[keyof Answers]
  | FromHost<
      'agent-host-release-failed' | 'machine-binding-complete-failed' | 'permissions-failed'
    >;

interface QuestionKind {
  /** Its requests are counted under this name. */
  readonly id: string;
  /** What happened when no answer came in time. */
  readonly late: string;
  /** What the host was doing for it. Without it, whoever asked waits for the end of the time. */
  readonly work?: string;
}

const kinds: { readonly [Kind in keyof Answers]: QuestionKind } = {
  'machines-streaming': {
    id: 'machines-streaming',
    late: 'The desktop machine host did not say whether a program is streaming.',
  },
  'terminal-sessions': {
    id: 'terminal-sessions',
    late: 'The desktop shell service did not say whether a Terminal is running.',
  },
  'agent-host-release': {
    id: 'agent-host-release',
    late: 'The desktop agent host release timed out.',
    work: 'releasing a project',
  },
  'machine-binding-complete': {
    id: 'machine-binding',
    late: 'The desktop machine binding timed out.',
    work: 'binding a machine',
  },
  permissions: {
    id: 'permissions',
    late: 'The desktop services host did not answer the permission request.',
    work: 'answering a permission request',
  },
};

interface Pending {
  readonly work: string | undefined;
  resolve(answer: HostAnswer): void;
  reject(error: Error): void;
}

/** Questions to the services host that wait for their answers. Each is settled once, and in time. */
export class HostQuestions {
  readonly #post: (frame: MainToServicesFrame) => void;
  readonly #pending = new Map<string, Pending>();
  readonly #counts = new Map<string, number>();

  constructor(post: (frame: MainToServicesFrame) => void) {
    this.#post = post;
  }

  /** The request id is counted unless it is given. */
  async ask<Kind extends keyof Answers>(
    question: Question<Kind>,
    boundMilliseconds: number,
    requestId = this.#nextId(question.type),
  ): Promise<Answers[Kind]> {
    const { late, work } = kinds[question.type];
    const { promise, resolve, reject } = Promise.withResolvers<HostAnswer>();
    this.#pending.set(requestId, { work, resolve, reject });
    const cancelTimer = after(boundMilliseconds, () => reject(new Error(late)));
    try {
      this.#post({ ...question, requestId } as unknown as MainToServicesFrame);
      return (await promise) as Answers[Kind];
    } finally {
      cancelTimer();
      this.#pending.delete(requestId);
    }
  }

  answer(frame: HostAnswer): void {
    const pending = this.#pending.get(frame.requestId);
    if (!('message' in frame)) pending?.resolve(frame);
    else if ('code' in frame) pending?.reject(new CodedError(frame.code, frame.message));
    else pending?.reject(new Error(frame.message));
  }

  /** The host has exited, and with it the work on some questions. */
  hostExited(): void {
    for (const { work, reject } of this.#pending.values()) {
      if (work) reject(new Error(`The desktop services host exited while ${work}.`));
    }
  }

  dispose(): void {
    for (const { work, reject } of this.#pending.values()) {
      if (work) reject(new Error('The desktop services broker was disposed.'));
    }
  }

  #nextId(kind: keyof Answers): string {
    const { id } = kinds[kind];
    const count = (this.#counts.get(id) ?? 0) + 1;
    this.#counts.set(id, count);
    return `${id}-${count}`;
  }
}
