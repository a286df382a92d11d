import { beginLaunch } from './begin-launch.ts';
import type { BegunLaunch, LaunchInput } from './begin-launch.ts';
import { readBootHealth } from './boot-ledger.ts';
import type { BootHealth } from './boot-ledger.ts';
import { bootStages } from './launch-record.ts';
import type { BootStage, LaunchEnd, LaunchRecord } from './launch-record.ts';

/** What crashes the application is mostly a part of the project that is opened at its start. */
const SETTLING_MILLISECONDS = 60_000;

export interface BootHealthOptions extends LaunchInput {
  /** The ledger in the user data folder. */
  readonly path: string;
  /** Replaces a whole file before it returns, or throws. */
  writeFile(path: string, text: string): void;
}

/** The record of this launch. It is on disk after every change, for the launch that judges this one. */
export interface BootHealthHandle extends Omit<BegunLaunch, 'ledger'> {
  readonly unhealthyCount: number;
  stage(): BootStage;
  /** Stages only go forward; an earlier one changes nothing. */
  advance(stage: BootStage): void;
  markDeadlinePassed(): void;
  noteGpuProcessGone(): void;
  /** The first end counts. */
  end(ended: LaunchEnd): void;
  /** Has to be called before an automatic update is installed. */
  noteAutoInstall(targetVersion: string): void;
  snapshot(): BootHealth;
}

/** Records that the application starts, before anything that may fail. */
export function startBootHealth({
  path,
  writeFile,
  ...launch
}: BootHealthOptions): BootHealthHandle {
  const writeBootHealth = (health: BootHealth): boolean => {
    try {
      writeFile(path, JSON.stringify(health));
      return true;
    } catch {
      return false;
    }
  };
  let begun = beginLaunch({ ...launch, previous: readBootHealth(path) });
  // What can't be written would be judged again at every start, and lead to safe mode for ever.
  if (!writeBootHealth(begun.ledger)) begun = beginLaunch({ ...launch, previous: undefined });

  let { ledger, ...decided } = begun;
  const change = (changes: Partial<LaunchRecord>) => {
    ledger = { ...ledger, last: { ...ledger.last, ...changes } };
    writeBootHealth(ledger);
  };
  return {
    ...decided,
    unhealthyCount: ledger.unhealthyCount,
    stage: () => ledger.last.stage,
    advance(stage) {
      if (bootStages.indexOf(stage) <= bootStages.indexOf(ledger.last.stage)) return;
      change({ stage });
      if (stage === 'home-ready') {
        setTimeout(() => change({ settled: true }), SETTLING_MILLISECONDS).unref();
      }
    },
    markDeadlinePassed() {
      const { deadlinePassed, stage } = ledger.last;
      if (!deadlinePassed && stage !== 'home-ready') change({ deadlinePassed: true });
    },
    noteGpuProcessGone() {
      if (!ledger.last.gpuProcessGone) change({ gpuProcessGone: true });
    },
    end(ended) {
      if (!ledger.last.ended) change({ ended });
    },
    noteAutoInstall(targetVersion) {
      ledger = { ...ledger, autoInstall: { fromBuild: launch.build, targetVersion } };
      writeBootHealth(ledger);
    },
    snapshot: () => ledger,
  };
}
