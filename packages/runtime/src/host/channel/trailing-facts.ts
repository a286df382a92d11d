import { type PostedFacts, postWithChildSample } from '../../observation/child-sample.ts';
import type { Observation } from '../../observation/observe-heap.ts';
import type { OperationSettlement } from '../lane/operations.ts';

/** Sends what was observed of an operation once the client has its answer. */
export interface TrailingFacts {
  settled(settlement: OperationSettlement, observation: Observation | undefined): void;
  /** The operation's answer leaves next, or it failed. */
  answering(operationId: string, answer?: object | null): void;
  /** An answer has left. */
  answered(answer: unknown): void;
}

export function createTrailingFacts(post: (posted: PostedFacts) => void): TrailingFacts {
  const waiting = new Map<string, Observation>();
  const operations = new WeakMap<object, string>();
  const send = (operationId: string, { facts, sampleChild }: Observation): void => {
    const posted = { operationId, facts };
    if (sampleChild) void postWithChildSample(posted, sampleChild, post);
    else post(posted);
  };
  const release = (operationId: string): void => {
    const observation = waiting.get(operationId);
    waiting.delete(operationId);
    if (observation) send(operationId, observation);
  };
  return {
    settled({ operation, operationId }, observation) {
      if (!observation) return;
      // Notifications answer these two, and leave before the operation ends.
      if (operation === 'evaluate' || operation === 'render') send(operationId, observation);
      else waiting.set(operationId, observation);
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
