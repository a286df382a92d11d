/*
 * Reduces a test's run status, its assertions and its diagnostics to a single outcome.
 */
import { isTimeoutCode, metrovaCodes } from '../codes.ts';
import type { MetrovaDiagnostic, RunnerAssertion, RunnerTest } from '../results.ts';

export type TestOutcome =
  | 'passed'
  | 'failed'
  | 'inconclusive'
  | 'unsupported'
  | 'not-run'
  | 'skipped';

export function assertionStatus({
  passed,
  report,
}: Pick<RunnerAssertion, 'passed' | 'report'>):
  | 'passed'
  | 'failed'
  | 'inconclusive'
  | 'unsupported' {
  // Without a report, the passed flag decides. With one, the flag is ignored and the report's
  // status counts.
  if (!report) return passed ? 'passed' : 'failed';
  switch (report.status) {
    case 'passed':
    case 'unsupported':
      return report.status;
    case 'failed':
    case 'invalid':
    case 'engine-error':
      return 'failed';
    default:
      return 'inconclusive';
  }
}

/** A test is what the worst of its claims is. */
export function outcomeOf({ status, assertions, diagnostics }: RunnerTest): TestOutcome {
  // A test that isn't done keeps its status, whatever its claims say.
  if (status !== 'done') return status;
  const outcomes = new Set([...assertions.map(assertionStatus), ...diagnostics.map(outcomeOfStop)]);
  // The order of this list is the ranking: one unsupported and one inconclusive claim make the
  // test inconclusive. A done test with no claims and no diagnostics has passed.
  const worst = (['failed', 'inconclusive', 'unsupported'] as const).find((one) =>
    outcomes.has(one),
  );
  return worst ?? 'passed';
}

/** What it means that a test could not go on. */
function outcomeOfStop({ code }: MetrovaDiagnostic): TestOutcome {
  if (isTimeoutCode(code) || code === metrovaCodes.admissionLimit) return 'inconclusive';
  const isUnsupported =
    code === metrovaCodes.kernelBrepUnsupported || code === metrovaCodes.modelRegionUnsupported;
  return isUnsupported ? 'unsupported' : 'failed';
}
