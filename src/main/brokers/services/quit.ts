/*
 * Carries out what `decide` decides: it keeps the state, takes events and turns effects into
 * frames, the host's end or answers. A request to quiesce or recover becomes an event with a fresh
 * id and a timer, and its promise settles when an answer effect with that id comes.
 */
import { after, randomUuid } from '@zorlen/core';
import type { MainToServicesFrame } from '@zorlen/services-frames';
import { admitsConnections, decide, initialQuitState } from './quit-decisions.ts';
import type { QuiesceOutcome, QuitEffect, QuitEvent, RecoverOutcome } from './quit-decisions.ts';

export interface QuitActions {
  tellHost(frame: MainToServicesFrame): void;
  /** Ends the host, if one runs, and lets go of what was kept for it. */
  endHost(): void;
}

type Outcome = QuiesceOutcome | RecoverOutcome;

/** Takes the services host through a quit, or back from it. */
export class Quit {
  readonly #actions: QuitActions;
  readonly #waiting = new Map<string, (outcome: Outcome) => void>();
  #state = initialQuitState;

  constructor(actions: QuitActions) {
    this.#actions = actions;
  }

  get admitsConnections(): boolean {
    return admitsConnections(this.#state);
  }

  async quiesce(boundMilliseconds: number, attemptId?: string): Promise<QuiesceOutcome> {
    const event = { type: 'quiesce', requestId: randomUuid(), attemptId } as const;
    return (await this.#request(event, boundMilliseconds)) as QuiesceOutcome;
  }

  async recover(attemptId: string, boundMilliseconds: number): Promise<void> {
    const event = { type: 'recover', requestId: randomUuid(), attemptId } as const;
    const outcome = (await this.#request(event, boundMilliseconds)) as RecoverOutcome;
    // Refusals and lateness reject here, while `quiesce` resolves with its timeout as an outcome.
    if (outcome.status === 'refused') throw new Error(outcome.message);
  }

  take(event: QuitEvent): void {
    const { state, effects } = decide(this.#state, event);
    // Stored before the effects run, so that an event taken during an effect is decided on the new
    // state.
    this.#state = state;
    for (const effect of effects) this.#act(effect);
  }

  async #request(
    event: Extract<QuitEvent, { type: 'quiesce' | 'recover' }>,
    boundMilliseconds: number,
  ): Promise<Outcome> {
    const { requestId } = event;
    const { promise, resolve } = Promise.withResolvers<Outcome>();
    // Must precede `take`, which may answer at once, as when no host runs. The answer would find
    // no resolver otherwise.
    this.#waiting.set(requestId, resolve);
    // Lateness is an event too, so the state drops the request together with its answer.
    const cancelTimer = after(boundMilliseconds, () => this.take({ type: 'late', requestId }));
    this.take(event);
    const outcome = await promise;
    cancelTimer();
    return outcome;
  }

  #act(effect: QuitEffect): void {
    // Both are called without their object, so an implementation can't rely on `this`.
    const { tellHost, endHost } = this.#actions;
    switch (effect.type) {
      case 'quiesce-host': {
        const { attemptId } = effect;
        return tellHost({ type: 'quiesce', ...(attemptId !== undefined && { attemptId }) });
      }
      case 'resume-host':
        return tellHost({ type: 'machines-resume', attemptId: effect.attemptId });
      case 'end-host':
        return endHost();
      case 'answer':
        this.#waiting.get(effect.requestId)?.(effect.outcome);
        this.#waiting.delete(effect.requestId);
    }
  }
}
