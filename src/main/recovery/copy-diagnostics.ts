/*
 * Joins the facts its caller gives with those of the running process and the boot health, has a
 * report made of them and copies the text. The log is flushed first because the report reads the
 * log's file, not its memory. If the flush, the report or the clipboard fails, the returned
 * promise rejects.
 */
import { homedir } from 'node:os';
import type { System } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { BootHealthHandle } from '../health/boot-health.ts';
import { diagnosticsReport } from './diagnostics-report.ts';
import type { BootHealthSummary } from './diagnostics-report.ts';

export interface CopyDiagnosticsOptions {
  readonly system: Pick<System, 'copyText'>;
  readonly log: DiagnosticsLog;
  readonly health: BootHealthHandle;
  readonly version: string;
  readonly channel: string;
  readonly packaged: boolean;
  /** The trusted folders without the Home project. */
  readonly grantedFolders: number;
}

/** Puts the diagnostics report on the clipboard. */
export async function copyDiagnostics({
  system,
  log,
  health,
  ...facts
}: CopyDiagnosticsOptions): Promise<void> {
  await log.flush();
  const { platform, arch, versions } = process;
  const bootHealth = summaryOf(health);
  const summary = { ...facts, platform, arch, nodeVersion: versions.node, bootHealth };
  await system.copyText(await diagnosticsReport(summary, log.filePath, homedir()));
}

function summaryOf(health: BootHealthHandle): BootHealthSummary {
  const { mode, unhealthyCount, previous, previousOutcome } = health;
  // `previous` is left out unless both the earlier record and its outcome are there, and the
  // report then has no line for it. An `ended` that is undefined is passed on and reads as
  // "unexpectedly".
  return {
    mode,
    unhealthyCount,
    stage: health.stage(),
    ...(previous &&
      previousOutcome && {
        previous: { outcome: previousOutcome, stage: previous.stage, ended: previous.ended },
      }),
  };
}
