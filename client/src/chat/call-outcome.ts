import type { ToolOutputMessage } from '@zorlen/agent-host/contract';
import { isPlainRecord, type JsonValue, type PlainRecord } from '@zorlen/core';
import { reasonOf } from '../reason-of.ts';
import type { CallWords } from './tool-words.ts';

export interface CallOutcome {
  readonly state: 'running' | 'done' | 'failed' | 'asked' | 'postponed' | 'cut';
  readonly verb: Exclude<keyof CallWords, 'object'>;
  /** Ends the line of the call. */
  readonly note: string;
  /** Why the call has failed, as a sentence. */
  readonly reason: string;
}

interface Asked {
  readonly progress?: JsonValue | undefined;
  /** What the person has answered, if the call asked first. */
  readonly decision?: string | undefined;
}

/** What became of a call. Some tools answer in order that what they were asked for has failed. */
export function outcomeOf(
  result: Pick<ToolOutputMessage, 'content' | 'isError'> | undefined,
  isRunning: boolean,
  { progress, decision }: Asked = {},
): CallOutcome {
  const pending = (state: CallOutcome['state'], note: string) =>
    ({ state, verb: 'doing', note, reason: '' }) as const;
  if (!result) return isRunning ? pending('running', messageIn(progress)) : pending('cut', cutNote);

  const content: PlainRecord = isPlainRecord(result.content) ? result.content : {};
  const { errorCode, status, exitCode, signal } = content;
  if (errorCode === 'CALL_POSTPONED') return pending('postponed', 'left for later'); // it stood beside one that asks
  if (errorCode === 'APPROVAL_PENDING') {
    if (decision === undefined) return pending('asked', 'asked you first');
    // The agent makes the call again, and that one tells how it went.
    const isAllowed = decision === 'approved';
    const note = isAllowed ? 'you allowed it' : 'you didn’t allow it';
    return { state: 'asked', verb: isAllowed ? 'asked' : 'failed', note, reason: '' };
  }
  const isCut = errorCode === 'USER_INTERRUPTED' || errorCode === 'CLIENT_DISCONNECTED'; // Qiv itself had ended
  if (isCut || (result.isError && status === 'stopped')) {
    return pending('cut', cutNote);
  }
  if (result.isError || content.success === false || status === 'refused') {
    return {
      state: 'failed',
      verb: 'failed',
      note: '',
      reason: sentence(messageIn(result.content)),
    };
  }
  if (Array.isArray(content.kernelIssues) && status === 'error') {
    return { state: 'failed', verb: 'failed', note: '', reason: faultsIn(content.kernelIssues) };
  }
  if (status === 'completed' && (signal !== undefined || (exitCode ?? 0) !== 0)) {
    const note = signal === undefined ? `ended with ${String(exitCode)}` : 'ended early';
    return { state: 'failed', verb: 'done', note, reason: '' };
  }
  return { state: 'done', verb: 'done', note: '', reason: '' };
}

const cutNote = 'interrupted';

function messageIn(value: JsonValue | undefined): string {
  if (typeof value === 'string') return value;
  const message = isPlainRecord(value) ? value.message : undefined;
  return typeof message === 'string' ? message : '';
}

function faultsIn(issues: readonly unknown[]): string {
  const faults = issues.filter(isPlainRecord).filter(({ severity }) => severity === 'error');
  return faults.map(({ message }) => sentence(String(message))).join(' ');
}

const sentence = (text: string) => (text.trim() === '' ? '' : reasonOf(text));
