// Tells the model what the person has answered while its run was paused.

import { agentToolNamed } from '@zorlen/chat/contract';
import { answeredApprovals, type AnsweredApproval } from '../../contract/approvals.ts';
import type { UserMessage } from '../../contract/messages.ts';
import type { ChatLogRow, OpaqueRow } from '../../contract/rows.ts';

export interface ApprovalAnswersOptions {
  /** Whether this computer has asked so, and got this answer. Other questions may be somebody else's words. */
  readonly isNoted: (answered: AnsweredApproval) => boolean;
  /** The ids of the calls that the chat has. */
  readonly callIds: ReadonlySet<string>;
  readonly timestamp: number;
  /** Whether the run won't go on. Its answers are told at the beginning of the next one. */
  readonly ended?: boolean;
}

/** What an attempt has to tell when it begins: the answers of its run, or of the one before a new run. */
export function answersSincePause(
  rows: readonly (ChatLogRow | OpaqueRow)[],
  {
    runId,
    isNewRun,
    ...known
  }: Pick<ApprovalAnswersOptions, 'isNoted' | 'callIds'> & {
    readonly runId: string;
    readonly isNewRun: boolean;
  },
): UserMessage | undefined {
  const options = { timestamp: Date.now(), ...known };
  if (!isNewRun) {
    // The row with which the run goes on has been written already.
    const resumed = rows.findLastIndex(({ type }) => type === 'run.lifecycle');
    return approvalAnswers(rows.slice(0, resumed), runId, options);
  }
  const before = rows.slice(
    0,
    rows.findIndex((row) => row.runId === runId),
  );
  const last = before.at(-1);
  return last && approvalAnswers(before, last.runId, { ...options, ended: true });
}

/** Tells the answers since the run was last going. Nothing when there are none. */
export function approvalAnswers(
  rows: readonly (ChatLogRow | OpaqueRow)[],
  runId: string,
  { timestamp, isNoted, callIds, ended = false }: ApprovalAnswersOptions,
): UserMessage | undefined {
  const lastStart = rows.findLastIndex(
    (row) => row.runId === runId && row.type === 'run.lifecycle' && row.state === 'running',
  );
  const before = answeredApprovals(rows.slice(0, lastStart + 1), runId).length;
  const answers = answeredApprovals(rows, runId)
    .slice(before)
    .filter((answered) => isNoted(answered) || isOfKnownCall(answered, callIds));
  if (answers.length === 0) return undefined;

  const ids = answers.map(({ asked }) => asked.interruptId).join(':');
  const anchorId = `qiv:approval-answer:${ids}`;
  const lines = answers.map((answered) => {
    const { prompt, toolCallId, toolName } = answered.asked;
    const call = `your call ${toolCallId} to ${toolName}`;
    return `- ${answered.outcome}: ${isNoted(answered) ? `"${prompt}" (${call})` : call}`;
  });
  const [header, ofOthers] = ended ? ofEndedRun : ofPausedRun;
  const isDenied = ({ outcome }: { readonly outcome: string }) => outcome === 'denied';
  const footers = [
    ...(answers.every(isDenied) ? [] : [ofOthers]),
    ...(answers.some(isDenied) ? [ofDenied] : []),
  ];
  return {
    id: anchorId,
    role: 'user',
    content: ['<system-reminder>', header, ...lines, ...footers, '</system-reminder>'].join('\n'),
    metadata: {
      qivInternal: {
        kind: 'approval-answer',
        anchorId,
        pruning: 'preserve-until-compaction',
        ...(ended && { opensTurn: true }),
      },
      timestamp,
    },
  };
}

/** An answer to what was asked on another computer is told without a word of the question. */
function isOfKnownCall(
  { asked: { toolName, toolCallId }, resolution }: AnsweredApproval,
  callIds: ReadonlySet<string>,
): boolean {
  const isKnown = toolName !== undefined && agentToolNamed(toolName) !== undefined;
  return isKnown && resolution !== undefined && callIds.has(toolCallId) && !/\s/.test(toolCallId);
}

const ofDenied =
  'They don’t want what is denied. Unless they say otherwise now, do without it, or ask them what to do instead.';
const ofPausedRun = [
  "The run paused for the person's approval, and they answered:",
  'The tool has their answer: call it again with the same input to continue from it; it does not ask again.',
] as const;
const ofEndedRun = [
  "The last run paused for the person's approval, and they answered:",
  'That run has ended, so its answers do not carry into this one: a call that needs approval asks again.',
] as const;
