/*
 * Builds two optional callbacks from the context of one running request: one puts a yes-or-no
 * question to the person, the other reports progress. Each builder first checks that the client
 * can take part, by its declared capabilities or by a progress token in the request, and returns
 * undefined if not. Callers therefore have to expect either callback to be absent.
 */
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import type { RequestHandlerExtra } from '@modelcontextprotocol/sdk/shared/protocol.js';
import {
  ElicitResultSchema,
  type ServerNotification,
  type ServerRequest,
} from '@modelcontextprotocol/sdk/types.js';
import type { Confirm, ReportProgress } from './tool-call.ts';

export type RequestContext = RequestHandlerExtra<ServerRequest, ServerNotification>;

const ANSWER_MILLISECONDS = 10 * 60 * 1000; // people may be away for a moment

/** Asks the person through the client, if it can show a form. */
export function confirmFor(
  { server }: McpServer,
  { sendRequest, signal }: RequestContext,
): Confirm | undefined {
  const { elicitation } = server.getClientCapabilities() ?? {};
  // An empty elicitation object counts as form support, but one that names only url does not.
  const hasForms = elicitation && (elicitation.form || !elicitation.url);
  if (!hasForms) return undefined;
  return async ({ message, label }) => {
    const approve = { type: 'boolean', title: label, default: false } as const;
    const requestedSchema = {
      type: 'object',
      properties: { approve },
      required: ['approve'],
    } as { type: 'object'; properties: { approve: typeof approve }; required: string[] };
    try {
      const { action, content } = await sendRequest(
        { method: 'elicitation/create', params: { mode: 'form', message, requestedSchema } },
        ElicitResultSchema,
        { signal, timeout: ANSWER_MILLISECONDS },
      );
      // Accepting the form is not yet approval: the box starts unticked, so accepting with approve
      // false gives 'denied'.
      if (action === 'accept') return content?.['approve'] === true ? 'approved' : 'denied';
      return action === 'decline' ? 'denied' : 'cancelled';
    } catch (error) {
      // An aborted call also rejects the pending question, which counts as cancelled; other
      // failures, such as the timeout, reach the caller.
      if (signal.aborted) return 'cancelled';
      throw error;
    }
  };
}

/** Tells the client of progress, if it wants to know. It never goes back. */
export function progressFor({
  _meta,
  sendNotification,
}: Pick<RequestContext, '_meta' | 'sendNotification'>): ReportProgress | undefined {
  const progressToken = _meta?.progressToken;
  if (progressToken === undefined) return undefined;
  let last = -Infinity;
  return (report) => {
    // Equal values are dropped too, so each report sent is above the one before.
    if (report.progress <= last) return;
    last = report.progress;
    const params = { progressToken, ...report };
    sendNotification({ method: 'notifications/progress', params }).catch(() => undefined); // nobody listens any more
  };
}
