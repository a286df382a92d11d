/*
 * Turns a tool call into a search or a page request and its outcome into a tool result. Input is
 * checked before the client is asked, and failures of the client become error results that the
 * model can read. An aborted call is the exception: it rejects.
 */
import { CodedError, messageOf } from '@zorlen/core';
import { z } from 'zod';
import { toolNames, type ToolInvocation, type ToolResult } from '../contract/index.ts';
import { invalidInput } from '../contract/input-errors.ts';
import { webBrowserInputSchema } from '../contract/schemas/web-browser.ts';
import { webSearchInputSchema } from '../contract/schemas/web-search.ts';
import type { WebResearchClient } from './gateway-web-research-client.ts';

/** Answers "web_search" and "web_browser". */
export async function invokeWebTool(
  client: WebResearchClient,
  invocation: ToolInvocation,
): Promise<ToolResult> {
  const { toolName, input, signal } = invocation;
  // Any tool name other than that of the search is handled as the browser.
  const isSearch = toolName === toolNames.webSearch;
  const schema = isSearch ? webSearchInputSchema : webBrowserInputSchema;
  const { error } = schema.safeParse(input);
  if (error) return invalidInput(invocation, error, z.prettifyError(error));
  try {
    // Parsing again in each branch gives the input its exact type, which `schema` as either of two
    // cannot.
    const found = isSearch
      ? await client.search({ ...webSearchInputSchema.parse(input), signal })
      : await client.browse({ ...webBrowserInputSchema.parse(input), signal });
    return { content: structuredClone(found) as ToolResult['content'], isError: false };
  } catch (failure) {
    // Comes first, since an abort usually surfaces as a failure of the request and would otherwise
    // be reported as `WEB_RESEARCH_FAILED`.
    if (signal.aborted) {
      throw signal.reason instanceof Error
        ? signal.reason
        : new DOMException('The operation was aborted.', 'AbortError');
    }
    // Codes of the service and of the client pass through; connection and parsing errors share the
    // general one.
    const errorCode = failure instanceof CodedError ? failure.code : 'WEB_RESEARCH_FAILED';
    return { content: { errorCode, message: messageOf(failure) }, isError: true };
  }
}
