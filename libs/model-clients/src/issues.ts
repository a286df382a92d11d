import type { RpcClientErrorCode, RpcRefusal } from '@zorlen/chat';
import type { KernelIssue, KernelIssueCode } from '@zorlen/types';

/** Codes that are about what somebody has asked for, and can ask for otherwise. */
const requestCodes: ReadonlySet<KernelIssueCode> = new Set<KernelIssueCode>([
  'PARAMETERS_INVALID',
  'EVALUATE_OPTIONS_INVALID',
  'VIEW_OPTIONS_INVALID',
  'EXPORT_OPTIONS_INVALID',
  'TRANSCODER_OPTIONS_INVALID',
  'RUNTIME_CONTENT_UNSUPPORTED',
  'VIEW_UNKNOWN',
  'VIEW_UNAVAILABLE',
  'EXPORT_UNKNOWN',
  'EXPORT_AMBIGUOUS',
]);

export function refusalOf(issues: readonly KernelIssue[], fallback: string): RpcRefusal {
  const [first] = errorsIn(issues);
  const errorCode: RpcClientErrorCode =
    first && requestCodes.has(first.code) ? 'validationError' : 'unknown';
  return { success: false, errorCode, message: messageOfIssues(issues, fallback) };
}

/** Says why a model has no shapes. Without an error, a warning may tell it, such as that of a misspelled name. */
export function refusalOfEmpty(issues: readonly KernelIssue[]): RpcRefusal {
  return refusalOf(issues, ['The model has no shapes.', ...linesOf(issues)].join('\n'));
}

/** The errors with their places, one a line. */
export function messageOfIssues(issues: readonly KernelIssue[], fallback: string): string {
  return linesOf(errorsIn(issues)).join('\n') || fallback;
}

/** A model's issues mostly come again with its view. */
function linesOf(issues: readonly KernelIssue[]): string[] {
  const lines = issues.map(({ message, location }) =>
    location ? `${location.fileName}:${location.startLineNumber}: ${message}` : message,
  );
  return [...new Set(lines)];
}

function errorsIn(issues: readonly KernelIssue[]): KernelIssue[] {
  return issues.filter(({ severity }) => severity === 'error');
}
