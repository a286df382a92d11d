import type { KernelIssue } from '@zorlen/types';
import type { OperationFacts } from '../../contracts/operation-facts.ts';
import { readResourceLimit, type ReachedLimit } from '../resource-limit.ts';
import { outcomeOf, type OperationOutcome, type SettleReason } from './operation-outcome.ts';

export type OperationName = 'describe' | 'evaluate' | 'render' | 'export' | 'transcode';

/** One run of an operation, from its request until its caller knows how it ended. */
export interface ClientOperationAttempt extends AttemptFacts {
  readonly operation: OperationName;
  /** Replaced once the host has named it. */
  operationId: string;
  /** Whether the host was asked to tell what it observed of the operation. */
  readonly observing: boolean;
  /** By the monotonic clock, in milliseconds. */
  readonly started: number;
  settled: boolean;
}

export interface AttemptFacts {
  kernel?: string | undefined;
  /** The format that the operation makes, and the one that it converts, if any. */
  format?: string | undefined;
  sourceFormat?: string | undefined;
  /** The format of the model's entry file. */
  entryFormat?: string | undefined;
  plugin?: string | undefined;
}

/** What telemetry learns of one operation. */
export interface ClientOperationRecord {
  readonly operationId: string;
  readonly operation: OperationName;
  readonly kernel: string | undefined;
  readonly outcome: OperationOutcome;
  /** The label of the client's transport. */
  readonly transport: string;
  /** Each code once, in the order of their first issues. */
  readonly issues: readonly string[];
  /** The codes of warnings, each once; those that found no room are counted. */
  readonly adaptations: readonly string[];
  readonly adaptationsDropped: number;
  /** The limit that the operation or its host ran into. */
  readonly limit: ReachedLimit | undefined;
  readonly format: string | undefined;
  readonly plugin: string | undefined;
  readonly sourceFormat?: string;
  readonly entryFormat?: string;
  /** Milliseconds. */
  readonly duration: number;
  readonly worker: OperationFacts | undefined;
  /**
   * - `joined`: `worker` has them.
   * - `none`: the host never answered, so it observed nothing.
   * - `not-observed`: nobody had asked for them.
   * - `missing-timeout`: they were asked for and didn't come in time.
   */
  readonly facts: 'joined' | 'none' | 'not-observed' | 'missing-timeout';
}

const adaptationLimit = 16;

/** The record before the host's facts are known. */
export function recordOf(
  attempt: ClientOperationAttempt,
  reason: SettleReason,
  { transport, settledAt }: { readonly transport: string; readonly settledAt: number },
): ClientOperationRecord {
  const { operationId, operation, kernel, format, plugin, sourceFormat, entryFormat } = attempt;
  const issues = reason.type === 'result' ? reason.result.issues : [];
  const outcome = outcomeOf(reason);
  return {
    operationId,
    operation,
    kernel,
    outcome,
    transport,
    issues: [...new Set(issues.map(({ code }) => code))],
    ...adaptationsOf(issues),
    limit: limitOf(outcome, issues),
    format,
    plugin,
    ...(sourceFormat !== undefined && { sourceFormat }),
    ...(entryFormat !== undefined && { entryFormat }),
    duration: Math.max(0, settledAt - attempt.started),
    worker: undefined,
    facts: 'none',
  };
}

export function adaptationsOf(
  issues: readonly KernelIssue[],
  limit = adaptationLimit,
): Pick<ClientOperationRecord, 'adaptations' | 'adaptationsDropped'> {
  const adaptations = new Set<string>();
  let adaptationsDropped = 0;
  for (const { severity, code } of issues) {
    if (severity !== 'warning' || adaptations.has(code)) continue;
    if (adaptations.size < limit) adaptations.add(code);
    else adaptationsDropped += 1;
  }
  return { adaptations: [...adaptations], adaptationsDropped };
}

/** Kernels put the limit that they ran into among the details of their issue. */
function limitOf(
  outcome: OperationOutcome,
  issues: readonly KernelIssue[],
): ReachedLimit | undefined {
  if (outcome.type === 'terminated') return outcome.detail?.exceeded;
  return issues
    .filter(({ code }) => code === 'RESOURCE_LIMIT')
    .map(({ details }) => readResourceLimit(details))
    .find((limit) => limit !== undefined);
}
