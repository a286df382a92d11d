import { messageOf } from '@zorlen/core';

const MEBIBYTE = 1024 * 1024;

/** What caches leave free for a project's own revisions, unless their owner asks for something else. */
const defaultRevisionReserveBytes = 2048 * MEBIBYTE;

/** What nothing may take: a volume that is full to the last byte breaks every program on it. */
export const revisionReserveFloorBytes = 256 * MEBIBYTE;

export type CapacityDomain =
  /** The storage of the page's origin. */
  | { readonly kind: 'origin' }
  /** The disk volume that holds the path. */
  | { readonly kind: 'volume'; readonly path: string };

export type CapacityMeasurement =
  | { readonly outcome: 'measured'; readonly freeBytes: number; readonly totalBytes: number }
  | { readonly outcome: 'unsupported'; readonly reason: string };

export async function measureCapacityDomain(domain: CapacityDomain): Promise<CapacityMeasurement> {
  return domain.kind === 'origin' ? measureOrigin() : measureVolume(domain.path);
}

async function measureOrigin(): Promise<CapacityMeasurement> {
  const { storage } = (globalThis as { navigator?: { storage?: PageStorage } }).navigator ?? {};
  if (!storage?.estimate) return unsupported('This page has no storage estimate.');
  try {
    const { quota, usage } = await storage.estimate();
    if (quota === undefined || usage === undefined) {
      return unsupported('The storage estimate names no quota or no usage.');
    }
    return { outcome: 'measured', freeBytes: Math.max(0, quota - usage), totalBytes: quota };
  } catch (error) {
    return unsupported(`The storage estimate failed: ${messageOf(error)}`);
  }
}

interface PageStorage {
  estimate?(): Promise<{ readonly quota?: number; readonly usage?: number }>;
}

interface Volumes {
  statfs(path: string): Promise<Record<'bavail' | 'blocks' | 'bsize', number>>;
}

// Node.js isn't imported: pages load this file too, and neither their bundler nor their types know Node.js.
const { process } = globalThis as {
  process?: { getBuiltinModule?(id: 'node:fs/promises'): Volumes };
};

async function measureVolume(path: string): Promise<CapacityMeasurement> {
  try {
    const { statfs } = process!.getBuiltinModule!('node:fs/promises');
    const { bavail, blocks, bsize } = await statfs(path);
    return { outcome: 'measured', freeBytes: bavail * bsize, totalBytes: blocks * bsize };
  } catch (error) {
    return unsupported(`statfs failed: ${messageOf(error)}`);
  }
}

function unsupported(reason: string): CapacityMeasurement {
  return { outcome: 'unsupported', reason };
}

export interface CapacityWrite {
  readonly measurement: CapacityMeasurement;
  readonly request: { readonly bytes: number; readonly kind: 'cache' | 'revision' };
  readonly reserveBytes?: number;
}

export type CapacityDecision =
  | { readonly decision: 'admit' }
  | {
      readonly decision: 'refuse';
      readonly code: 'capacity-unmeasured';
      readonly reason: string;
    }
  | {
      readonly decision: 'refuse';
      readonly code: 'capacity-reserve-exceeded' | 'capacity-floor-exceeded';
      /** What has to be freed first. */
      readonly shortfallBytes: number;
    };

/** Caches have to leave the whole reserve free. Revisions may draw it down to the floor. */
export function admitCapacityWrite({
  measurement,
  request,
  reserveBytes = defaultRevisionReserveBytes,
}: CapacityWrite): CapacityDecision {
  const { bytes, kind } = request;
  if (!Number.isFinite(bytes) || bytes < 0) {
    throw new TypeError('Capacity request bytes must be a finite, non-negative number.');
  }
  const isCache = kind === 'cache';
  if (measurement.outcome === 'unsupported') {
    if (!isCache) return { decision: 'admit' };
    return { decision: 'refuse', code: 'capacity-unmeasured', reason: measurement.reason };
  }
  const limit = isCache
    ? reserveWithin(measurement.totalBytes, reserveBytes)
    : revisionReserveFloorBytes;
  const shortfallBytes = limit - (measurement.freeBytes - bytes);
  if (shortfallBytes <= 0) return { decision: 'admit' };
  const code = isCache ? 'capacity-reserve-exceeded' : 'capacity-floor-exceeded';
  return { decision: 'refuse', code, shortfallBytes };
}

/** At most a quarter of a small volume, but never less than the floor. */
function reserveWithin(totalBytes: number, wanted: number): number {
  const most = Math.floor(totalBytes / 4);
  return Math.max(Math.min(wanted, most), revisionReserveFloorBytes);
}
