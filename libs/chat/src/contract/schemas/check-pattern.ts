import { messageOf } from '@zorlen/core';
import isSafe from 'safe-regex2';
import type { z } from 'zod';

const inlineFlags = /\(\?[a-z]*(?:-[a-z]+)?\)/i;

/** Tells a model what is wrong with its pattern while it can still mend it. */
export function checkPattern(
  pattern: string,
  issues: { addIssue(issue: z.core.$ZodRawIssue<z.core.$ZodIssueCustom>): void },
): void {
  const message = faultOf(pattern);
  if (message) issues.addIssue({ code: 'custom', message, input: pattern });
}

function faultOf(pattern: string): string | undefined {
  try {
    RegExp(pattern, 'g');
  } catch (error) {
    return inlineFlags.test(pattern)
      ? 'Inline flags such as (?i) are not JavaScript regex syntax. Remove them and pass caseSensitive: false for a case-insensitive search.'
      : `The pattern is not a valid JavaScript regular expression: ${messageOf(error)}.`;
  }
  // Some patterns that pass still run for minutes, which is why the search can be stopped.
  return isSafe(pattern)
    ? undefined
    : 'The regex pattern may cause catastrophic backtracking. Remove nested quantifiers such as (a+)+ or reduce the number of repeated groups; plain alternation such as foo|bar is fine.';
}
