import { isEqual } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';

/** Lists issues as a person reads them: errors first, and once what a build and its pictures tell alike. */
export function listIssues(issues: readonly KernelIssue[]): readonly KernelIssue[] {
  const different = issues.filter(
    (issue, index) => issues.findIndex((other) => isAlike(issue, other)) === index,
  );
  const isError = ({ severity }: KernelIssue) => severity === 'error';
  return different.toSorted((a, b) => Number(isError(b)) - Number(isError(a)));
}

function isAlike(one: KernelIssue, other: KernelIssue): boolean {
  return (
    one.message === other.message &&
    one.severity === other.severity &&
    isEqual(one.location, other.location)
  );
}
