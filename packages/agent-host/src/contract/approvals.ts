// What the rows of a chat tell of the approvals that tools have asked for, and of the person's answers.

import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { resolutionOf } from './resolution.ts';
import type { ChatLogRow, ChatLogRowOf, OpaqueRow } from './rows.ts';
import type { ApprovalResolution } from './turn-engine.ts';

type Rows = readonly (ChatLogRow | OpaqueRow)[];

export interface AskedApproval {
  readonly interruptId: string;
  readonly prompt: string;
  /** Equal keys stand for the same approval. */
  readonly key: string | undefined;
  /** Absent when an outside agent asked for something of its own. */
  readonly toolName: string | undefined;
  readonly toolCallId: string;
  /** Describes the action to the person. */
  readonly payload: PlainRecord;
}

export interface AnsweredApproval {
  readonly asked: AskedApproval;
  readonly outcome: string;
  /** Absent when the outcome is none that this version knows. */
  readonly resolution: ApprovalResolution | undefined;
  /** The command that brought the answer. */
  readonly commandId: string | undefined;
}

/** The approval in the payload of a requested interrupt, if it is one. */
export function askedApprovalOf(interruptId: string, request: unknown): AskedApproval | undefined {
  if (!isPlainRecord(request) || !isPlainRecord(request.context)) return undefined;
  const { approvalKey, approvalTool, approvalCall, ...payload } = request.context;
  return {
    interruptId,
    prompt: textOf(request.prompt) ?? '',
    key: textOf(approvalKey),
    toolName: textOf(approvalTool),
    toolCallId: textOf(approvalCall) ?? '',
    payload,
  };
}

/** What an outside agent asks with. It can't claim to be a tool of ours, for which the answer would then count too. */
export function outsidePayload(payload: unknown): unknown {
  if (!isPlainRecord(payload)) return payload;
  const { approvalKey: _key, approvalTool: _tool, approvalCall: _call, ...others } = payload;
  return others;
}

/** The person's answers in a run, in their order. */
export function answeredApprovals(rows: Rows, runId: string): AnsweredApproval[] {
  const asked = new Map<string, AskedApproval>();
  const answered: AnsweredApproval[] = [];
  for (const row of rows) {
    if (row.runId !== runId || row.type !== 'interrupt.recorded') continue;
    const { interruptId, phase, payload, commandId } = row as ChatLogRowOf<'interrupt.recorded'>;
    if (phase === 'requested') {
      const request = askedApprovalOf(interruptId, payload);
      if (request) asked.set(request.interruptId, request);
      continue;
    }
    const request = asked.get(interruptId);
    const outcome = isPlainRecord(payload) ? textOf(payload.outcome) : undefined;
    if (!request || outcome === undefined) continue;
    const resolution = resolutionOf(interruptId, payload);
    answered.push({ asked: request, outcome, resolution, commandId });
  }
  return answered;
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
