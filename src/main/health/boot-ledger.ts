/*
 * Turns the small JSON file that one launch leaves for the next into typed data, or into nothing.
 * The size check, the JSON parsing and the check of each field run in that order, and a failure in
 * any of them gives undefined, so a caller treats a missing file and a damaged one alike. The
 * parsers copy the fields they know into new objects, and unknown keys are dropped on the way.
 */
import { readFileSync, statSync } from 'node:fs';
import { isPlainRecord } from '@zorlen/core';
import { bootStages, launchEnds, launchModes } from './launch-record.ts';
import type { LaunchRecord } from './launch-record.ts';

/** What one launch leaves for the next. */
export interface BootHealth {
  readonly schemaVersion: 1;
  /** The build that wrote it; another build starts afresh. */
  readonly build: string;
  readonly unhealthyCount: number;
  /** An automatic update that was begun, and may not have taken. */
  readonly autoInstall?: AutoInstall;
  readonly last?: LaunchRecord;
}

interface AutoInstall {
  readonly fromBuild: string;
  readonly targetVersion: string;
}

/**
 * Compared with the size on disk before the file is read, so a larger file is never loaded or
 * parsed. Exactly 4096 bytes still pass.
 */
const MAX_LEDGER_BYTES = 4096;

/** Returns nothing when there is no ledger, or none that can be trusted. */
export function readBootHealth(path: string): BootHealth | undefined {
  // A missing file makes statSync throw and broken text makes JSON.parse throw; both end in the
  // catch.
  try {
    if (statSync(path).size > MAX_LEDGER_BYTES) return undefined;
    return parseBootHealth(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return undefined;
  }
}

function parseBootHealth(value: unknown): BootHealth | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { schemaVersion, build, unhealthyCount } = value;
  const autoInstall = parseAutoInstall(value['autoInstall']);
  const last = parseLaunchRecord(value['last']);
  // The nested parsers return undefined for an absent part and for a malformed one. Looking at the
  // raw value tells them apart: a ledger without "last" passes, while one whose "last" has an
  // unknown stage is refused as a whole.
  const isValid =
    schemaVersion === 1 &&
    typeof build === 'string' &&
    isCount(unhealthyCount) &&
    (autoInstall !== undefined || value['autoInstall'] === undefined) &&
    (last !== undefined || value['last'] === undefined);
  if (!isValid) return undefined;
  return {
    schemaVersion,
    build,
    unhealthyCount,
    ...(autoInstall && { autoInstall }),
    ...(last && { last }),
  };
}

function parseLaunchRecord(value: unknown): LaunchRecord | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { launchId, mode, stage, deadlinePassed, ended, settled, gpuProcessGone } = value;
  // The two optional flags are either true or absent, so a stored false makes the record invalid.
  const isValid =
    typeof launchId === 'string' &&
    isOneOf(launchModes, mode) &&
    isOneOf(bootStages, stage) &&
    typeof deadlinePassed === 'boolean' &&
    (ended === undefined || isOneOf(launchEnds, ended)) &&
    (settled === undefined || settled === true) &&
    (gpuProcessGone === undefined || gpuProcessGone === true);
  if (!isValid) return undefined;
  return {
    launchId,
    mode,
    stage,
    deadlinePassed,
    ...(ended && { ended }),
    ...(settled && { settled }),
    ...(gpuProcessGone && { gpuProcessGone }),
  };
}

function parseAutoInstall(value: unknown): AutoInstall | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { fromBuild, targetVersion } = value;
  if (typeof fromBuild !== 'string' || typeof targetVersion !== 'string') return undefined;
  return { fromBuild, targetVersion };
}

function isOneOf<Name extends string>(names: readonly Name[], value: unknown): value is Name {
  return (names as readonly unknown[]).includes(value);
}

/**
 * Refuses fractions, negative numbers, NaN and integers too large to be exact.
 */
function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
