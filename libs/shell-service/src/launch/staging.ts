// How a launch waits until it is written down: a shell reads one line, and only then becomes the sandbox.

import type { SandboxVector } from '@zorlen/contained-processes';
import type { ShellLaunch } from '../contract.ts';
import type { LaunchAnnouncement } from './announcement.ts';

const argumentVariable = (index: number) => `QIV_LAUNCH_${index}`;

/**
 * What the contained shell runs first. The program and its arguments come by the environment: as text, each of the
 * shells around them would quote them once more, and a long command would get too long for the system.
 */
export function containedCommand(
  launch: Pick<ShellLaunch, 'arguments' | 'stdio' | 'environment'>,
  announcement: Pick<LaunchAnnouncement, 'command'>,
): string {
  const names = [0, ...launch.arguments.keys().map((index) => index + 1)].map(argumentVariable);
  // Bubblewrap gives the sandbox a session without a terminal, and job control needs one. On macOS the terminal's
  // library has made it, and there is no such program.
  const { stdio } = launch;
  const needsSession = stdio.kind === 'terminal' && process.platform !== 'darwin';
  const program = needsSession ? 'setsid -c -w "$@"' : '"$@"';
  const joins = stdio.kind === 'pipes' && stdio.isJoined;
  const { TMPDIR } = launch.environment;
  return [
    `set -- ${names.map((name) => `"$${name}"`).join(' ')}`,
    `unset ${names.join(' ')}`,
    // The runtime names a folder that all of its sandboxes share.
    ...(TMPDIR === undefined ? [] : ['TMPDIR="$QIV_TMPDIR"; export TMPDIR; unset QIV_TMPDIR']),
    announcement.command,
    `exec ${program}${joins ? ' 2>&1' : ''}`,
  ].join('; ');
}

/** The environment of the shells around the sandbox. */
export function wrapperEnvironment(
  launch: Pick<ShellLaunch, 'executablePath' | 'arguments' | 'environment'>,
): Record<string, string> {
  const { executablePath, arguments: words, environment } = launch;
  const program = [executablePath, ...words].map((word, index) => [argumentVariable(index), word]);
  const { TMPDIR } = environment;
  return {
    ...environment,
    ...(TMPDIR !== undefined && { QIV_TMPDIR: TMPDIR }),
    ...(Object.fromEntries(program) as Record<string, string>),
  };
}

/** Runs nothing before a line comes on descriptor 3, and never when that closes without one. */
export function stagedStartArguments([shell, option, line]: SandboxVector): string[] {
  return [shell, option, `read -r _ <&3 || exit 125; exec 3<&-; exec ${line}`];
}

export const gateVariable = 'QIV_TERMINAL_GATE';
export const terminalStartMarker = '\x1b]7771;qiv-terminal\x07';

/** Stages a start on a terminal, where the line has to be the token of the environment. */
export function stagedTerminalStartArguments([shell, option, line]: SandboxVector): string[] {
  const steps = [
    'IFS= read -r line || exit 125',
    `[ "$line" = "$${gateVariable}" ] || exit 125`,
    `unset line ${gateVariable}`,
    String.raw`printf '\033]7771;qiv-terminal\007'`,
    `exec ${line}`,
  ];
  return [shell, option, steps.join('; ')];
}
