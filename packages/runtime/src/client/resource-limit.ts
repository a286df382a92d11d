import { isPlainRecord } from '@zorlen/core';
import type { ResourceLimitRecord } from '@zorlen/types';

/** A limit that stopped an operation or its host; the demand isn't always measured. */
export type ReachedLimit = Omit<ResourceLimitRecord, 'demand'> & {
  readonly demand: ResourceLimitRecord['demand'] | { readonly kind: 'unknown' };
};

/** A longer text is no name of a limit or a unit. */
const longestName = 128;
const origins: readonly unknown[] = ['default', 'host-option'];

/** Takes the record out of what a host or a kernel tells, or nothing if it isn't well formed. */
export function readResourceLimit(details: unknown): ReachedLimit | undefined {
  if (!isPlainRecord(details)) return undefined;
  const { limit, unit, maximum, origin } = details;
  const demand = readDemand(details['demand']);
  const isWellFormed =
    isBoundedString(limit) &&
    isBoundedString(unit) &&
    Number.isFinite(maximum) &&
    origins.includes(origin) &&
    demand !== undefined;
  return isWellFormed ? ({ limit, unit, maximum, demand, origin } as ReachedLimit) : undefined;
}

function readDemand(demand: unknown): ReachedLimit['demand'] | undefined {
  if (!isPlainRecord(demand)) return undefined;
  const { kind, value } = demand;
  if (kind === 'unknown') return { kind };
  return kind === 'measured' && Number.isFinite(value)
    ? { kind, value: value as number }
    : undefined;
}

function isBoundedString(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= longestName;
}
