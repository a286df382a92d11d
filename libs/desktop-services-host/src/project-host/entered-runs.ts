import { isChatId, type ChatCommand, type CommandAnswer } from '@zorlen/agent-host/contract';
import { isPlainRecord } from '@zorlen/core';
import type { AgentHost } from '../parts.ts';

/** Notes which runs are started or resumed here: a project host waits for their ends, and has them reported. */
export class EnteredRuns {
  readonly #agent: Pick<AgentHost, 'launcher' | 'followRuns' | 'observer'>;
  readonly #admitting: () => boolean;
  readonly #entered = new Map<string, Set<string>>();
  readonly #answering = new Set<Promise<CommandAnswer>>();

  constructor(
    agent: Pick<AgentHost, 'launcher' | 'followRuns' | 'observer'>,
    admitting: () => boolean,
  ) {
    this.#agent = agent;
    this.#admitting = admitting;
  }

  async noteAndExecute(command: ChatCommand): Promise<CommandAnswer> {
    const { launcher } = this.#agent;
    if (command.type !== 'start' && command.type !== 'resume') return launcher.execute(command);
    const { chatId, runId } = isPlainRecord(command.payload) ? command.payload : {};
    // The launcher refuses these with the reason.
    if (!isChatId(chatId) || typeof runId !== 'string' || !this.#admitting()) {
      return launcher.execute(command);
    }

    // The run counts before the launcher answers, so that a drain that begins meanwhile waits for it.
    const runs = this.#entered.getOrInsertComputed(chatId, () => new Set());
    const isNew = !runs.has(runId);
    runs.add(runId);
    let isEntered = false;
    const answering = launcher.execute(command);
    this.#answering.add(answering);
    try {
      const answer = await answering;
      isEntered = answer.status !== 'refused';
      if (answer.status === 'applied') void this.#agent.observer?.follow(chatId, runId);
      return answer;
    } finally {
      this.#answering.delete(answering);
      if (isNew && !isEntered) this.#leave(chatId, runs, runId);
    }
  }

  /** Settles after a pass in which no new run appeared, or when the signal aborts. */
  async drained(signal: AbortSignal): Promise<void> {
    const aborted = new Promise((resolve) =>
      signal.addEventListener('abort', resolve, { once: true }),
    );
    let seen: string | undefined;
    while (!signal.aborted) {
      await Promise.race([Promise.allSettled(this.#answering), aborted]);
      const chats = Array.from(this.#entered, ([chatId, runs]) => [chatId, [...runs]] as const);
      const text = JSON.stringify(chats);
      if (text === seen) return;
      seen = text;
      await Promise.all(
        chats.map(([chatId, runs]) => this.#agent.followRuns(chatId, runs, signal)),
      );
    }
  }

  #leave(chatId: string, runs: Set<string>, runId: string): void {
    runs.delete(runId);
    if (runs.size === 0 && this.#entered.get(chatId) === runs) this.#entered.delete(chatId);
  }
}
