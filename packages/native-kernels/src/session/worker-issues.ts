// What is wrong with a model, as the workers of all languages tell it.

import { z } from 'zod';

export const workerIssueSchema = z.object({
  message: z.string(),
  code: z.string(),
  type: z.enum(['runtime', 'kernel', 'syntax', 'validation']),
  severity: z.enum(['error', 'warning']),
  location: z
    .object({
      fileName: z.string(),
      startLineNumber: z.int().min(1),
      startColumn: z.int().min(1),
    })
    .optional(),
  stackFrames: z
    .array(
      z.object({
        functionName: z.string(),
        fileName: z.string(),
        lineNumber: z.int(),
        columnNumber: z.int(),
        context: z.enum(['user', 'runtime', 'framework']),
      }),
    )
    .optional(),
});

export type WorkerIssue = z.infer<typeof workerIssueSchema>;

export const workerResponseSchema = z.object({
  requestId: z.string(),
  result: z.unknown().optional(),
  error: z.object({ issues: z.array(workerIssueSchema).min(1) }).optional(),
});

/** A request that ended with what is wrong with its model. */
export class WorkerIssuesError extends Error {
  readonly issues: readonly WorkerIssue[];

  constructor(issues: readonly WorkerIssue[], options?: ErrorOptions) {
    super(issues.map(({ message }) => message).join('\n'), options);
    this.issues = issues;
  }
}
