/*
 * Condenses the loosely typed result of a test run into one verdict and two sorted lists, so that
 * runs can be compared. checkOf takes unknown content and drops the parts that have the wrong
 * shape instead of throwing. The verdict is the run's own status when that is a known result, and
 * is otherwise worked out from the single tests.
 */
import { isPlainRecord } from '@zorlen/core';

const checkResults = ['passed', 'failed', 'inconclusive', 'unsupported', 'not-run'] as const;
export type CheckResult = (typeof checkResults)[number];

/** What a run of geometric tests has found, and for which sources. */
export interface ObservedCheck {
  readonly result: CheckResult;
  /** An entry file, a NUL, a file that it read, "=" and the file's digest. */
  readonly revision: readonly string[];
  /** A test file, "#" and the number of the requirement. */
  readonly requirements: readonly string[];
}

/** Returns what a run of tests has found. Nothing when the content is no result of tests. */
export function checkOf(content: unknown): ObservedCheck | undefined {
  if (!isPlainRecord(content) || !Array.isArray(content.tests)) return undefined;
  const tests = content.tests.filter(isPlainRecord);
  const { omittedTests, runStatus, timeout } = content;
  // A status that is no string becomes "unknown", which can never count as passed.
  const statuses = tests.map(({ status }) =>
    status === 'skipped' ? 'not-run' : typeof status === 'string' ? status : 'unknown',
  );
  const isOmitting = typeof omittedTests === 'number' && omittedTests > 0;
  return {
    result: isCheckResult(runStatus) ? runStatus : resultOfTests(statuses, Boolean(timeout)),
    revision: sortedOnce(revisionsIn(content.sourceRevisions)),
    requirements: sortedOnce([
      ...tests.flatMap(requirementOf),
      ...(isOmitting ? [`#omitted:${omittedTests}`] : []),
    ]),
  };
}

/**
 * The order of the steps is the ranking. A failure wins even when time ran out; no tests at all,
 * or time over, rules out "passed". Thus "unsupported" and "passed" in time give "unsupported",
 * and "passed" with "skipped" gives "not-run".
 */
export function resultOfTests(statuses: readonly string[], timedOut: boolean): CheckResult {
  if (statuses.includes('failed')) return 'failed';
  if (statuses.length === 0) return timedOut ? 'inconclusive' : 'not-run';
  if (!timedOut && statuses.every((status) => status === 'passed')) return 'passed';
  if (timedOut || statuses.includes('inconclusive')) return 'inconclusive';
  return statuses.includes('unsupported') ? 'unsupported' : 'not-run';
}

function isCheckResult(value: unknown): value is CheckResult {
  return checkResults.includes(value as CheckResult);
}

/**
 * The ordinal goes before the id: "b.ts" with ordinal 1 gives "b.ts#1". Without a file or a usable
 * name the test yields no requirement.
 */
function requirementOf({ targetFile, ordinal, id }: Record<string, unknown>): string[] {
  const isNamed = typeof ordinal === 'number' || typeof ordinal === 'string';
  const name = isNamed ? ordinal : id;
  const isKnown = typeof name === 'number' || typeof name === 'string';
  return typeof targetFile === 'string' && isKnown ? [`${targetFile}#${name}`] : [];
}

function revisionsIn(sourceRevisions: unknown): string[] {
  if (!Array.isArray(sourceRevisions)) return [];
  return sourceRevisions.filter(isPlainRecord).flatMap(({ entry, files }) => {
    if (typeof entry !== 'string' || !isPlainRecord(files)) return [];
    // Entry "m" with { a: '1', odd: 3 } gives one text for a; the digest that is no string is
    // skipped.
    return Object.entries(files).flatMap(([path, digest]) =>
      typeof digest === 'string' ? [`${entry}\0${path}=${digest}`] : [],
    );
  });
}

/**
 * Sorting makes the lists independent of the order in which tests and files were reported.
 */
function sortedOnce(texts: readonly string[]): string[] {
  return [...new Set(texts)].toSorted();
}
