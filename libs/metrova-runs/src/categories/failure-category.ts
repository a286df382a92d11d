/*
 * Sorts a failed test into one category by its assertions and diagnostics. A diagnostic gets the
 * category of the first rule that fits one of its codes; failed assertions may add "geometry"; a
 * fixed priority then picks one category out of those found. Both lists depend on their order: the
 * first decides within a diagnostic, the second between diagnostics.
 */
import {
  isTimeoutCode,
  metrovaCodes,
  type MetrovaDiagnostic,
  type RunnerTest,
} from '@zorlen/metrova';

/** Why a requirement isn't met. Only "geometry" says that the model is at fault. */
export type FailureCategory =
  | 'timeout'
  | 'invalid-expectation'
  | 'accuracy'
  | 'analysis-limit'
  | 'resource-limit'
  | 'work-budget'
  | 'unsupported-evidence'
  | 'model-load'
  | 'geometry'
  | 'infrastructure';

/**
 * The order of the entries counts, not that of the codes: a diagnostic with a timeout code among
 * its causes is a "timeout", whatever its own code says. No entry leads to "geometry" or
 * "infrastructure".
 */
const categoryOfCode: readonly (readonly [FailureCategory, (code: string) => boolean])[] = [
  ['timeout', isTimeoutCode],
  ['invalid-expectation', (code) => code === metrovaCodes.expectationInvalid],
  ['accuracy', (code) => code === metrovaCodes.meshTooCoarse],
  ['analysis-limit', (code) => code === metrovaCodes.analysisLimit],
  ['resource-limit', (code) => code === metrovaCodes.admissionLimit],
  ['work-budget', (code) => code === metrovaCodes.workBudget],
  ['unsupported-evidence', isEvidenceCode],
  ['model-load', (code) => /^METROVA_(?:NATIVE|MODEL)_/.test(code)],
  ['model-load', (code) => code === 'METROVA_CANONICAL_EXPORT_UNSUPPORTED'],
];

export function diagnosticCategory(
  diagnostic: Pick<MetrovaDiagnostic, 'code' | 'details'>,
): FailureCategory | undefined {
  const codes = codesOf(diagnostic);
  return categoryOfCode.find(([, isMeant]) => codes.some(isMeant))?.[0];
}

/** What the agent can do most about comes first. */
const priority: readonly FailureCategory[] = [
  'geometry',
  'model-load',
  'invalid-expectation',
  'accuracy',
  'unsupported-evidence',
  'work-budget',
  'analysis-limit',
  'resource-limit',
  'timeout',
];

export function failureCategory(
  { assertions }: Pick<RunnerTest, 'assertions'>,
  diagnostics: readonly MetrovaDiagnostic[],
): FailureCategory {
  // Diagnostics without a category leave undefined in the set, which no entry of `priority`
  // matches.
  const categories = new Set(diagnostics.map(diagnosticCategory));
  // A report decides by its status. Without one, an assertion that hasn't passed counts against
  // the model if none of its own diagnostics has a category, which is also so when it has no
  // diagnostics. The inner `diagnostics` hides the parameter of that name.
  const isGeometryAtFault = assertions.some(({ passed, report, diagnostics = [] }) =>
    report
      ? report.status === 'failed'
      : passed !== true && diagnostics.every((one) => diagnosticCategory(one) === undefined),
  );
  const hasThrown = diagnostics.some(({ code }) => code === metrovaCodes.testFailed);
  // The only source of "geometry". With a testFailed code present, failed assertions don't count,
  // and the other categories or "infrastructure" decide.
  if (isGeometryAtFault && !hasThrown) categories.add('geometry');
  return priority.find((category) => categories.has(category)) ?? 'infrastructure';
}

function isEvidenceCode(code: string): boolean {
  return (
    code === metrovaCodes.evidenceUnsupported ||
    code === metrovaCodes.kernelBrepUnsupported ||
    isRegionCode(code)
  );
}

/** Whether a part of a model was asked for that can't be had, or can't answer. */
export function isRegionCode(code: string): boolean {
  return code === metrovaCodes.regionScope || code === metrovaCodes.modelRegionUnsupported;
}

/** The codes of a diagnostic: its own, and those of what has caused it. */
function codesOf({ code, details }: Pick<MetrovaDiagnostic, 'code' | 'details'>): string[] {
  // Details are loosely typed, so other values are dropped: code "A" with codes ["B", 3] gives
  // ["A", "B"].
  const causes = details?.['codes'];
  return [code, ...(Array.isArray(causes) ? causes.filter((one) => typeof one === 'string') : [])];
}
