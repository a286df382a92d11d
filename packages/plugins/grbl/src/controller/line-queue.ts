import { costOf, GrblCharacterCounter } from '../protocol/flow.ts';
import type { GrblReply, GrblStatus } from '../protocol/lines.ts';

export interface SentLine {
  /** Settles once the line is written, or never will be. */
  readonly sent: Promise<void>;
  readonly reply: Promise<GrblReply>;
}

interface WaitingLine {
  readonly line: string;
  readonly sent: () => void;
  readonly reply: (reply: GrblReply) => void;
}

const REPORTS_UNTIL_LOST = 10; // two seconds, in which an idle controller answers any line

/** Lines on their way to the controller, in order, and never more than its buffer takes. */
export class LineQueue {
  readonly counter = new GrblCharacterCounter();
  readonly #write: (text: string) => void;
  #waiting: WaitingLine[] = [];
  #inFlight: WaitingLine[] = [];
  #reportsWithoutAnswer = 0;

  constructor(write: (text: string) => void) {
    this.#write = write;
  }

  transmit(line: string): SentLine {
    const sent = Promise.withResolvers<void>();
    const reply = Promise.withResolvers<GrblReply>();
    const refusal = refusalOf(line, this.counter.capacity);
    if (refusal) {
      sent.resolve();
      reply.resolve(refusal);
    } else {
      this.#waiting.push({ line, sent: sent.resolve, reply: reply.resolve });
      this.#pump();
    }
    return { sent: sent.promise, reply: reply.promise };
  }

  /** The controller answered its oldest line. */
  answer(reply: GrblReply): void {
    this.counter.acknowledged();
    this.#inFlight.shift()?.reply(reply);
    this.#pump();
  }

  /** Answers the lines that were written, and will get no answer any more. */
  discardInFlight(type: 'reset' | 'closed'): void {
    const unanswered = this.#inFlight;
    this.#inFlight = [];
    this.counter.clear();
    for (const { reply } of unanswered) reply({ type });
  }

  /** Noise can swallow an answer. The controller is idle then, with an empty buffer, and a line still waits. */
  follow(status: GrblStatus): void {
    this.counter.learn(status);
    const isDone = status.state === 'Idle' && status.buffer?.bytes === this.counter.capacity;
    this.#reportsWithoutAnswer =
      isDone && this.#awaitsQuickAnswer ? this.#reportsWithoutAnswer + 1 : 0;
    if (this.#reportsWithoutAnswer < REPORTS_UNTIL_LOST) return;
    this.#reportsWithoutAnswer = 0;
    this.discardInFlight('reset');
    this.#pump(); // the lines behind it go on
  }

  discard(type: 'reset' | 'closed'): void {
    const waiting = this.#waiting;
    this.#waiting = [];
    this.discardInFlight(type);
    for (const { sent, reply } of waiting) {
      sent();
      reply({ type });
    }
  }

  /** A line waits for its answer that the controller gives at once, unlike that of a dwell. */
  get #awaitsQuickAnswer(): boolean {
    const lines = this.#inFlight.map(({ line }) => line);
    return lines.length > 0 && !lines.some((line) => line !== 'G4P0' && /G0?4(?!\d)/.test(line));
  }

  #pump(): void {
    let text = '';
    let count = 0;
    const written: (() => void)[] = [];
    for (const waiting of this.#waiting) {
      const { line, sent } = waiting;
      if (!this.counter.fits(line)) break;
      this.counter.sent(line);
      this.#inFlight.push(waiting);
      text += `${line}\n`;
      written.push(sent);
      count += 1;
    }
    if (count === 0) return;
    this.#waiting.splice(0, count);
    this.#write(text);
    for (const sent of written) sent();
  }
}

/**
 * What the controller would say of a line that must not be sent: one that never fits would hold up all
 * others, and "!", "~", "?" and everything beyond ASCII would act as commands in the middle of it.
 */
function refusalOf(line: string, capacity: number): GrblReply | undefined {
  if (costOf(line) > capacity) return { type: 'error', code: 11 };
  return /^[\x20-\x7e]*$/.test(line) && !/[!?~]/.test(line)
    ? undefined
    : { type: 'error', code: 1 };
}
