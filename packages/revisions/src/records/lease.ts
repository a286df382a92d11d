import { isPlainRecord } from '@zorlen/core';

/** Says that an agent's run works in a checkout. It stays until the run's outcome is written into its chat. */
export interface LeaseRecord {
  readonly runId: string;
  readonly turnId: string;
  readonly chatId: string;
  readonly checkoutId: string;
  readonly attempt: number;
  /** Milliseconds since 1970. */
  readonly startedAt: number;
  readonly headRevisionId?: string;
  /** Names the running host that owns the run. */
  readonly holder?: string;
  /** The commands that may still write into the checkout. */
  readonly executionIds?: readonly string[];
  /** What the person asked for, so that the result has its title also after a restart. */
  readonly request?: string;
  /** The files that its tools have changed, and folders of such files. */
  readonly paths?: readonly string[];
  /** It may have changed any other file, too: it has run a command, or is another maker's agent. */
  readonly isWide?: boolean;
  /** What other agents had changed when it began. */
  readonly othersPaths?: readonly string[];
}

export function leaseFileName(runId: string): string {
  return `${encodeURIComponent(runId)}.json`;
}

/** Returns nothing when the text is no lease of the run that the file is named for. */
export function parseLeaseRecord(fileName: string, text: string): LeaseRecord | undefined {
  const value = jsonOf(text);
  if (!isPlainRecord(value)) return undefined;
  const { runId, turnId, chatId, checkoutId, attempt = 0, startedAt, holder, executionIds } = value;
  const { request, paths, isWide, othersPaths } = value;
  const headRevisionId = value['headRevisionId'] ?? value['baseRevisionId']; // as it was called once
  if (!isName(runId) || !isName(turnId) || !isName(chatId) || !isName(checkoutId)) return undefined;
  if (fileName !== leaseFileName(runId)) return undefined;
  if (!Number.isFinite(startedAt) || !Number.isSafeInteger(attempt) || Number(attempt) < 0) {
    return undefined;
  }
  if (headRevisionId !== undefined && typeof headRevisionId !== 'string') return undefined;
  if (holder !== undefined && !isName(holder)) return undefined;
  if (executionIds !== undefined && !isListOfNames(executionIds)) return undefined;
  return Object.freeze({
    runId,
    turnId,
    chatId,
    checkoutId,
    attempt: Number(attempt),
    startedAt: Number(startedAt),
    ...(headRevisionId !== undefined && { headRevisionId }),
    ...(holder !== undefined && { holder }),
    ...(executionIds !== undefined && { executionIds }),
    ...(typeof request === 'string' && { request }),
    ...(isListOfNames(paths) && { paths }),
    ...(isWide === true && { isWide }),
    ...(isListOfNames(othersPaths) && { othersPaths }),
  });
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function isListOfNames(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isName) && new Set(value).size === value.length;
}
