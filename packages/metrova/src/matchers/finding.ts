import type { JsonObject, JsonValue } from '@zorlen/core';
import { metrovaCodes } from '../codes.ts';
import type { ClaimStatus, MetrovaDiagnostic } from '../results.ts';
import type { Amount } from './expectations.ts';

/** What a matcher has found out. */
export interface Finding {
  readonly status: ClaimStatus;
  /** What was measured. */
  readonly actual: JsonValue;
  readonly diagnostic?: MetrovaDiagnostic;
}

export interface Comparison {
  /** Such as "The volume". */
  readonly what: string;
  readonly unit: string;
  readonly actual: number;
  readonly expected: Amount;
  /** The tolerance where the expectation names none. */
  readonly tolerance: number;
  /** How far the model's own number may be from the measured one. */
  readonly accuracy: number;
  readonly rounding: number;
  /** Also a limit that is met says nothing, unless by more than the accuracy. */
  readonly isCoarse?: boolean | undefined;
}

/** Tells by how much a number misses what it should be. */
export function compare(comparison: Comparison): Finding {
  const { what, unit, actual, expected, accuracy, rounding } = comparison;
  const { tolerance = comparison.tolerance } = expected;
  const lowest = Math.max(
    expected.atLeast ?? -Infinity,
    expected.value === undefined ? -Infinity : expected.value - tolerance,
  );
  const highest = Math.min(
    expected.atMost ?? Infinity,
    expected.value === undefined ? Infinity : expected.value + tolerance,
  );
  const off = Math.max(lowest - actual, actual - highest) - rounding;
  const isMet = off <= 0;
  if (isMet && !isDoubtful(comparison)) return { status: 'passed', actual };

  const shown = formatApart(actual, lowest, highest);
  const difference =
    expected.value === undefined ? Math.max(off, 0) + rounding : Math.abs(actual - expected.value);
  const miss = `${formatNumber(difference)}${unit} too ${actual < lowest ? 'little' : 'much'}`;
  const wanted = textOf(expected, tolerance, unit);
  const message = isMet
    ? `${what} is ${shown}${unit}, and should be ${wanted}.`
    : `${what} is ${shown}${unit}, but should be ${wanted}: ${miss}.`;
  const details = {
    expected: { ...expected } as JsonObject,
    actual,
    difference,
    unit: unit.trim(),
  };
  if (off <= accuracy) return tooCoarse(actual, { message, accuracy, unit, details });
  return failed(actual, message, details);
}

/** Whether the model may miss what its mesh fulfils. */
function isDoubtful({ actual, expected, accuracy, isCoarse }: Comparison): boolean {
  if (accuracy === Infinity) return true;
  const { atLeast = -Infinity, atMost = Infinity } = expected;
  return isCoarse === true && Math.min(actual - atLeast, atMost - actual) < accuracy;
}

/** The first finding that isn't "passed", or else the last one. */
export function worstOf(findings: readonly Finding[], actual: JsonValue): Finding {
  const order: readonly ClaimStatus[] = ['failed', 'inconclusive'];
  for (const status of order) {
    const alike = findings.filter((finding) => finding.status === status);
    const [first] = alike;
    if (!first) continue;
    const message = alike.map(({ diagnostic }) => diagnostic!.message).join(' ');
    return { status, actual, diagnostic: { ...first.diagnostic!, message } };
  }
  return { status: 'passed', actual };
}

export function failed(actual: JsonValue, message: string, details: JsonObject = {}): Finding {
  const diagnostic = {
    code: metrovaCodes.claimFailed,
    severity: 'error',
    message,
    details,
  } as const;
  return { status: 'failed', actual, diagnostic };
}

export function unsupported(message: string, suggestion?: string): Finding {
  return {
    status: 'unsupported',
    actual: null,
    diagnostic: {
      code: metrovaCodes.evidenceUnsupported,
      severity: 'error',
      message,
      ...(suggestion && { suggestion }),
    },
  };
}

interface Coarse {
  readonly message: string;
  readonly accuracy: number;
  readonly unit: string;
  readonly details?: JsonObject;
}

export function tooCoarse(
  actual: JsonValue,
  { message, accuracy, unit, details }: Coarse,
): Finding {
  const isKnown = accuracy !== Infinity;
  const reason = isKnown
    ? `The mesh of bent surfaces is only accurate to ${formatNumber(accuracy)}${unit}`
    : 'Nobody knows how accurate the mesh of bent surfaces is';
  return {
    status: 'inconclusive',
    actual,
    diagnostic: {
      code: metrovaCodes.meshTooCoarse,
      severity: 'error',
      message: `${message} ${reason}, so this is not decided.`,
      details: { ...details, ...(isKnown && { accuracy }) },
    },
  };
}

function textOf({ value, atLeast, atMost }: Amount, tolerance: number, unit: string): string {
  const parts = [
    value !== undefined && `${formatExpected(value)}${unit} ± ${formatExpected(tolerance)}${unit}`,
    atLeast !== undefined && `at least ${formatExpected(atLeast)}${unit}`,
    atMost !== undefined && `at most ${formatExpected(atMost)}${unit}`,
  ];
  return parts.filter((part) => part !== false).join(' and ');
}

/** Five digits say all that a person wants to know, and more would be calculating errors. */
export function formatNumber(value: number): string {
  return withDigits(value, usualDigits(value));
}

/** As many digits as it takes to see that the value lies beyond a limit. */
export function formatApart(value: number, lowest: number, highest: number): string {
  const sideOf = (number: number) => Number(number > highest) - Number(number < lowest);
  let digits = usualDigits(value);
  while (digits < 15 && sideOf(Number(withDigits(value, digits))) !== sideOf(value)) digits += 1;
  return withDigits(value, digits);
}

/** What a test has written is shown as it stands there. */
export function formatExpected(value: number): string {
  return withDigits(value, 12);
}

const usualDigits = (value: number) => (Math.abs(value) >= 10_000 ? 8 : 5);
const withDigits = (value: number, digits: number) => String(Number(value.toPrecision(digits)));
