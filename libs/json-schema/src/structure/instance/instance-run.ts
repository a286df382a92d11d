import { formatPointer, type PlainRecord } from '@zorlen/core';
import type { MatchPattern, Pattern } from '../../patterns/index.ts';
import { equalityKey } from '../equality.ts';
import { shown, type StructureFinding } from '../findings.ts';

/** Judges a value and adds what it finds to the run. */
export type ValueCheck = (value: unknown, run: InstanceRun) => void;

/** One check of one value: where it stands, and what was found so far. */
export interface InstanceRun {
  readonly matches: MatchPattern;
  /** The keys from the root to the value being judged. */
  readonly path: (string | number)[];
  readonly findings: StructureFinding[];
  /** Findings that hold whatever the other branches say, since a judgement is missing. */
  readonly refusals: StructureFinding[];
  /** The member that chose the schema of an inline choice, by the choice's value. */
  readonly selectors: Map<object, string>;
  openChecks: number;
  work: number;
}

export function startRun(matches: MatchPattern): InstanceRun {
  return {
    matches,
    path: [],
    findings: [],
    refusals: [],
    selectors: new Map(),
    openChecks: 0,
    work: 0,
  };
}

/** Ends a check that follows references for ever, or whose schema doubles the work at every step. */
export class CheckTooLarge extends Error {}

const MAX_WORK = 5_000_000; // about a second

/** Counts what a check costs, in steps that take as long as a small check. */
export function spend(run: InstanceRun, steps: number): void {
  run.work += steps;
  if (run.work > MAX_WORK) throw new CheckTooLarge();
}

export function spendOnText(run: InstanceRun, text: string): void {
  spend(run, text.length / 64);
}

/** The key that equal values share. */
export function keyOf(value: unknown, run: InstanceRun): unknown {
  const key = equalityKey(value);
  if (typeof key === 'string') spend(run, key.length / 8); // lists and objects are written out for it
  return key;
}

export function report(run: InstanceRun, code: StructureFinding['code'], message: string): void {
  spend(run, 10);
  run.findings.push(findingHere(run, code, message));
}

/** A finding about the value that is being judged. */
export function findingHere(
  run: InstanceRun,
  code: StructureFinding['code'],
  message: string,
): StructureFinding {
  return { code, message, path: `#${formatPointer(run.path)}` };
}

export function checkMember(
  check: ValueCheck,
  container: PlainRecord | readonly unknown[],
  key: string | number,
  run: InstanceRun,
): void {
  run.path.push(key);
  check((container as PlainRecord)[key], run);
  run.path.pop();
}

/** What a check finds, without keeping it. */
function probe(check: ValueCheck, value: unknown, run: InstanceRun): StructureFinding[] {
  const earlier = run.findings.length;
  check(value, run);
  return run.findings.splice(earlier);
}

export function fits(check: ValueCheck, value: unknown, run: InstanceRun): boolean {
  return probe(check, value, run).length === 0;
}

/** Whether a member passes the check. Its place matters to what it may hold. */
export function memberFits(
  check: ValueCheck,
  container: PlainRecord | readonly unknown[],
  key: string | number,
  run: InstanceRun,
): boolean {
  const earlier = run.findings.length;
  checkMember(check, container, key, run);
  return run.findings.splice(earlier).length === 0;
}

const MAX_REASON_CHARACTERS = 200; // reasons have reasons, and schemas may double them at every step

/** Why a value fits none of the checks, or nothing when it fits one. */
export function misfitOf(
  checks: readonly ValueCheck[],
  value: unknown,
  run: InstanceRun,
): string | undefined {
  const reasons: string[] = [];
  for (const check of checks) {
    const [finding] = probe(check, value, run);
    if (finding === undefined) return undefined;
    reasons.push(finding.message);
  }
  return reasons.slice(0, 5).join('; ').slice(0, MAX_REASON_CHARACTERS);
}

/** Whether a text matches. A text that can't be judged in time is refused whatever the answer is used for. */
export function isMatch(pattern: Pattern, text: string, run: InstanceRun): boolean {
  const answer = run.matches(pattern, text);
  if (answer === undefined) {
    const message = `${shown(text)} takes too long to check against the pattern ${shown(pattern.source)}`;
    run.refusals.push(findingHere(run, 'INSTANCE_STRING_PATTERN_MISMATCH', message));
  }
  return answer ?? true;
}
