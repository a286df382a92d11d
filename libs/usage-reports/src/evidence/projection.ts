import type { ObservedTurn } from '@zorlen/agent-host';
import { agentToolNamed, type ToolEffect } from '@zorlen/chat/contract';
import {
  contentScales,
  rootContent,
  sectionCoverage,
  toolContent,
  type ContentScale,
  type ContentSections,
  type SourceFile,
} from './content.ts';
import {
  canonicalEvidence,
  sealed,
  type EvidenceEnvelope,
  type EvidencePayload,
  type EvidenceSource,
} from './envelope.ts';
import type { PurposeGrant } from './grant.ts';
import {
  assessedSuccess,
  contractId,
  foreignTailsOf,
  runLabelsOf,
  turnMeasures,
  type RunContext,
} from './measures.ts';
import { evidenceLimits } from './retained-text.ts';

export interface ProjectionContext extends RunContext {
  readonly grant: PurposeGrant;
  /** The application's version. */
  readonly release: string;
}

/** One thing that a run did. */
export interface RunFact {
  readonly source: EvidenceSource;
  readonly semantic: EvidenceEnvelope['semantic'];
  readonly occurredAt: number;
  readonly lineage: ObservedTurn['sources'];
  readonly fact: EvidencePayload['fact'];
  /** What was said and made, cut to that scale. */
  readonly content?: (scale: ContentScale) => Promise<ContentSections>;
}

export const contentRedactor = 'content-1';

/** The record that may be sent of a fact: with its content only where that is allowed since then, and fits. */
export async function projectedEnvelope(
  context: ProjectionContext,
  run: ObservedTurn,
  item: RunFact,
): Promise<EvidenceEnvelope> {
  const plain = plainEnvelope(context, run, item);
  const since = context.grant.content?.since;
  if (item.content && since !== undefined && item.occurredAt >= since) {
    for (const scale of contentScales) {
      const { input, output } = await item.content(scale);
      const coverage = {
        input: sectionCoverage(input, 'missing'),
        output: sectionCoverage(output, 'missing'),
      };
      const { fact } = item;
      const payload = { plane: 'content', fact, input, output, context: null, parameters: {} };
      const full = { ...plain, coverage, payload: payload as EvidencePayload };
      const envelope = await sealed(full, contentRedactor);
      if (Buffer.byteLength(canonicalEvidence(envelope)) <= evidenceLimits.bytes) return envelope;
    }
  }
  return sealed(plain, 'summary-only');
}

function plainEnvelope(
  context: ProjectionContext,
  run: ObservedTurn,
  { source, semantic, occurredAt, lineage, fact }: RunFact,
): Omit<EvidenceEnvelope, 'projection'> {
  const { grant, release } = context;
  return {
    scope: { principal: grant.principal, project: grant.project },
    source,
    semantic,
    run: {
      id: contractId('run', run.runId),
      chat: contractId('chat', run.chatId),
      turn: run.turnId === undefined ? null : contractId('turn', run.turnId),
      ...turnMeasures(run, runLabelsOf(run, context)),
    },
    execution: {
      termination: run.termination,
      outsideAgent: run.isOutsideAgent,
      tails: foreignTailsOf(run, context, [{ state: 'settled', source, lineage }]),
    },
    versions: { record: 1, application: release },
    task: assessedSuccess(run, effectOf),
    clocks: { occurredAt: new Date(occurredAt).toISOString() },
    retention: { policyEpoch: grant.policyEpoch, protection: grant.protection },
    lineage,
    coverage: { input: 'omitted', output: 'omitted' },
    payload: { plane: 'summary', fact },
  };
}

/** What is told of a run: the run as a whole first, then what it did, each by itself. Nothing of a run that goes on. */
export function factsOf(run: ObservedTurn, sources: readonly SourceFile[]): readonly RunFact[] {
  const { ending, chatId, runId, tools, content } = run;
  if (!ending) return [];
  const checks = tools.flatMap(({ toolName, check }) => (check ? [{ toolName, ...check }] : []));
  const root: RunFact = {
    source: { kind: 'row', chat: chatId, ...ending.source },
    semantic: { kind: 'turn', id: runId },
    occurredAt: ending.at,
    lineage: run.sources,
    fact: { kind: 'turn', failure: ending.failure?.code ?? null, waits: waitsOf(run) },
    ...(content && {
      content: (scale) => rootContent({ ...content, sources, checks }, scale),
    }),
  };
  const calls = tools.map((tool): RunFact => {
    const { call, source, toolName, startedAt, settledAt, output, check } = tool;
    return {
      source: { kind: 'row', chat: chatId, ...source },
      semantic: { kind: 'tool-call', id: `${runId}/${call}` },
      occurredAt: startedAt,
      lineage: [],
      fact: {
        kind: 'tool-call',
        tool: agentToolNamed(toolName)?.name ?? 'other',
        milliseconds: settledAt === undefined ? null : settledAt - startedAt,
        error: output?.isError ?? null,
        check: check?.result ?? null,
      },
      ...(content && { content: (scale) => toolContent(tool, scale) }),
    };
  });
  return [root, ...run.invocations.map(modelCallFact), ...calls, ...approvalFacts(run)];
}

function modelCallFact({
  attemptId,
  purpose,
  modelId,
  startedAt,
  settledAt,
  status,
}: ObservedTurn['invocations'][number]): RunFact {
  return {
    source: { kind: 'invocation', invocation: attemptId },
    semantic: { kind: 'model-call', id: attemptId },
    occurredAt: startedAt,
    lineage: [],
    fact: {
      kind: 'model-call',
      purpose,
      model: contractId('model', modelId),
      milliseconds: settledAt === undefined ? null : settledAt - startedAt,
      status: status ?? null,
    },
  };
}

/** What the person was asked, without the question. */
function approvalFacts({ runId, intervals }: ObservedTurn): RunFact[] {
  return intervals.flatMap((interval) => {
    if (interval.phase !== 'approval') return [];
    const { interruptId, start, end, outcome = null } = interval;
    const interaction = `${runId}/${interruptId}`;
    return {
      source: { kind: 'interaction', interaction },
      semantic: { kind: 'approval', id: interaction },
      occurredAt: start,
      lineage: [],
      fact: {
        kind: 'approval',
        outcome,
        milliseconds: end === undefined ? null : end - start,
      },
    };
  });
}

/** How long people and places were waited for, in milliseconds. */
function waitsOf({ intervals }: ObservedTurn): Readonly<Record<string, number>> {
  const waits: Record<string, number> = { admission: 0, approval: 0 };
  for (const { phase, start, end = start } of intervals) waits[phase]! += end - start;
  return waits;
}

/** Tools of other makers may do anything. */
function effectOf(toolName: string): ToolEffect {
  return agentToolNamed(toolName)?.effect ?? 'anything';
}
