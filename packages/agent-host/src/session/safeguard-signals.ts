// What can be told from an agent's calls and their results, without knowing what it is about.

import type { AgentMessage } from '@earendil-works/pi-agent-core';
import { toolNames } from '@zorlen/chat/contract';
import { canonicalJson, isPlainRecord } from '@zorlen/core';

/** A text that is the same for the same call, however the model orders its arguments. */
export function callSignatureOf(
  toolName: string,
  args: unknown,
  digest: (text: string) => string,
): string {
  return `${toolName}:${digest(canonicalJson(args))}`;
}

const fileFields = ['targetFile', 'path', 'filePath', 'filepath', 'file', 'target'];

export function extractTargetFile(args: unknown): string | undefined {
  if (!isPlainRecord(args)) return undefined;
  const named = fileFields.map((field) => args[field]).find((value) => value != null);
  if (typeof named === 'string') return named;
  const first: unknown = Array.isArray(args.files) ? args.files[0] : undefined;
  return typeof first === 'string' ? first : undefined;
}

/** Whether a search has found nothing. */
export function emptyResult(toolName: string, value: unknown): boolean {
  if (toolName === toolNames.webSearch) return Array.isArray(value) && value.length === 0;
  if (!isPlainRecord(value)) return false;
  if (toolName === toolNames.globSearch) return value.totalFiles === 0;
  const { totalMatches, pendingFiles } = value;
  const isPending = Array.isArray(pendingFiles) && pendingFiles.length > 0;
  return toolName === toolNames.grep && totalMatches === 0 && !isPending;
}

export interface Verification {
  readonly outcome: 'failed' | 'passed';
  /** The files that the run covered. */
  readonly files: readonly string[];
  /** Whether no file was named, so that all were run. */
  readonly coversAll: boolean;
}

/** What a run of tests says of the files. */
export function verification({
  toolName,
  args,
  value,
  isError,
}: {
  readonly toolName: string;
  readonly args: unknown;
  readonly value: unknown;
  readonly isError: boolean;
}): Verification | undefined {
  if (toolName !== toolNames.testModel || isError) return undefined;
  if (!isPlainRecord(args) || !isPlainRecord(value)) return undefined;
  const outcome = outcomeOf(value);
  if (!outcome) return undefined;
  const named = [args.files, value.files, [args.targetFile]].flat();
  const files = [...new Set(named.filter((file) => typeof file === 'string'))];
  return { outcome, files, coversAll: files.length === 0 };
}

function outcomeOf(value: Record<string, unknown>): Verification['outcome'] | undefined {
  const { success } = value;
  const failures = Array.isArray(value.failures) ? value.failures : undefined;
  const { passed, total } = value;
  const isCounted = typeof passed === 'number' && typeof total === 'number';
  if (success === false || (failures && failures.length > 0) || (isCounted && passed < total)) {
    return 'failed';
  }
  const haveAllPassed = isCounted && total > 0 && passed === total && failures?.length === 0;
  return success === true || haveAllPassed ? 'passed' : undefined;
}

/** Whether the last answer makes the call again. Signatures may have further parts behind the call's own. */
export function lastAssistantMatchesSignature(
  messages: readonly AgentMessage[],
  signature: string,
  digest: (text: string) => string,
): boolean {
  const answer = messages.findLast(({ role }) => role === 'assistant');
  if (answer?.role !== 'assistant') return false;
  return answer.content.some((block) => {
    if (block.type !== 'toolCall') return false;
    const own = callSignatureOf(block.name, block.arguments, digest);
    return signature === own || signature.startsWith(`${own}:`);
  });
}
