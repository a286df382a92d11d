/*
 * Turns the result of one test file into rows for a report: open tests with reason and advice,
 * passed ones in short, and an entry for each test. projectTest makes the entries first, and their
 * status decides which tests get a failure row. Such a row is built from the entry and the test
 * together, as the diagnostics are only in the latter. Where the category is a limit, the advice
 * also gets a typed record of it.
 */
import { isPlainRecord, type JsonObject } from '@zorlen/core';
import {
  outcomeOf,
  runLineageSchema,
  type FileResult,
  type LoadLineage,
  type ModuleAccounting,
  type RunLineage,
  type RunnerAssertion,
  type RunnerTest,
  type TestOutcome,
} from '@zorlen/metrova';
import { diagnosticCategory, failureCategory } from '../categories/failure-category.ts';
import { categorySuggestion, type KernelEvidence } from '../categories/suggestions.ts';
import { isLimitCategory, typedLimit } from '../categories/typed-limit.ts';
import {
  assertionRows,
  loadKernels,
  moduleRow,
  transportReports,
  type AssertionRow,
  type RequirementRow,
} from './rows.ts';

export interface TestEntry {
  readonly id: string;
  readonly requirement: string;
  readonly targetFile: string;
  readonly status: TestOutcome;
  readonly ordinal?: number;
  readonly assertions?: readonly AssertionRow[];
  readonly reports?: readonly JsonObject[];
}

export interface FileProjection {
  /**
   * Not one row per failed test: a file without success adds a row of its own in front.
   */
  readonly failures: readonly RequirementRow[];
  readonly passes: readonly Pick<RequirementRow, 'id' | 'requirement' | 'targetFile'>[];
  readonly tests: readonly TestEntry[];
  readonly lineage?: { readonly file: string; readonly lineage: RunLineage };
  readonly sourceRevisions: readonly NonNullable<LoadLineage['evidence']['sourceRevision']>[];
  readonly counts?: ModuleAccounting;
}

export type KernelEvidences = ReadonlyMap<string, KernelEvidence>;

export function projectMetrovaFile(
  fileResult: FileResult,
  kernels?: KernelEvidences,
): FileProjection {
  const { file, result } = fileResult;
  const { success, tests, accounting } = result;
  // The parsed lineage, and not the raw one, is what all the steps below use.
  const lineage = result.lineage && runLineageSchema.parse(result.lineage);
  const projected = tests.map((test) => ({ test, entry: projectTest(file, test) }));
  const failures = projected.flatMap(({ test, entry }) =>
    isOpen(entry.status) ? failureRow(entry, test, loadKernels(test, lineage, kernels)) : [],
  );
  const passed = projected.filter(({ entry }) => entry.status === 'passed');
  // A file can lack success without any open test, and its own row then keeps it from looking
  // fine. With two open tests as well, there are three rows.
  return {
    failures: success ? failures : [moduleRow(fileResult), ...failures],
    passes: passed.map(({ entry: { id, requirement, targetFile } }) => ({
      id,
      requirement,
      targetFile,
    })),
    tests: projected.map(({ entry }) => entry),
    ...(lineage && { lineage: { file, lineage } }),
    sourceRevisions: (lineage?.loads ?? []).flatMap(
      ({ evidence }) => evidence.sourceRevision ?? [],
    ),
    ...(accounting && { counts: { ...accounting } }),
  };
}

export function projectTest(file: string, test: RunnerTest): TestEntry {
  const status = outcomeOf(test);
  // Only the reports are filtered; the rows below are made from the whole test.
  const reports = transportReports({ assertions: test.assertions.filter(tellsMore) });
  return {
    ...identityOf(file, test),
    status,
    ordinal: test.ordinal,
    ...assertionRows(test),
    ...(reports && { reports }),
  };
}

/**
 * Reports on claims that have passed say nothing that their rows don't, unless the claim has limits: people then ask how much
 * it is, and agents would guess.
 */
function tellsMore({ passed, report }: RunnerAssertion): boolean {
  const expected = report?.claim.expected;
  // A passed claim that expects { atMost: 5 } keeps its report, while one that expects just 5
  // doesn't. Failed claims keep theirs in either case.
  return !passed || (isPlainRecord(expected) && ('atLeast' in expected || 'atMost' in expected));
}

export function identityOf(
  file: string,
  { suite, name, ordinal }: Pick<RunnerTest, 'suite' | 'name'> & { readonly ordinal?: number },
) {
  // In 'box.test.ts', a test 'is closed' of the suite 'Box' has the requirement 'Box > is closed'.
  // With the ordinal 3 its id is 'box.test.ts:3', and without one 'box.test.ts:Box > is closed'.
  // An ordinal of 0 is used like any other.
  const requirement = [...suite, name].join(' > ');
  return { id: `${file}:${ordinal ?? requirement}`, requirement, targetFile: file };
}

/**
 * Tests with an outcome that is neither one of these nor 'passed' show up in the list of tests
 * only.
 */
function isOpen(status: TestOutcome): boolean {
  return status === 'failed' || status === 'inconclusive' || status === 'unsupported';
}

function failureRow(
  { id, requirement, targetFile }: TestEntry,
  test: RunnerTest,
  kernels: readonly KernelEvidence[],
): RequirementRow {
  // The test's own diagnostics come before those of its claims, and the reason lists the messages
  // in this order.
  const ofClaims = test.assertions.flatMap(({ diagnostics = [] }) => diagnostics);
  const diagnostics = [...test.diagnostics, ...ofClaims];
  const category = failureCategory(test, diagnostics);
  // Advice for a claim that is undecided is of no use where another one has failed.
  const advising =
    category === 'geometry'
      ? diagnostics.filter((one) => diagnosticCategory(one) === undefined)
      : diagnostics;
  // The reason keeps the messages of all diagnostics, even of those that were left out for the
  // advice.
  return {
    id,
    requirement,
    reason: diagnostics.map(({ message }) => message).join('\n'),
    suggestion: categorySuggestion({
      category,
      diagnostics: advising,
      kernels,
      limit: isLimitCategory(category) ? limitOf(test, category) : undefined,
    }),
    category,
    targetFile,
  };
}

function limitOf(
  { assertions, diagnostics }: RunnerTest,
  category: ReturnType<typeof failureCategory>,
) {
  // The first claim with a diagnostic of this category decides, even if typedLimit can make
  // nothing of it; later claims aren't tried.
  for (const { kind, loadId, diagnostics: own = [] } of assertions) {
    const diagnostic = own.find((one) => diagnosticCategory(one) === category);
    const subject = loadId === undefined ? {} : { subject: loadId };
    if (diagnostic) return typedLimit(category, { diagnostic, operation: kind, ...subject });
  }
  // Reached if no claim has such a diagnostic. The test's own ones name no claim, so the limit is
  // put down to 'loadModel', without a subject.
  const diagnostic = diagnostics.find((one) => diagnosticCategory(one) === category);
  return diagnostic && typedLimit(category, { diagnostic, operation: 'loadModel' });
}
