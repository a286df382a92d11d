import type { ProviderMessage, RowBody } from '@zorlen/agent-host/contract';
import { createSerialQueue } from '@zorlen/core';

export type TurnRows = ReturnType<typeof createTurnRows>;

/** Writes the messages of a turn, one after the other: each once, and then in its place. */
export function createTurnRows(append: (bodies: readonly RowBody[]) => Promise<void>) {
  const enqueue = createSerialQueue();
  const written = new Set<string>();
  let failure: unknown;
  return {
    enqueue,

    /** Queues work for which nobody waits. What fails there is told at the end of the turn. */
    inBackground(task: () => Promise<void>): void {
      enqueue(task).catch((error: unknown) => (failure ??= error));
    },

    async write(message: ProviderMessage): Promise<void> {
      const { id } = message;
      await append([
        written.has(id)
          ? { type: 'message.envelope-replaced', messageId: id, replacement: message }
          : { type: 'message.appended', message },
      ]);
      written.add(id);
    },

    /** Throws what has failed in the background. */
    check(): void {
      if (failure) throw failure;
    },
  };
}
