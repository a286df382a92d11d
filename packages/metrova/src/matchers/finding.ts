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
  if (off <= 0) return { status: 'passed', actual };

  const difference =
    expected.value === undefined ? off + rounding : Math.abs(actual - expected.value);
  const isShort = actual < lowest;
  const miss = `${formatNumber(difference)}${unit} too ${isShort ? 'little' : 'much'}`;
  const message = `${what} is ${formatNumber(actual)}${unit}, but should be ${textOf(expected, tolerance, unit)}: ${miss}.`;
  const details = {
    expected: { ...expected } as JsonObject,
    actual,
    difference,
    unit: unit.trim(),
  };
  if (off <= accuracy) return tooCoarse(actual, { message, accuracy, unit, details });
  return failed(actual, message, details);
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
  readonly details: JsonObject;
}

function tooCoarse(actual: JsonValue, { message, accuracy, unit, details }: Coarse): Finding {
  return {
    status: 'inconclusive',
    actual,
    diagnostic: {
      code: metrovaCodes.meshTooCoarse,
      severity: 'error',
      message: `${message} The mesh of bent surfaces is only accurate to ${formatNumber(accuracy)}${unit}, so this is not decided.`,
      details: { ...details, accuracy },
    },
  };
}

function textOf({ value, atLeast, atMost }: Amount, tolerance: number, unit: string): string {
  const parts = [
    value !== undefined && `${formatNumber(value)}${unit} ± ${formatNumber(tolerance)}${unit}`,
    atLeast !== undefined && `at least ${formatNumber(atLeast)}${unit}`,
    atMost !== undefined && `at most ${formatNumber(atMost)}${unit}`,
  ];
  return parts.filter((part) => part !== false).join(' and ');
}

/** Five digits say all that a person wants to know, and more would be calculating errors. */
export function formatNumber(value: number): string {
  return String(Number(value.toPrecision(Math.abs(value) >= 10_000 ? 8 : 5)));
}
