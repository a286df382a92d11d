import { after, onAbort, randomUuid } from '@zorlen/core';
import { OperationAbortedError, OperationTimeoutError } from '../contracts/operation-errors.ts';
import type { ClientOperationObserver } from './operations/operation-observer.ts';
import type { OperationResult } from './operations/operation-outcome.ts';
import type { AttemptFacts } from './operations/operation-record.ts';
import { leaveToTermination } from './transports/leave-to-termination.ts';
import type { WaitOptions } from './waiting.ts';

/** A call that has a deadline and a record. */
export interface ObservedCall<Answer, Result> extends WaitOptions {
  readonly operation: 'describe' | 'transcode';
  readonly facts: AttemptFacts;
  /** Milliseconds, 0 for none. */
  readonly timeout: number;
  readonly timeoutMessage: string;
  send(operationId: string, signal: AbortSignal): Promise<Answer>;
  /** Gives the answer with its bytes. */
  take(answer: Answer): Promise<Result>;
}

/** Who has to know how operations go. */
export interface OperationWatch {
  readonly observer: ClientOperationObserver;
  /** Aborted with the error that every caller gets when the client ends. */
  readonly termination: AbortSignal;
  /** A deadline passed: now the host has to answer for the operation, or it hangs. */
  onTimeout(operationId: string): void;
  /** The host has answered for the operation. */
  onTerminal(operationId: string): void;
}

/** A deadline ends only the wait. The call goes on, for its answer shows that the host doesn't hang. */
export async function runObservedCall<
  Answer,
  Result extends OperationResult & { readonly kernelId?: string },
>(call: ObservedCall<Answer, Result>, watch: OperationWatch): Promise<Result> {
  const { operation, facts, timeout, signal } = call;
  const { observer, termination } = watch;
  const operationId = `${operation}:${randomUuid()}`;
  const attempt = observer.begin({ ...facts, operation, operationId });
  const cancellation = new AbortController();
  const exchange = async (): Promise<Result> => {
    const answer = await call
      .send(operationId, cancellation.signal)
      .catch(leaveToTermination)
      .finally(() => {
        if (!cancellation.signal.aborted) watch.onTerminal(operationId);
      });
    try {
      const result = await call.take(answer);
      if (attempt) attempt.kernel = result.kernelId;
      observer.settle(attempt, { type: 'result', result });
      return result;
    } catch (error) {
      observer.settle(attempt, { type: 'materialise-failed', error });
      throw error;
    }
  };
  const result = Promise.withResolvers<Result>();
  const fail = (error: unknown): void => {
    observer.settle(attempt, { type: 'rejected', error }); // unless it is settled
    result.reject(error);
  };
  exchange().then(result.resolve, fail);
  const stopWaiting = [
    onAbort(signal, () => {
      fail(new OperationAbortedError());
      cancellation.abort();
    }),
    onAbort(termination, fail),
  ];
  if (timeout > 0) {
    const expire = (): void => {
      fail(new OperationTimeoutError(operation, call.timeoutMessage));
      watch.onTimeout(operationId);
    };
    stopWaiting.push(after(timeout, expire));
  }
  try {
    return await result.promise;
  } finally {
    for (const stop of stopWaiting) stop();
  }
}
