import type { WorkerState } from '../state.ts';

/** Something whose end ends its operations too, such as a document. */
export interface OperationsOwner {
  readonly operations: Set<AbortController>;
}

/**
 * Lets an abort reach the operation by any of its names, and the end of whatever it belongs to. The answer
 * takes it out again.
 */
export function enterOperation(
  { documentOperations }: Pick<WorkerState, 'documentOperations'>,
  controller: AbortController,
  named: { readonly names: readonly string[]; readonly owners: readonly OperationsOwner[] },
): () => void {
  const { names, owners } = named;
  for (const name of names) documentOperations.set(name, controller);
  for (const { operations } of owners) operations.add(controller);
  return () => {
    for (const name of names) {
      if (documentOperations.get(name) === controller) documentOperations.delete(name);
    }
    for (const { operations } of owners) operations.delete(controller);
  };
}
