import { CodedError } from '@zorlen/core';
import type { z } from 'zod';

/** Where a payload was checked. */
export type ValidationSite =
  | 'client-hello'
  | 'client-call-result'
  | 'client-listen-event'
  | 'client-notify-args'
  | 'server-call-args'
  | 'server-listen-args'
  | 'server-notify-args';

export interface WireIssue {
  readonly path: readonly PropertyKey[];
  readonly message: string;
  readonly code: string;
}

export class WireValidationError extends CodedError {
  readonly site: ValidationSite;
  /** The call, listen or notification whose payload failed, or "hello". */
  readonly entry: string;
  readonly issues: readonly WireIssue[];

  constructor(site: ValidationSite, entry: string, issues: readonly WireIssue[]) {
    const listed = issues.map(
      ({ path, message }) => `${path.map(String).join('.') || '<root>'}: ${message}`,
    );
    const detail = listed.length > 0 ? `: ${listed.join('; ')}` : '';
    super('WIRE_VALIDATION_FAILED', `wire validation failed for ${site} '${entry}'${detail}`);
    this.site = site;
    this.entry = entry;
    this.issues = issues;
  }
}

/** Gives what the schema made of the payload; without a schema, the payload itself. */
export function validateWireFrame({
  validator,
  site,
  entry,
  payload,
}: {
  readonly validator: z.ZodType | undefined;
  readonly site: ValidationSite;
  readonly entry: string;
  readonly payload: unknown;
}): unknown {
  if (!validator) return payload;
  const result = validator.safeParse(payload);
  if (result.success) return result.data;
  throw new WireValidationError(site, entry, result.error.issues.flatMap(issuesOf));
}

const maxIssuesOfAlternative = 5; // enough to see what is wrong, short enough for a message

/** The issues of an alternative, where a union has some: the one that came closest tells best what is wrong. */
function issuesOf(issue: z.core.$ZodIssue): WireIssue[] {
  const alternatives = issue.code === 'invalid_union' ? issue.errors : [];
  const closest = alternatives.toSorted((first, second) => first.length - second.length)[0];
  if (!closest) return [{ path: issue.path, message: issue.message, code: issue.code }];
  return closest
    .slice(0, maxIssuesOfAlternative)
    .map(({ path, message, code }) => ({ path: [...issue.path, ...path], message, code }));
}
