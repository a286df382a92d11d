/*
 * Turns the outcome of a shell call into one row for the store to append. The mode comes from the
 * approval where that has a valid one, and otherwise from the chat.
 */
import type { ShellCallOutput } from '@zorlen/chat';
import { isPlainRecord } from '@zorlen/core';
import { realPathOf } from '@zorlen/filesystem/location';
import { isPermissionMode, type PermissionStore } from './permission-store.ts';

export interface ShellCall {
  readonly projectRoot: string;
  readonly chatId?: string;
  readonly runId: string;
  readonly toolCallId: string;
  readonly output: ShellCallOutput;
  /** The call asked for more than the agent may do anyway. */
  readonly widened: boolean;
}

/** Keeps what was run, and on whose word. */
export async function recordShellCall(
  store: Pick<PermissionStore, 'modeOf' | 'record'>,
  { projectRoot, chatId, runId, toolCallId, output, widened }: ShellCall,
): Promise<void> {
  const root = realPathOf(projectRoot);
  const approval = isPlainRecord(output.approval) ? output.approval : undefined;
  const isDenied = output.status === 'not-started' && output.code === 'access-denied';
  // Without approval or denial this is false or holds nothing to spread, and the row gets no
  // decision.
  const decision = approval
    ? { outcome: 'granted', approvedBy: approval.approvedBy }
    : isDenied && { outcome: 'denied', deniedBy: 'person' };
  // A function, so that the store is asked only when the approval names no mode. A call outside
  // any chat counts as "ask", whatever the default.
  const ofChat = async () => (chatId === undefined ? 'ask' : store.modeOf(root, chatId));
  await store.record({
    event: 'shell-call',
    projectRoot: root,
    ...(chatId !== undefined && { chatId }),
    runId,
    toolCallId,
    mode: isPermissionMode(approval?.mode) ? approval.mode : await ofChat(),
    ...(widened && decision && { decision }),
    status: output.status,
  });
}
