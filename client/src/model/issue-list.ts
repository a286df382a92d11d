import { isEqual } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';

/** Lists issues as a person reads them: errors first, advice last, and once what a build and its pictures tell alike. */
export function listIssues(issues: readonly KernelIssue[]): readonly KernelIssue[] {
  const different = issues.filter(
    (issue, index) => issues.findIndex((other) => isAlike(issue, other)) === index,
  );
  return different.toSorted((a, b) => rankOf(a) - rankOf(b));
}

/** Why something failed. Warnings stand beside the picture: here they would pass for the reason. */
export function reasonIn(issues: readonly KernelIssue[]): string {
  const errors = issues.filter(({ severity }) => severity === 'error');
  return (errors.length > 0 ? errors : issues).map(({ message }) => message).join(' ');
}

/** Issues of one kind, of which there may be dozens. */
export type AlikeIssues = readonly [first: KernelIssue, ...others: KernelIssue[]];

/** Brings together what is wrong with elements of a circuit in the same way. */
export function groupAlike(issues: readonly KernelIssue[]): readonly AlikeIssues[] {
  const groups = Map.groupBy(issues, (issue) => {
    const elementType = elementTypeOf(issue);
    return elementType === undefined ? issue : `${issue.severity} ${elementType}`;
  });
  return [...groups.values()] as unknown as AlikeIssues[];
}

function rankOf(issue: KernelIssue): number {
  if (issue.severity === 'error') return 0;
  const isAdvice = /^source_.*_warning$/.test(elementTypeOf(issue) ?? ''); // on names and part numbers
  return isAdvice ? 2 : 1;
}

function elementTypeOf({ details }: KernelIssue): string | undefined {
  const type = details?.['elementType'];
  return typeof type === 'string' ? type : undefined;
}

function isAlike(one: KernelIssue, other: KernelIssue): boolean {
  return (
    one.message === other.message &&
    one.severity === other.severity &&
    isEqual(one.location, other.location)
  );
}
