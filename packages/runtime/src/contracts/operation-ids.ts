// How both ends name the operations that the host starts by itself: its events hold the parts of the names.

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
