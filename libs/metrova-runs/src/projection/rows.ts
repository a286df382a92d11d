/*
 * Builds the parts of a projection: requirement rows for problems of a run or a whole file, one
 * row for each assertion of a test, the engine's reports, and the kernel evidence behind the
 * models a test has loaded. The functions keep no state and don't change the results they read.
 * Optional fields without a value are left out instead of being set to undefined. An assertion
 * that didn't pass is explained by a single diagnostic, which supplies its code, its message and,
 * for limit categories, its typed limit.
 */
import type { JsonObject } from '@zorlen/core';
import {
  assertionStatus,
  isTimeoutCode,
  metrovaCodes,
  type FileResult,
  type RunLineage,
  type RunnerTest,
} from '@zorlen/metrova';
import { diagnosticCategory, type FailureCategory } from '../categories/failure-category.ts';
import type { KernelEvidence } from '../categories/suggestions.ts';
import { isLimitCategory, typedLimit, type TypedLimit } from '../categories/typed-limit.ts';

/** A requirement and what became of it. */
export interface RequirementRow {
  readonly id: string;
  readonly requirement: string;
  readonly reason: string;
  readonly suggestion: string;
  readonly category?: FailureCategory;
  readonly targetFile: string;
}

type Issue = FileResult['result']['issues'][number];

const timeoutAdvice = {
  suggestion:
    'Keep the assertions and the model as designed. Re-run the timed-out file on its own or raise its timeout; if this host cannot give it the time, report its claims as not decided.',
  category: 'timeout',
} as const;

/** A problem of the run as a whole. */
export function issueRow({ code, message: reason }: Issue, targetFile: string): RequirementRow {
  if (isTimeoutCode(code)) {
    const requirement = 'Every selected Metrova file must finish within its wall-clock bound';
    return { id: code, requirement, reason, ...timeoutAdvice, targetFile };
  }
  if (code === metrovaCodes.runnerAborted || code === metrovaCodes.runnerBailed) {
    return {
      id: code,
      requirement: 'Every selected Metrova file must run',
      reason,
      suggestion:
        'The files in accounting.notRunFiles never started. Re-run them with files: [...]; nothing was asserted for them.',
      category: 'infrastructure',
      targetFile,
    };
  }
  // The answer for every code not handled above, so an issue that needs other advice must get its
  // branch before this point.
  return {
    id: code,
    requirement: 'At least one selected Metrova test must run',
    reason,
    suggestion:
      'Run without filters, or use files/include/exclude/testNamePattern values that select at least one Metrova test.',
    targetFile,
  };
}

/** A file whose tests could not be read. */
export function moduleRow({ file, result }: FileResult): RequirementRow {
  const { issues } = result;
  // All issues of the file go into one row, their messages joined by line breaks. A single timeout
  // code among them is enough for the timeout advice and category; otherwise the row has no
  // category.
  return {
    id: `${file}:bundle`,
    requirement: `Metrova module ${file} must bundle and execute`,
    reason: issues.map(({ message }) => message).join('\n'),
    ...(issues.some(({ code }) => isTimeoutCode(code))
      ? timeoutAdvice
      : { suggestion: 'Fix the Metrova syntax, imports, or referenced project files.' }),
    targetFile: file,
  };
}

export interface AssertionRow {
  /**
   * Position among the test's assertions, counted from 0.
   */
  readonly ordinal: number;
  readonly status: ReturnType<typeof assertionStatus>;
  readonly matcher: string;
  readonly capability?: string;
  /** The id of the load. */
  readonly subject?: string;
  readonly durationMs?: number;
  readonly code?: string;
  readonly message?: string;
  readonly limit?: TypedLimit;
}

export function assertionRows({ assertions }: Pick<RunnerTest, 'assertions'>): {
  readonly assertions?: readonly AssertionRow[];
} {
  // Gives an object without the key, not one with an empty list.
  if (assertions.length === 0) return {};
  const rows = assertions.map((assertion, ordinal): AssertionRow => {
    const { kind: matcher, report, loadId: subject, durationMs, diagnostics = [] } = assertion;
    const status = assertionStatus(assertion);
    // A passed assertion shows no code, message or limit, even if it carries diagnostics. For the
    // others, the first diagnostic of the assertion itself goes before the first one of its
    // report.
    const diagnostic = status === 'passed' ? undefined : (diagnostics[0] ?? report?.diagnostics[0]);
    const category = diagnostic && diagnosticCategory(diagnostic);
    const capability =
      typeof report?.claim.capability === 'string' ? report.claim.capability : undefined;
    // A limit is told in terms of the claim's capability; the matcher's name stands in when the
    // claim has none that is a string.
    const of = { operation: capability ?? matcher, ...(subject !== undefined && { subject }) };
    const limit =
      diagnostic && isLimitCategory(category)
        ? typedLimit(category, { diagnostic, ...of })
        : undefined;
    return {
      ordinal,
      status,
      matcher,
      ...(capability !== undefined && { capability }),
      ...(subject !== undefined && { subject }),
      ...(durationMs !== undefined && { durationMs }),
      ...(diagnostic && { code: diagnostic.code, message: diagnostic.message }),
      ...(limit && { limit }),
    };
  });
  return { assertions: rows };
}

/** What the engine says of each claim, for whoever wants to know exactly. */
export function transportReports({
  assertions,
}: Pick<RunnerTest, 'assertions'>): JsonObject[] | undefined {
  const reports = assertions.flatMap(({ report, loadId }) => {
    if (!report) return [];
    // The canonical forms are taken out of the report and grouped, so canonicalPlan becomes
    // canonical.plan. The clone cuts the tie to the engine's objects, so changing one side doesn't
    // touch the other; it throws on values that can't be cloned, such as functions.
    const { canonicalClaim, canonicalPlan, canonicalResult, ...told } = report;
    const canonical = { claim: canonicalClaim, plan: canonicalPlan, result: canonicalResult };
    return structuredClone({ ...told, ...(loadId !== undefined && { loadId }), canonical });
  });
  // Undefined, not an empty list, when none of the assertions has a report.
  return reports.length > 0 ? (reports as unknown as JsonObject[]) : undefined;
}

/** The kernels that have built what a test has loaded. */
export function loadKernels(
  { assertions }: Pick<RunnerTest, 'assertions'>,
  lineage: RunLineage | undefined,
  kernels: ReadonlyMap<string, KernelEvidence> | undefined,
): KernelEvidence[] {
  if (!kernels || !lineage) return [];
  // An assertion without a loadId yields an empty array, which flatMap drops.
  const named = new Set(assertions.flatMap(({ loadId }) => loadId ?? []));
  // If no assertion names a load, all loads of the lineage count. If load-1 is named and the
  // lineage has load-1 and load-2, only load-1 stays.
  const loads = lineage.loads.filter(({ loadId }) => named.size === 0 || named.has(loadId));
  // Two loads of the same source give its kernel once; a path that the map doesn't know gives
  // nothing.
  const paths = new Set(loads.map(({ evidence }) => evidence.sourcePath));
  return Array.from(paths).flatMap((path) => kernels.get(path) ?? []);
}
