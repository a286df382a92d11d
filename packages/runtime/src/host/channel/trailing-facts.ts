import type { OperationFacts } from '../../contracts/operation-facts.ts';
import type { OperationSettlement } from '../state.ts';

/** Sends what was observed of an operation once the client has its answer. */
export interface TrailingFacts {
  settled(settlement: OperationSettlement, facts: OperationFacts | undefined): void;
  /** The operation's answer leaves next, or it failed. */
  answering(operationId: string, answer?: object | null): void;
  /** An answer has left. */
  answered(answer: unknown): void;
}

export function createTrailingFacts(
  send: (operationId: string, facts: OperationFacts) => void,
): TrailingFacts {
  const waiting = new Map<string, OperationFacts>();
  const operations = new WeakMap<object, string>();
  const release = (operationId: string): void => {
    const facts = waiting.get(operationId);
    waiting.delete(operationId);
    if (facts) send(operationId, facts);
  };
  return {
    settled({ operation, operationId }, facts) {
      if (!facts) return;
      // Notifications answer these two, and leave before the operation ends.
      if (operation === 'evaluate' || operation === 'render') send(operationId, facts);
      else waiting.set(operationId, facts);
    },
    answering(operationId, answer) {
      if (answer) operations.set(answer, operationId);
      else release(operationId);
    },
    answered(answer) {
      const operationId = operations.get(answer as object);
      if (operationId !== undefined) release(operationId);
    },
  };
}
