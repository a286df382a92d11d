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

/** The errors with their places, one a line. */
export function messageOfIssues(issues: readonly KernelIssue[], fallback: string): string {
  const lines = errorsIn(issues).map(({ message, location }) =>
    location ? `${location.fileName}:${location.startLineNumber}: ${message}` : message,
  );
  return lines.join('\n') || fallback;
}

function errorsIn(issues: readonly KernelIssue[]): KernelIssue[] {
  return issues.filter(({ severity }) => severity === 'error');
}
