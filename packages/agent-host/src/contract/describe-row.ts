import { getOwn } from '@zorlen/core';
import type { z } from 'zod';
import { rowEnvelopeSchema, rowSchemas } from './row-schemas.ts';

const maxReportedIssues = 5; // more don't help whoever reads a line of a log

type Issue = z.core.$ZodIssue;

/** One line that says why a value is no valid row. `error` is what refused it. */
export function describeInvalidRow(
  value: unknown,
  error: Pick<z.ZodError, 'issues'> = { issues: [] },
): string {
  const envelope = rowEnvelopeSchema.safeParse(value);
  const type = envelope.data?.type;
  const own = type === undefined ? undefined : getOwn(rowSchemas, type)?.safeParse(value).error;
  const texts = (own ?? error).issues
    .flatMap((issue) => leavesOf(issue))
    .map(({ path, code }) => {
      const place = path.length > 0 ? path.join('.') : '(row)';
      return `${place} (${code}, found ${kindAt(value, path)})`;
    });
  const distinct = [...new Set(texts)];
  const shown = distinct.slice(0, maxReportedIssues).join('; ');
  const more = distinct.length - maxReportedIssues;
  return `${type ?? 'a row with no valid envelope'} at ${shown}${more > 0 ? `; and ${more} more` : ''}`;
}

/** What stands at a path of any value. */
export function kindAt(value: unknown, path: readonly PropertyKey[]): string {
  let found = value;
  for (const key of path) {
    if (typeof found !== 'object' || found === null) return 'undefined';
    found = (found as Record<PropertyKey, unknown>)[key];
  }
  if (found === null) return 'null';
  if (Array.isArray(found)) return 'array';
  if (typeof found === 'number' && !Number.isFinite(found)) return 'non-finite number';
  return typeof found;
}

/** The issues that a union's issue holds, at their whole paths. */
function leavesOf(issue: Issue, above: readonly PropertyKey[] = []) {
  const path = [...above, ...issue.path];
  const nested: Issue[] = issue.code === 'invalid_union' ? issue.errors.flat() : [];
  if (nested.length === 0) return [{ path, code: issue.code }];
  return nested.flatMap((inner): { path: PropertyKey[]; code: string }[] => leavesOf(inner, path));
}
