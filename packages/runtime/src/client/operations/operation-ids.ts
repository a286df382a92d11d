// The names of operations on the wire. Those that the host makes itself follow from its events.

export function evaluateOperationId(documentId: string, evaluationId: string): string {
  return `evaluate:${documentId}:${evaluationId}`;
}

export function renderOperationId(rendering: {
  readonly subscriptionId: string;
  readonly evaluationId: string;
  readonly requestId: string;
}): string {
  const { subscriptionId, evaluationId, requestId } = rendering;
  return `render:${subscriptionId}:${evaluationId}:${requestId}`;
}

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
