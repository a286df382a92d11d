/*
 * Keeps the displayed state of one procedure and the question that may be open in it. Each change
 * builds a new view and passes through one method that stores it and then notifies. Asking waits
 * on a promise that is settled by a person's answer or by the end of the procedure, whichever
 * comes first. Once it has succeeded or failed, later calls leave the view as it is.
 */
import type { MachineActivity } from '@zorlen/runtime/machines';

type Prompt = NonNullable<MachineActivity['awaiting']>;
export type Answers = Prompt['answers'];

export interface ActivityFacts {
  readonly activityId: string;
  readonly kind: 'tool-change' | 'probing' | 'homing';
  readonly label: string;
  readonly componentId: string;
  readonly runId?: string;
  readonly operationId?: string;
  readonly steps: readonly (readonly [label: string, actor: 'machine' | 'person'])[];
}

/** A procedure that the machine and a person carry out in turns, as it is shown. */
export class GrblActivity {
  /**
   * Replaced as a whole and not changed in place, so a view handed out earlier stays as it was.
   */
  view: MachineActivity;
  readonly #notify: () => void;
  readonly #answered = new Set<string>();
  #promptCount = 0;
  /**
   * Settles the open question's promise; set only until an answer or the end takes it.
   */
  #answer: ((answer: string) => void) | undefined;

  constructor({ steps, ...facts }: ActivityFacts, notify: () => void) {
    this.#notify = notify;
    this.view = {
      ...facts,
      state: 'in-progress',
      steps: steps.map(([label, actor], index) => ({
        id: `step-${index + 1}`,
        label,
        actor,
        state: index === 0 ? 'active' : 'todo',
      })),
      cancel: { componentId: 'controller', action: 'interaction.respond' },
    };
  }

  /** Its machine and its person aren't done yet. Once that is over, it may send nothing more. */
  get isBusy(): boolean {
    return this.view.state === 'in-progress' || this.view.state === 'needs-person';
  }

  get isWaiting(): boolean {
    return this.#answer !== undefined;
  }

  /**
   * Marks the active step done and the one after it active. The state follows that next step's
   * actor: before a person's step it is 'needs-person', otherwise 'in-progress'. Reaching the last
   * step's end doesn't finish the procedure; that takes a call to finish.
   */
  advance(): void {
    if (!this.isBusy) return;
    const active = this.view.steps.findIndex(({ state }) => state === 'active');
    const steps = this.view.steps.map((step, index) => {
      if (index === active) return { ...step, state: 'done' as const };
      return index === active + 1 ? { ...step, state: 'active' as const } : step;
    });
    const isPersonsTurn = steps[active + 1]?.actor === 'person';
    this.#show({ ...this.view, steps, state: isPersonsTurn ? 'needs-person' : 'in-progress' });
  }

  /** Gives the id of the person's answer; "cancel" when the procedure ended meanwhile. */
  async ask(label: string, answers: Answers): Promise<string> {
    if (!this.isBusy) return 'cancel';
    this.#promptCount += 1;
    const awaiting: Prompt = {
      kind: 'confirmation',
      promptId: `${this.view.activityId}-prompt-${this.#promptCount}`,
      label,
      answers,
      effects: ['motion'],
      safety: { authority: 'person', attended: true, interlocks: [] },
    };
    const { promise, resolve } = Promise.withResolvers<string>();
    // Stored before the view is shown, so that a listener answering from within the notification
    // is heard.
    this.#answer = resolve;
    this.#show({ ...this.view, awaiting, state: 'needs-person' });
    const answer = await promise;
    // The procedure may have ended during the wait. Going on would put 'in-progress' over its
    // final state.
    if (!this.isBusy) return 'cancel';
    const { awaiting: _answered, ...view } = this.view;
    this.#show({ ...view, state: 'in-progress' });
    return answer;
  }

  /** Takes an answer; false when the prompt isn't asked, or doesn't offer it. */
  respond(promptId: string, answer: string): boolean {
    const { awaiting } = this.view;
    const isOffered =
      awaiting?.promptId === promptId && awaiting.answers.some(({ id }) => id === answer);
    // The view shows the prompt until ask resumes, which is after respond has returned. A second
    // answer in between finds no resolver and is refused.
    if (!this.#answer || !isOffered || this.#answered.has(promptId)) return false;
    this.#answered.add(promptId);
    this.#takeAnswer(answer);
    return true;
  }

  /** Ends it. The first reason is kept. */
  finish(state: 'succeeded' | 'failed', message?: string): void {
    if (!this.isBusy) return;
    const { awaiting: _open, ...view } = this.view;
    // Success counts the remaining steps as done; failure marks them skipped, the active one
    // included. Steps already done stay so.
    const left = state === 'succeeded' ? 'done' : 'skipped';
    this.#show({
      ...view,
      state,
      steps: view.steps.map((step) => (step.state === 'done' ? step : { ...step, state: left })),
      ...(message !== undefined && { message }),
    });
    // Releases a pending ask, which then gives 'cancel'; without an open question it does nothing.
    this.#takeAnswer('cancel');
  }

  #takeAnswer(answer: string): void {
    // Cleared before the call, so a resolver is used once at most.
    const take = this.#answer;
    this.#answer = undefined;
    take?.(answer);
  }

  #show(view: MachineActivity): void {
    this.view = view;
    this.#notify();
  }
}
