/*
 * Chooses the text that tells an agent what to do about a failed test. The category selects the
 * branch, and the diagnostics, kernels and limit fill in the particulars. Several branches prefer
 * advice that a diagnostic brings along, but, except for region codes, only if it says to keep the
 * assertion or requirement; otherwise a fixed text is used.
 */
import { meshMatchers, metrovaCodes, type MetrovaDiagnostic } from '@zorlen/metrova';
import { diagnosticCategory, isRegionCode, type FailureCategory } from './failure-category.ts';
import type { TypedLimit } from './typed-limit.ts';

/** What is known of the kernel that built a model. */
export interface KernelEvidence {
  readonly kernelId: string;
  /** Whether it exports exact surfaces by itself. */
  readonly directBrepStep: boolean;
}

export interface FailureFacts {
  readonly category: FailureCategory;
  readonly diagnostics: readonly MetrovaDiagnostic[];
  /** The kernels of the models that the test has loaded. */
  readonly kernels: readonly KernelEvidence[];
  /**
   * Read for the capacity and budget categories only. Without it their texts refer to the
   * diagnostic instead of giving numbers.
   */
  readonly limit?: TypedLimit | undefined;
}

const meshMatcherList = meshMatchers.join(', ');

/**
 * Closes the texts for limits that offer no retry.
 */
const notDecided =
  'Keep the assertion and the model as designed, and report the claim as not decided at this capacity.';

const accuracySuggestion =
  "Keep the assertion. The mesh can't decide it: load the model with loadModel({ file, format: 'step' }) where its kernel has exact surfaces, else with a smaller tessellation.linearTolerance and angularTolerance.";

/** Tells the agent what to do. It is to change the model only when that is at fault, and never the requirement. */
export function categorySuggestion({
  category,
  diagnostics,
  kernels,
  limit,
}: FailureFacts): string {
  // Advice on a region goes before the category and isn't filtered by adviceOf. Only the first
  // region diagnostic is asked; if it has no suggestion, the category decides.
  const ofRegion = diagnostics.find(({ code }) => isRegionCode(code))?.suggestion;
  if (ofRegion) return ofRegion;
  // `own` comes from diagnostics of this very category, `any` from all of them. No code leads to
  // "geometry" or "infrastructure", so `own` is undefined for these two and they use `any`.
  const own = adviceOf(diagnostics.filter((one) => diagnosticCategory(one) === category));
  const any = adviceOf(diagnostics);
  // Each category has its case and there is no default, so a new category needs one here or the
  // function returns undefined.
  switch (category) {
    case 'geometry':
      return (
        any ??
        'Change the model so it meets this requirement, using the expected and actual values in the diagnostics. Keep the assertion and its tolerance.'
      );
    case 'invalid-expectation':
      return invalidExpectationSuggestion(diagnostics);
    case 'accuracy':
      return accuracySuggestion;
    case 'timeout':
      // Advice from diagnostics of other categories isn't used here, since it may concern
      // something other than the time.
      return (
        own ??
        'Keep the assertion and the model as designed. Raise testTimeout so the requirement can finish, or re-run only it with testNamePattern; if this host cannot give it the time, report the claim as not decided.'
      );
    case 'analysis-limit':
    case 'resource-limit':
      return capacitySuggestion(category, limit);
    case 'work-budget':
      return budgetSuggestion(limit);
    case 'unsupported-evidence':
      return evidenceSuggestion(kernels, own ?? any);
    case 'model-load':
      return (
        own ??
        any ??
        'Fix the model so it evaluates and exports in the requested format (see the runtime issues), then re-run. Keep the assertion.'
      );
    case 'infrastructure':
      return (
        any ??
        'This is not a geometry verdict. Fix the spec or host problem the diagnostics name and re-run; keep the assertion.'
      );
  }
}

/** Advice that would give up a requirement is none. */
function adviceOf(diagnostics: readonly MetrovaDiagnostic[]): string | undefined {
  const advice = diagnostics.map(({ suggestion }) => suggestion);
  // The first suggestion with the wanted words wins, in upper or lower case: "Loosen the
  // tolerance." is passed over for a later "Keep the assertion and refine the mesh."
  return advice.find(
    (text) => text !== undefined && /\bkeep the (?:assertion|requirement)/i.test(text),
  );
}

export function invalidExpectationSuggestion(diagnostics: readonly MetrovaDiagnostic[]): string {
  const invalid = diagnostics.find(({ code }) => code === metrovaCodes.expectationInvalid);
  // Both are used only if they are text. Field `radius` with path `checks.0` gives "'radius' at
  // checks.0"; a path without a field is left out.
  const { field, path } = invalid?.details ?? {};
  const place = typeof path === 'string' ? ` at ${path}` : '';
  const named = typeof field === 'string' ? `'${field}'${place}` : 'the field the diagnostic names';
  return `Not a geometry verdict: the engine refused this claim because its expectation is malformed (${named}); its other claims still ran. Keep the assertion and the requirement it states: correct the expectation to the matcher's documented fields and values, then re-run.`;
}

export function evidenceSuggestion(
  kernels: readonly KernelEvidence[],
  advice: string | undefined,
): string {
  // One mesh-only kernel among several is enough for this answer, and the advice is then ignored.
  // The Set names a kernel once even if it built several models.
  const meshOnly = kernels.filter(({ directBrepStep }) => !directBrepStep);
  if (meshOnly.length > 0) {
    const ids = Array.from(new Set(meshOnly.map(({ kernelId }) => `'${kernelId}'`))).join(', ');
    return `This matcher needs exact BRep evidence, and kernel ${ids} has no direct STEP/BRep export route, so the matcher is unsupported on this kernel. Keep the requirement and report it as unsupported. Assert what a mesh can answer with the mesh-supported matchers: ${meshMatcherList}.`;
  }
  if (kernels.length > 0) {
    return (
      advice ??
      "Load the model with loadModel({ file, format: 'step' }) for exact BRep evidence and keep the assertion."
    );
  }
  // No kernel is known here, so the text covers both cases: the advice for one with exact
  // surfaces, then the note for a mesh-only one.
  const meshNote = `On a mesh-only kernel this matcher is unsupported; mesh-supported matchers are ${meshMatcherList}.`;
  return `${advice ?? 'Keep the assertion and load evidence that can answer it.'} ${meshNote}`;
}

export function capacitySuggestion(
  category: 'analysis-limit' | 'resource-limit',
  limit: TypedLimit | undefined,
): string {
  // Without a typed limit, only the category tells which kind of limit to name.
  if (!limit) {
    const kind = category === 'resource-limit' ? 'admission' : 'analysis';
    return `Not decided: the ${kind} limit the diagnostic names stops this claim. ${notDecided}`;
  }
  const { operation, name, declared, measured, unit } = limit;
  // The measured value appears only along with the declared one: 1000 and 1200 with the unit
  // "faces" give " (1000 faces; this subject 1200)", while without a declared value both are left
  // out.
  const subject = measured === undefined ? '' : `; this subject ${measured}`;
  const numbers = declared === undefined ? '' : ` (${declared} ${unit}${subject})`;
  return `Not decided: ${operation} needs more than ${name}${numbers}. ${notDecided}`;
}

export function budgetSuggestion(limit: TypedLimit | undefined): string {
  if (!limit) {
    return 'Keep the assertion: the claim exhausted its deterministic work-unit budget (the diagnostic details give limit and used). Raise workUnitLimit for this claim (expectGeo or loadModel option, or test_model workUnitLimit for the whole run) or narrow its selection, then re-run.';
  }
  const { operation, declared, measured, retry } = limit;
  const used = measured === undefined ? '' : `; used ${measured}`;
  const usage = `(${declared} work units${used})`;
  // A retry brings the budget to raise to, so the claim can still be decided by another run.
  // Without one the budget can't be raised on this host, and the claim is to be reported as not
  // decided.
  return retry
    ? `Not decided: ${operation} exhausted its work-unit budget ${usage}. Raise workUnitLimit to ${retry.value} where this claim's budget is set (test_model for the run, or its loadModel or expectGeo option) and re-run; keep the assertion.`
    : `Not decided: ${operation} needs more work units than this host allows ${usage}. ${notDecided}`;
}
