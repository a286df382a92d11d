import type { KernelIssue, MechanismIssue } from '@zorlen/types';

/** Tells a mechanism's fault among the issues of a build, which goes on without the mechanism. */
export function toMechanismKernelIssue({
  issue,
  kernelId,
}: {
  readonly issue: MechanismIssue;
  readonly kernelId: string;
}): KernelIssue {
  const place = issue.path === '' ? 'Mechanism' : `Mechanism ${issue.path}`;
  return {
    message: `${place}: ${issue.message} ${issue.recovery}`,
    code: 'INVALID_ANNOTATION',
    type: 'kernel',
    severity: 'warning',
    details: { producer: { kernelId }, mechanism: { ...issue } },
  };
}
