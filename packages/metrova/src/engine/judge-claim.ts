/*
 * Judges one claim of a test about a loaded model and writes the report on it. The expected value
 * is validated, other models in it are looked up, and evidence, scope and cost are checked before
 * a matcher does the measuring. Whatever stops a claim on the way becomes a finding with a
 * diagnostic, so one path builds the report for every outcome. The expected value is also
 * rewritten as plain JSON, because a test may put models or functions into it.
 */
import {
  canonicalJson,
  isPlainRecord,
  messageOf,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import { metrovaCodes } from '../codes.ts';
import type { Evidence } from '../evidence/evidence.ts';
import { expectations, type MatcherName } from '../matchers/expectations.ts';
import type { Finding } from '../matchers/finding.ts';
import { matchers, meshMatchers, type Matcher } from '../matchers/matchers.ts';
import type { ClaimReport, MetrovaDiagnostic, RunnerAssertion } from '../results.ts';
import type { EngineLimits } from './limits.ts';

export interface Claim {
  readonly claimId: string;
  readonly matcher: MatcherName;
  readonly subject: ClaimSubject;
  /** What is expected, as the test wrote it. */
  readonly expected: unknown;
  /**
   * The sum that findOut compares costs with. The engine's maximum is just mentioned in the
   * diagnostic there.
   */
  readonly workUnitLimit: number;
}

export interface ClaimSubject {
  readonly loadId: string;
  /** The names by which a test has chosen something of the model. */
  readonly chosen?: readonly string[];
  readonly evidence: Evidence;
  /** Only a part of the model is loaded. */
  readonly isRegion: boolean;
}

export interface Judging {
  readonly limits: EngineLimits;
  /** What a test handed over as another model. */
  readonly subjectOf: (model: unknown) => ClaimSubject | undefined;
}

/** Whatever is wrong with a claim is its answer: the other claims of the test are judged all the same. */
export async function judgeClaim(claim: Claim, judging: Judging): Promise<RunnerAssertion> {
  const start = performance.now();
  // Since findOut is async, even a synchronous throw in a matcher arrives here as a rejection.
  const finding = await findOut(claim, judging).catch((error: unknown) =>
    undecided(
      'engine-error',
      metrovaCodes.engineFailed,
      `The claim could not be judged: ${messageOf(error)}`,
    ),
  );
  const { claimId, matcher, subject, expected } = claim;
  const { kind, accuracy } = subject.evidence;
  const diagnostics = finding.diagnostic ? [finding.diagnostic] : [];
  // Made from the value as written and not from the parsed one, so a claim with an invalid
  // expectation is reported with what it said.
  const plainExpected = plainOf(expected, judging);
  // JSON has no infinity, so an accuracy that nobody knows is left out of the evidence.
  const report: ClaimReport = {
    claimId,
    status: finding.status,
    polarity: 'positive',
    claim: { capability: matcher, expected: plainExpected },
    result: finding.actual,
    diagnostics,
    evidence: { kind, ...(accuracy !== Infinity && { accuracy }) },
    canonicalClaim: canonicalJson([matcher, plainExpected]),
    canonicalPlan: kind,
    canonicalResult: canonicalJson([finding.status, finding.actual]),
  };
  // Every status but "passed" counts as not passed, including the undecided ones; the report keeps
  // them apart.
  return {
    kind: matcher,
    passed: finding.status === 'passed',
    report,
    diagnostics,
    loadId: subject.loadId,
    durationMs: Math.round(performance.now() - start),
  };
}

/**
 * The first check that fails gives the answer, so a matcher runs only on a valid expectation, the
 * right kind of evidence and an affordable amount of work.
 */
async function findOut(claim: Claim, { limits, subjectOf }: Judging): Promise<Finding> {
  const { matcher: name, subject, workUnitLimit } = claim;
  const matcher = matchers[name] as Matcher;
  const { data: expected, error } = expectations[name].safeParse(claim.expected);
  if (error) {
    // Just the first issue is told. A path of ["size", 1] is written "size.1" with the field
    // "size"; an issue with the value as a whole has an empty path and gets neither.
    const [issue] = error.issues;
    const path = issue!.path.join('.');
    return invalid(`${name}: ${path ? `${path}: ` : ''}${issue!.message}`, issue!.path[0], path);
  }
  // Matchers that compare with nothing yield an empty list here, which passes the check below.
  const others = (matcher.others?.(expected as never) ?? []).map(subjectOf);
  if (!others.every((other) => other !== undefined)) {
    return invalid(`${name} needs another model that loadModel has given.`, 'to', 'to');
  }

  const { evidence } = subject;
  if (matcher.evidence !== 'any' && matcher.evidence !== evidence.kind) {
    return matcher.evidence === 'brep' ? needsBrep(name) : needsMesh(name);
  }
  // A region is enough for claims that involve another model and for toHaveMaterial; the rest
  // would take a part for the whole.
  if (subject.isRegion && others.length === 0 && name !== 'toHaveMaterial') return regionOnly(name);
  // Sizes of 1000 and 500 at an effort of 2 need 3000 units, which a limit of 3000 still allows.
  const required =
    [subject, ...others].reduce((sum, { evidence }) => sum + evidence.size, 0) * matcher.effort;
  if (required > workUnitLimit) {
    const details = { limit: workUnitLimit, maximumLimit: limits.maxWorkUnitLimit, used: required };
    const message = `${name} takes ${required} work units, and ${workUnitLimit} are allowed.`;
    return undecided('limit', metrovaCodes.workBudget, message, { details });
  }
  return matcher.judge(
    evidence,
    expected as never,
    others.map(({ evidence }) => evidence),
  );
}

function undecided(
  status: Finding['status'],
  code: string,
  message: string,
  more: Pick<MetrovaDiagnostic, 'suggestion' | 'details'> = {},
): Finding {
  // With nothing measured, the actual value is null and not undefined, so that it has a place in
  // the JSON of the result.
  return { status, actual: null, diagnostic: { code, severity: 'error', message, ...more } };
}

function invalid(message: string, field: PropertyKey | undefined, path: string): Finding {
  // Keys without a value are left out altogether, not set to undefined.
  const details = { ...(field !== undefined && { field: String(field) }), ...(path && { path }) };
  return undecided('invalid', metrovaCodes.expectationInvalid, message, { details });
}

function needsBrep(name: string): Finding {
  return undecided(
    'unsupported',
    metrovaCodes.evidenceUnsupported,
    `${name} needs exact surfaces, and the model was loaded as a mesh.`,
    {
      details: { matchers: meshMatchers },
      suggestion:
        "Keep the assertion and load the model with loadModel({ file, format: 'step' }), which gives exact surfaces where the kernel has them.",
    },
  );
}

function needsMesh(name: string): Finding {
  return undecided(
    'unsupported',
    metrovaCodes.evidenceUnsupported,
    `${name} needs a mesh, and the model was loaded with exact surfaces.`,
    {
      suggestion: "Keep the assertion and load the model with loadModel({ file, format: 'glb' }).",
    },
  );
}

function regionOnly(name: string): Finding {
  return undecided(
    'inconclusive',
    metrovaCodes.regionScope,
    `${name} tells of a whole model, and only a region of it is loaded.`,
    { suggestion: 'Keep the assertion and load the whole model for it.' },
  );
}

/** What a test has written may be anything. Models stand for themselves by the ids of their loads. */
function plainOf(value: unknown, judging: Judging, depth = 0): JsonValue {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
  if (typeof value === 'number') return Number.isFinite(value) ? value : String(value);
  // Has to come before the tests for arrays and records, or a model could be written out member by
  // member. A load "m1" with "lid" chosen becomes "m1/lid".
  const model = judging.subjectOf(value);
  if (model) return [model.loadId, ...(model.chosen ?? [])].join('/');
  // Ends the descent into values that contain themselves. Strings, numbers and models are handled
  // above, so they are still written at this depth.
  if (depth > 4) return '…';
  if (Array.isArray(value)) {
    // Entries after the hundredth are dropped from the report.
    return value.slice(0, 100).map((entry) => plainOf(entry, judging, depth + 1));
  }
  // An undefined value becomes null and a function the word "function", as neither has a form in
  // JSON.
  if (!isPlainRecord(value)) return value === undefined ? null : typeof value;
  const members = Object.entries(value).map(([key, member]) => [
    key,
    plainOf(member, judging, depth + 1),
  ]);
  return Object.fromEntries(members) as JsonObject;
}
