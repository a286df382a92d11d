import type { BootHealth } from './boot-ledger.ts';
import { classifyLaunch } from './launch-record.ts';
import type { LaunchMode, LaunchOutcome, LaunchRecord } from './launch-record.ts';

/** The number of launches of one build that have to fail in a row to lead to safe mode. */
const UNHEALTHY_LAUNCHES = 2;

export interface LaunchInput {
  readonly build: string;
  readonly version: string;
  readonly launchId: string;
  readonly safeModeRequested: boolean;
}

export interface BegunLaunch {
  readonly ledger: BootHealth & { readonly last: LaunchRecord };
  readonly mode: LaunchMode;
  /** The launch before this one, when it was of the same build. */
  readonly previous?: LaunchRecord;
  readonly previousOutcome?: LaunchOutcome;
  /** The version of an automatic update that was begun and didn't take. */
  readonly blockedAutoInstallTarget?: string;
}

/** Judges the launch before, and decides how this one runs. */
export function beginLaunch({
  previous: ledgerBefore,
  build,
  version,
  launchId,
  safeModeRequested,
}: LaunchInput & { readonly previous: BootHealth | undefined }): BegunLaunch {
  const sameBuild = ledgerBefore?.build === build ? ledgerBefore : undefined;
  const previous = sameBuild?.last;
  const previousOutcome = previous && classifyLaunch(previous);
  const unhealthyCount = countAfter(
    sameBuild?.unhealthyCount ?? 0,
    previousOutcome,
    previous?.mode,
  );
  const mode = modeOf(safeModeRequested, unhealthyCount);

  const autoInstall = ledgerBefore?.autoInstall;
  const blocked = autoInstall?.targetVersion === version ? undefined : autoInstall;
  const last: LaunchRecord = { launchId, mode, stage: 'main-started', deadlinePassed: false };
  return {
    ledger: {
      schemaVersion: 1,
      build,
      unhealthyCount,
      ...(blocked && { autoInstall: blocked }),
      last,
    },
    mode,
    ...(previous && { previous }),
    ...(previousOutcome && { previousOutcome }),
    ...(blocked && { blockedAutoInstallTarget: blocked.targetVersion }),
  };
}

function countAfter(
  count: number,
  outcome: LaunchOutcome | undefined,
  mode: LaunchMode | undefined,
): number {
  if (outcome === 'unhealthy') return count + 1;
  if (outcome !== 'healthy') return count;
  // That safe mode works doesn't clear the build: one more failure leads back to it.
  return mode === 'normal' ? 0 : Math.min(count, 1);
}

function modeOf(safeModeRequested: boolean, unhealthyCount: number): LaunchMode {
  if (safeModeRequested) return 'safe-requested';
  return unhealthyCount >= UNHEALTHY_LAUNCHES ? 'safe-auto' : 'normal';
}
