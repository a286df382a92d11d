// What a run amounts to, in numbers and ids that name nobody.

import type { ObservedTurn } from '@zorlen/agent-host';
import type { ToolEffect } from '@zorlen/chat/contract';
import { canonicalEvidence, digestOf, type EvidenceSource } from './envelope.ts';

type Tool = ObservedTurn['tools'][number];

export interface RunContext {
  /** The host's label in the records. */
  readonly host?: string;
  /** Whether this host has written the chat's log in that time of leadership. */
  readonly ownsEpoch: (leaderEpoch: string) => boolean;
}

/** An id that is the same for the same value everywhere, and leads nobody back to it. */
export function contractId(kind: string, value: string): string {
  return `${kind}:${digestOf(canonicalEvidence([kind, value])).slice(0, 32)}`;
}

export interface Candidate {
  readonly state: 'pending' | 'settled';
  readonly source: EvidenceSource;
  readonly lineage: ObservedTurn['sources'];
}

/** What the run's facts have seen of logs that others write. */
export function foreignTailsOf(
  { sources, ending }: Pick<ObservedTurn, 'sources' | 'ending'>,
  { ownsEpoch }: Pick<RunContext, 'ownsEpoch'>,
  candidates: readonly Candidate[],
) {
  const tails = new Map<string, { facts: number; through: number }>();
  const tailOf = (leaderEpoch: string) =>
    tails.getOrInsertComputed(leaderEpoch, () => ({ facts: 0, through: 0 }));
  const noteSeen = (seen: ObservedTurn['sources']) => {
    for (const { leaderEpoch, sequence } of seen) {
      if (ownsEpoch(leaderEpoch)) continue;
      const tail = tailOf(leaderEpoch);
      tail.through = Math.max(tail.through, sequence);
    }
  };
  for (const { state, source, lineage } of candidates) {
    if (state === 'pending') continue;
    noteSeen(lineage);
    if (source.kind === 'row' && !ownsEpoch(source.leaderEpoch)) {
      tailOf(source.leaderEpoch).facts += 1;
    }
  }
  noteSeen(sources);
  const open = ending ? undefined : sources.at(-1)?.leaderEpoch;
  return Array.from(tails, ([epoch, tail]) => ({
    epoch: contractId('epoch', epoch),
    ...tail,
    open: epoch === open,
  })).toSorted((first, second) => (first.epoch < second.epoch ? -1 : 1));
}

export function runLabelsOf(
  { invocations, kernel }: Pick<ObservedTurn, 'invocations' | 'kernel'>,
  { host }: Pick<RunContext, 'host'>,
) {
  const model = invocations.findLast(({ purpose }) => purpose === 'generation')?.modelId;
  return {
    host: host ?? null,
    kernel: kernel === undefined ? null : contractId('kernel', kernel),
    model: model === undefined ? null : contractId('model', model),
  };
}

export function turnMeasures(
  { finalRevision, filesChanged = 0, priorTurns = 0, tools, invocations }: ObservedTurn,
  labels: ReturnType<typeof runLabelsOf>,
) {
  const checks = (result: string) =>
    tools.filter(({ output, check }) => output && check?.result === result).length;
  return {
    startRevision: null,
    finalRevision:
      finalRevision === undefined
        ? null
        : digestOf(canonicalEvidence(['host-revision', finalRevision])),
    filesChanged,
    checksPassed: checks('passed'),
    checksFailed: checks('failed'),
    priorTurns,
    modelCalls: invocations.filter(({ purpose }) => purpose === 'generation').length,
    toolCalls: tools.length,
    ...labels,
  };
}

/** The effects after which a model may have another shape. */
const changingEffects: readonly ToolEffect[] = ['file', 'design', 'anything'];
const checksAssessor = 'geometry-checks';

/** Whether checks have shown that the design, as the run has left it, does what it should. */
export function assessedSuccess(
  { termination, tools }: Pick<ObservedTurn, 'termination' | 'tools'>,
  effectOf: (toolName: string) => ToolEffect,
): { readonly success: 'verified' | 'failed' | 'unknown'; readonly assessment: string | null } {
  const unknown = { success: 'unknown', assessment: null } as const;
  if (termination !== 'completed') return unknown;
  const changes = tools.filter(({ toolName }) => changingEffects.includes(effectOf(toolName)));
  const counts = ({ output, check, startedAt }: Tool) =>
    output !== undefined &&
    check !== undefined &&
    check.revision.length > 0 &&
    changes.every(({ settledAt }) => settledAt !== undefined && settledAt <= startedAt);
  const results = tools.filter(counts).map(({ check }) => check!.result);
  if (results.includes('failed')) return { success: 'failed', assessment: checksAssessor };
  if (results.includes('passed')) return { success: 'verified', assessment: checksAssessor };
  return unknown;
}
