import { messageOf } from '@zorlen/core';
import type { OperationRoot } from '../lane/operations.ts';
import type { DocumentWork } from './document-work.ts';
import { enterOperation, type OperationsOwner } from './enter-operation.ts';

export interface AnnouncedOperation {
  readonly root: OperationRoot;
  readonly controller: AbortController;
  readonly owners: readonly OperationsOwner[];
  /** The client may name it by its request too. */
  readonly requestId?: string;
  run(): Promise<unknown>;
  onError(error: unknown): void;
  onFinally?(): void;
}

/** Runs an operation whose end the client hears of by notifications alone. */
export function runAnnounced(
  { state, lane, services }: Pick<DocumentWork, 'state' | 'lane' | 'services'>,
  { root, controller, owners, requestId, run, onError, onFinally }: AnnouncedOperation,
): void {
  const names = [root.operationId, ...(requestId === undefined ? [] : [requestId])];
  const leave = enterOperation(state, controller, { names, owners });
  const report = (error: unknown) => {
    try {
      onError(error);
    } catch (failure) {
      const data = { error: messageOf(failure) };
      services.logger.warn('Failed to report a document operation error', { data });
    }
  };
  const running = lane.enqueueOperation(
    async () => {
      try {
        return await run();
      } catch (error) {
        report(error);
        throw error; // the lane tells how the operation ended
      } finally {
        leave();
        onFinally?.();
      }
    },
    controller.signal,
    root,
  );
  running.catch(() => undefined); // reported, or refused since the worker closes with its documents
}
