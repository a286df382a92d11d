import type { ActionDigest } from '../contracts/compute.ts';
import type { RegisteredModule } from '../contracts/kernel-runtime.ts';
import type { EvaluationSlot } from './builds/evaluation-slot.ts';
import type { DocumentRecord, Evaluation, ViewRecord } from './documents/records.ts';
import { createSourceCaches, type SourceCaches } from './sources/source-caches.ts';

/**
 * What the parts of the kernel worker share. Each part is a factory that is given this state and the small interfaces
 * of the parts that it calls; whatever only one part knows stays in that part.
 *
 * Everything runs on one thread. Handlers of notifications change records and schedule work; kernels, caches and files
 * are touched only inside the lane, one operation at a time.
 */
export interface WorkerState {
  /** Open documents; a closed one is removed at once. */
  readonly documents: Map<string, DocumentRecord>;
  /** Open views of all documents, by subscription id. */
  readonly documentViews: Map<string, ViewRecord>;
  /** What an "abort" may name: operation ids, and the request ids of renders. */
  readonly documentOperations: Map<string, AbortController>;
  /** Evaluations that running exports read, with the number of those exports. */
  readonly pinnedEvaluations: Map<Evaluation, number>;
  /** The last build, which outlives its document while its result is being stored or is stored. */
  retainedEvaluation: EvaluationSlot | undefined;
  /** Builds whose results are still to be stored, in the order of their evaluations. */
  readonly pendingBuildPublications: Map<ActionDigest, EvaluationSlot[]>;
  readonly sources: SourceCaches;
  /** What kernels offer to model code, by module name. A bundler gets all of it when it starts. */
  readonly registeredModules: Map<string, RegisteredModule>;
}

export function createWorkerState(): WorkerState {
  return {
    documents: new Map(),
    documentViews: new Map(),
    documentOperations: new Map(),
    pinnedEvaluations: new Map(),
    retainedEvaluation: undefined,
    pendingBuildPublications: new Map(),
    sources: createSourceCaches(),
    registeredModules: new Map(),
  };
}
