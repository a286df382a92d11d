/*
 * Puts the Windows set-up in front of a terminal shell. A probe reads the installed status and
 * hands out a wrapped shell, which watches for refusals that call for a repair. Such a refusal is
 * remembered, so that later probes ask for the set-up instead of reporting a ready shell, until
 * provisioning succeeds.
 */
import type { PreparedShell, ShellProbe, TerminalShell } from '../terminal/concern.ts';
import {
  setUpWindowsShellSandbox,
  windowsSandboxSetupNeeded,
  windowsSetupNeeded,
} from './set-up.ts';
import { readWindowsSandboxStatus } from './status.ts';

/** The shell behind the set-up that Windows needs once, and again when the helper asks for it. */
export function prepareWindowsShell(
  helperPath: string,
  shell: TerminalShell,
  {
    readStatus = readWindowsSandboxStatus,
    setUp = setUpWindowsShellSandbox,
  }: {
    readonly readStatus?: typeof readWindowsSandboxStatus;
    readonly setUp?: typeof setUpWindowsShellSandbox;
  } = {},
): PreparedShell {
  /** A terminal was refused until the set-up is repaired. */
  let repair: ShellProbe | undefined;
  const watched: TerminalShell = {
    async openTerminal(request) {
      const answer = await shell.openTerminal(request);
      if (answer.status === 'opened') return answer;
      // The refusal is recast as unavailable only for this check; an answer that needs no set-up
      // goes back unchanged.
      const needed = windowsSandboxSetupNeeded({ ...answer, status: 'unavailable' }, true);
      if (!needed) return answer;
      repair = needed;
      return { ...needed, status: 'refused' };
    },
  };
  const probe = async (): Promise<ShellProbe> => {
    const { installed } = await readStatus(helperPath);
    if (!installed) return windowsSetupNeeded;
    return repair ?? { status: 'ready', shell: watched };
  };
  return {
    probe,
    async provision() {
      const answer = await setUp(helperPath);
      if (answer.status === 'failed') return { ...windowsSetupNeeded, message: answer.message };
      // Cleared only after a set-up that did not fail, and before the probe, which would otherwise
      // report the old need again.
      repair = undefined;
      return probe();
    },
  };
}
