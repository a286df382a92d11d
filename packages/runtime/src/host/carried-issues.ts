import type { KernelIssue } from '@zorlen/types';
import { issues } from '../contracts/document-protocol/values.ts';

/**
 * The issues that an error brings along, such as a kernel's build error. Rows of another form, such as those
 * of a schema library, are none: the protocol would refuse them.
 */
export function carriedIssues(error: unknown): readonly KernelIssue[] | undefined {
  const rows = (error as { readonly issues?: unknown } | null | undefined)?.issues;
  const carried = issues.safeParse(rows);
  return carried.success && carried.data.length > 0 ? (rows as KernelIssue[]) : undefined;
}
