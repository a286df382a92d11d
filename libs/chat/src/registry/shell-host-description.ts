/**
 * Builds one sentence for the model from the kind of shell, its version and the platform, with the
 * fixed wording taken from a table by kind.
 */
export interface ShellIdentity {
  readonly kind: 'powershell' | 'posix';
  readonly shellVersion: string;
  readonly platform: string;
}

/** Tells the model in which language to write its commands. */
export function shellHostDescription({ kind, shellVersion, platform }: ShellIdentity): string {
  const system = { darwin: 'macOS', win32: 'Windows' }[platform] ?? 'Linux';
  // Keeps major and minor: "7.4.1" gives "7.4". Text that doesn't start with a digit gives
  // undefined, and the language then stands alone.
  const [version] = /^\d+(?:\.\d+)?/.exec(shellVersion) ?? [];
  const { language, invocation } = shells[kind];
  const name = version === undefined ? language : `${language} ${version}`;
  return `On this ${system} host the shell is ${name}, run as ${invocation}. Write ${language} syntax.`;
}

const shells = {
  powershell: {
    language: 'PowerShell',
    invocation: '`-NoLogo -NoProfile -NonInteractive -Command`',
  },
  posix: {
    language: 'Bash',
    invocation: '`bash --noprofile --norc -c`, so no profile or rc file is read',
  },
};
