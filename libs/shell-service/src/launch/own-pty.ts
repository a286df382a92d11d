import {
  findSeatbeltProfile,
  isSandboxVector,
  type SandboxVector,
} from '@zorlen/contained-processes';

const marker = ` ${`/usr/bin/sandbox-exec -p '(version 1)`}`;

/** Lets the profile use the one terminal that it is started on. */
const ownTerminalRule =
  ' (allow file-read* file-write* file-ioctl (literal (param "QIV_TTY"))) (allow file-ioctl (literal "/dev/tty"))';

/** Has a sandbox on macOS reach its own terminal and no other. Nothing when the command has another form. */
export function bindOwnPty(vector: readonly string[]): SandboxVector | undefined {
  if (!isSandboxVector(vector)) return undefined;
  const [shell, option, line] = vector;
  const profile = findSeatbeltProfile(line, marker);
  if (profile.status !== 'found') return undefined;
  const named = line.slice(0, profile.end) + ownTerminalRule + line.slice(profile.end);
  const withParameter = named.replace(' -p ', () => ' -D "QIV_TTY=$QIV_TTY" -p ');
  const steps = [
    'QIV_TTY=$(/usr/bin/tty) || exit 125',
    'case "$QIV_TTY" in /dev/ttys[0-9]*) ;; *) exit 125 ;; esac',
    `exec ${withParameter}`,
  ];
  return [shell, option, steps.join('; ')];
}
