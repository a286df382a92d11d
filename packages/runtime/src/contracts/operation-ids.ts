// How both ends name the operations that the host starts by itself: its events hold the parts of the names.

const evaluatePrefix = 'evaluate:';

export function evaluateOperationId(documentId: string, evaluationId: string): string {
  return `${evaluatePrefix}${documentId}:${evaluationId}`;
}

export function isEvaluateOperationId(operationId: string): boolean {
  return operationId.startsWith(evaluatePrefix);
}

export function renderOperationId(rendering: {
  readonly subscriptionId: string;
  readonly evaluationId: string;
  readonly requestId: string;
}): string {
  const { subscriptionId, evaluationId, requestId } = rendering;
  return `${renderPrefixOf(subscriptionId)}${evaluationId}:${requestId}`;
}

export function isRenderOf(subscriptionId: string, operationId: string): boolean {
  return operationId.startsWith(renderPrefixOf(subscriptionId));
}

function renderPrefixOf(subscriptionId: string): string {
  return `render:${subscriptionId}:`;
}
