/*
 * Turns the diagnostic of a failure at a limit into a typed record, whose kind tells whether a
 * higher limit can help. Callers ask isLimitCategory first, as typedLimit reads each category but
 * 'work-budget' as a capacity limit. The numbers come from loosely typed details through countIn,
 * so a malformed one counts as absent. Where too little is left for a record, the result is
 * undefined.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { MetrovaDiagnostic } from '@zorlen/metrova';
import type { FailureCategory } from './failure-category.ts';

export type TypedLimit = BudgetLimit | CapacityLimit;

interface LimitSubject {
  readonly operation: string;
  /** The id of the load. */
  readonly subject?: string;
}

/** What a claim may cost; the caller can raise it. */
export interface BudgetLimit extends LimitSubject {
  readonly kind: 'budget';
  readonly name: 'workUnitLimit';
  readonly declared: number;
  readonly measured?: number;
  readonly unit: 'work-units';
  /**
   * The value is the engine's maximum and not the least that would do; null means that raising the
   * limit won't help.
   */
  readonly retry: { readonly parameter: 'workUnitLimit'; readonly value: number } | null;
  readonly source: 'engine';
}

/** What can be measured at all. */
export interface CapacityLimit extends LimitSubject {
  readonly kind: 'capacity';
  readonly name: string;
  readonly declared?: number;
  readonly measured?: number;
  readonly unit: string;
  readonly retry: null;
  readonly source: 'host' | 'engine';
}

export interface LimitEvidence extends LimitSubject {
  readonly diagnostic: Pick<MetrovaDiagnostic, 'message' | 'details'>;
}

const limitCategories: ReadonlySet<FailureCategory | undefined> = new Set<FailureCategory>([
  'analysis-limit',
  'resource-limit',
  'work-budget',
]);

export function isLimitCategory(category: FailureCategory | undefined): boolean {
  return limitCategories.has(category);
}

export function typedLimit(
  category: FailureCategory | undefined,
  { diagnostic, operation, subject }: LimitEvidence,
): TypedLimit | undefined {
  const details: PlainRecord = isPlainRecord(diagnostic.details) ? diagnostic.details : {};
  // A missing subject leaves the key out, rather than setting it to undefined.
  const of = { operation, ...(subject !== undefined && { subject }) };
  if (category === 'work-budget') {
    const declared = countIn(details, 'limit');
    const maximum = countIn(details, 'maximumLimit');
    const used = countIn(details, 'used');
    if (declared === undefined || maximum === undefined) return undefined;
    // With a limit of 100, a maximum of 500 and 300 used, a retry at 500 is offered. With 600
    // used, or a limit already at 500, there is none. A missing `used` counts as 0 here, but isn't
    // reported as measured.
    const canRetry = declared < maximum && (used ?? 0) <= maximum;
    return {
      kind: 'budget',
      name: 'workUnitLimit',
      declared,
      ...(used !== undefined && { measured: used }),
      unit: 'work-units',
      ...of,
      retry: canRetry ? { parameter: 'workUnitLimit', value: maximum } : null,
      source: 'engine',
    };
  }
  const { unit, source } = details;
  // The unit is the one detail that a capacity limit can't do without; both numbers may be
  // missing.
  if (typeof unit !== 'string') return undefined;
  const [declared, measured] = [countIn(details, 'limit'), countIn(details, 'required')];
  return {
    kind: 'capacity',
    name: limitName(details, unit),
    ...(declared !== undefined && { declared }),
    ...(measured !== undefined && { measured }),
    unit,
    ...of,
    retry: null,
    source: source === 'host' ? 'host' : 'engine',
  };
}

export function limitName({ name, limitClass }: PlainRecord, unit: string): string {
  if (typeof name === 'string') return name;
  // A limitClass of 'mesh' with the unit 'triangles' gives 'mesh triangles', and no class gives
  // 'engine triangles'.
  return `${typeof limitClass === 'string' ? limitClass : 'engine'} ${unit}`;
}

function countIn(details: PlainRecord, key: string): number | undefined {
  const value = details[key];
  // NaN, infinities and negative numbers are dropped, but 0 is a valid count, so callers must
  // compare with undefined.
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined;
}
