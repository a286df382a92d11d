/** Stands in for the name of an operation that the host hasn't begun; it never reaches the host. */
export function pendingOperationId(
  kind: 'evaluation' | 'view',
  ...parts: readonly (string | number | undefined)[]
): string {
  return [`${pendingPrefix}${kind}`, ...parts].join(':');
}

export function isPendingOperationId(operationId: string): boolean {
  return operationId.startsWith(pendingPrefix);
}

const pendingPrefix = 'pending-';
