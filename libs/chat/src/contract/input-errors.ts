/*
 * Builds the results that tell a model why its call failed: values with `isError` instead of
 * exceptions, so the model can read them and call again.
 */
import type { z } from 'zod';
import type { InputIssue, ToolInvocation, ToolResult } from './invocation.ts';

export function unknownTool(toolName: string): ToolResult {
  return errorResult({ errorCode: 'TOOL_NOT_FOUND', message: `Unknown tool: ${toolName}` });
}

export function invalidInput(
  { toolName, toolCallId }: ToolInvocation,
  error: z.ZodError,
  message: string,
): ToolResult {
  // An issue at the keys "edits", 0, "pointer" gets the path "edits.0.pointer"; one about the
  // whole input gets an empty path.
  const validationErrors = error.issues.map((issue): InputIssue => {
    return { path: issue.path.map(String).join('.'), message: issue.message };
  });
  const errorCode = 'TOOL_INPUT_VALIDATION_FAILED';
  return errorResult({ errorCode, message, toolName, toolCallId, validationErrors });
}

export function errorResult(content: object): ToolResult {
  return { content: content as ToolResult['content'], isError: true };
}
