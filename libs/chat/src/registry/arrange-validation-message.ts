/*
 * Turns the first issue of a failed validation into one sentence with the path to the fault, and
 * looks into the input itself where the schema's own message would say too little.
 */
import { memberAt, type JsonValue } from '@zorlen/core';
import type { z } from 'zod';

const nothingWritten = 'Nothing was written.';

/** Tells a model the first thing that is wrong with an arrangement of the workbench. */
export function arrangeValidationMessage({ issues }: z.ZodError, input: JsonValue): string {
  const [issue] = issues;
  if (!issue) return `Invalid workbench arrangement. ${nothingWritten}`;
  const path = issue.path
    .map((key) => (typeof key === 'number' ? `[${key}]` : `.${String(key)}`))
    .join('')
    .replace(/^\./, '');
  // An issue at the root has an empty path and is shown as "input". The message loses its own full
  // stop, as one is added here.
  return `${path || 'input'}: ${detailOf(issue, input).replace(/\.$/, '')}. ${nothingWritten}`;
}

function detailOf(issue: z.core.$ZodIssue, input: JsonValue): string {
  const bound =
    issue.code === 'too_small' ? issue.minimum : issue.code === 'too_big' ? issue.maximum : 0;
  const isList = 'origin' in issue && issue.origin === 'array';
  const value = issue.path.reduce<unknown>((at, key) => memberAt(at, String(key)), input);
  const isVector = Array.isArray(value) && value.every((item) => typeof item === 'number');
  // For [1, 2] against a minimum of 3 this tells "received 2".
  return Number(bound) === 3 && isList && isVector
    ? `expected 3 numbers, received ${value.length}`
    : issue.message;
}
