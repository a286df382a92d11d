import { canonicalJson } from '@zorlen/core';
import type { DecisionDetails, ProjectDecisions, TurnKey } from '@zorlen/types';
import type { AnsweredApproval, AskedApproval } from '../contract/approvals.ts';
import type { ApprovalResolution } from '../contract/turn-engine.ts';

/** One question of a run. */
interface ApprovalNote extends DecisionDetails {
  readonly chatId: string;
  readonly runId: string;
  readonly asked: AskedApproval;
  /** Absent until the person has answered. */
  readonly resolution?: ApprovalResolution;
}

export type AnsweredNote = ApprovalNote & Required<Pick<ApprovalNote, 'resolution'>>;

type Run = Pick<TurnKey, 'chatId' | 'runId'>;

const kind = 'approval';

/**
 * What tools have asked on this computer, and what the person answered here. The rows of a chat tell of both, too, but
 * they lie in the project's folder, so anybody may have written them.
 */
export class ApprovalNotes {
  readonly #decisions: ProjectDecisions;

  constructor(decisions: ProjectDecisions) {
    this.#decisions = decisions;
  }

  /** Has to settle before the person can see the question. */
  async noteQuestion({ chatId, runId }: Run, asked: AskedApproval): Promise<void> {
    // Only the last run of a chat can go on, so nobody will ask for the answers of those before it.
    for (const [interruptId, note] of await this.#all()) {
      if (note.chatId !== chatId || note.runId === runId) continue;
      await this.#decisions.take(kind, interruptId);
    }
    await this.#record({ chatId, runId, asked });
  }

  /** Returns nothing when this computer didn't ask, or asked something else than the chat has shown. */
  async noteAnswer({ asked, resolution }: AnsweredApproval): Promise<AnsweredNote | undefined> {
    const note = (await this.#decisions.find(kind, asked.interruptId)) as ApprovalNote | undefined;
    if (!note || !resolution || canonicalJson(note.asked) !== canonicalJson(asked)) {
      return undefined;
    }
    const answered = { ...note, resolution };
    await this.#record(answered);
    return answered;
  }

  /** Returns the run's last answer to a question with the key, and forgets it, so that no other call gets it. */
  async takeAnswer({ chatId, runId }: Run, key: string): Promise<AnsweredNote | undefined> {
    const answers = Array.from(await this.#all()).filter(([, { asked, resolution, ...run }]) => {
      return run.chatId === chatId && run.runId === runId && asked.key === key && resolution;
    });
    for (const [interruptId] of answers.toReversed()) {
      const taken = await this.#decisions.take(kind, interruptId);
      if (taken) return taken as AnsweredNote;
    }
    return undefined;
  }

  /** Gives the test whether the person has given an answer in the chat on this computer, to this very question. */
  async answersOf(chatId: string): Promise<(answered: AnsweredApproval) => boolean> {
    const notes = await this.#all();
    return ({ asked, outcome }) => {
      const note = notes.get(asked.interruptId);
      return (
        note?.chatId === chatId &&
        note.resolution?.outcome === outcome &&
        canonicalJson(note.asked) === canonicalJson(asked)
      );
    };
  }

  giveBack(answer: AnsweredNote): Promise<void> {
    return this.#record(answer);
  }

  async #all(): Promise<ReadonlyMap<string, ApprovalNote>> {
    return (await this.#decisions.list(kind)) as ReadonlyMap<string, ApprovalNote>;
  }

  #record(note: ApprovalNote): Promise<void> {
    return this.#decisions.record(kind, note.asked.interruptId, note);
  }
}
