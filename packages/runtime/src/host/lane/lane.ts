import { createSerialQueue } from '@zorlen/core';
import type { OperationFacts } from '../../contracts/operation-facts.ts';
import { createOperationNotes, factsOf } from '../../observation/operation-notes.ts';
import { noProbes } from '../sources/bundler-filesystem.ts';
import type { WorkerTracer } from '../tracing.ts';
import type {
  ActiveRoot,
  OperationRoot,
  OperationSettlement,
  RunningOperation,
} from './operations.ts';
import { PrintedLines } from './printed-lines.ts';
import { settleOperation, type WorkEnd } from './settlement.ts';

/** Runs whatever touches kernels, caches or files, one after the other in the order of admission. */
export interface OperationLane {
  /**
   * Only an operation with a root is observed and reported as settled. A failure reaches the caller and
   * doesn't stop the next operation.
   */
  enqueueOperation<Value>(
    operation: () => Promise<Value>,
    signal?: AbortSignal,
    root?: OperationRoot,
  ): Promise<Value>;
  /** The operation that runs now. */
  readonly running: RunningOperation | undefined;
  /** Takes the next number, for work that runs outside an operation too. */
  nextOperationNumber(): number;
  /** No operation runs or waits. */
  readonly isIdle: boolean;
  /** Does what follows each operation once more, in its turn: there is something to let go of. */
  tidy(): Promise<void>;
  /** Later operations fail. Settles when those that were admitted have ended. */
  close(): Promise<void>;
}

export interface LaneOptions {
  readonly tracer: WorkerTracer;
  /** Whether operations that are admitted now are measured. */
  isObserving(): boolean;
  /** An operation is about to wait or run: work that can wait longer makes room for it. */
  onAdmitted(): void;
  onSettled(settlement: OperationSettlement, facts: OperationFacts | undefined): void;
  /** Runs after each operation, before the next one. */
  afterEach(): Promise<void>;
  /** No operation runs or waits any more. */
  onIdle(): void;
}

const neverAborted = new AbortController().signal;

export function createOperationLane(options: LaneOptions): OperationLane {
  const inOrder = createSerialQueue();
  let isOpen = true;
  let admitted = 0;
  let lastNumber = 0;
  let running: RunningOperation | undefined;

  /** Tells how the operation ended before its caller hears of it. */
  const runRooted = async <Value>(
    operation: () => Promise<Value>,
    root: ActiveRoot,
    signal: AbortSignal,
  ): Promise<Value> => {
    const { operation: name, operationId, attributes } = root;
    const span = options.tracer.startRootSpan(name, { ...attributes, 'operation.id': operationId });
    const start = performance.now();
    let end: WorkEnd | undefined;
    try {
      const value = await operation();
      end = { value };
      return value;
    } catch (error) {
      end = { error };
      throw error;
    } finally {
      const settlement = settleOperation(root, end!, signal);
      const { outcome, errorType } = settlement;
      span.end({
        ...root.endAttributes,
        'operation.outcome': outcome,
        ...(errorType !== undefined && { 'error.type': errorType }),
      });
      options.onSettled(settlement, root.notes && factsOfRoot(root, performance.now() - start));
    }
  };

  return {
    async enqueueOperation(operation, signal = neverAborted, root) {
      if (!isOpen) throw new Error('Runtime worker is closing');
      admitted += 1;
      const admittedAt = options.isObserving() ? performance.now() : undefined;
      options.onAdmitted();
      return inOrder(async () => {
        const notes =
          admittedAt !== undefined && createOperationNotes(performance.now() - admittedAt);
        const active = root && { ...root, ...(notes && { notes }) };
        lastNumber += 1;
        running = {
          number: lastNumber,
          signal,
          root: active,
          readPaths: new Set(),
          changedPaths: new Set(),
          hasFoundSources: false,
          probes: noProbes(),
          printed: new PrintedLines(),
        };
        try {
          return await (active ? runRooted(operation, active, signal) : operation());
        } finally {
          running = undefined;
          await options.afterEach();
          admitted -= 1;
          if (admitted === 0) options.onIdle();
        }
      });
    },
    get running() {
      return running;
    },
    nextOperationNumber() {
      lastNumber += 1;
      return lastNumber;
    },
    get isIdle() {
      return admitted === 0;
    },
    tidy: () => inOrder(options.afterEach),
    close() {
      isOpen = false;
      return inOrder(() => undefined);
    },
  };
}

function factsOfRoot(root: ActiveRoot, execution: number): OperationFacts {
  const { notes, startedKernel: cold = false, reuse = 'off', endAttributes } = root;
  const { transcoder: plugin } = endAttributes ?? {};
  return factsOf(notes!, {
    execution,
    cold,
    reuse,
    ...(typeof plugin === 'string' && { plugin }),
  });
}
