/** Runs a command without the person's profile, and asks nobody anything. */
export function powerShellArguments(command: string): string[] {
  return ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', command];
}

/** Without a console of its own, PowerShell would write the system's old character set. */
const writeUtf8 =
  'try { [Console]::OutputEncoding = [System.Text.UTF8Encoding]::new($false) } catch { }';
/** By itself, PowerShell ends with 1 whatever a program has ended with. */
const keepExitCode = 'if (-not $?) { if ($LASTEXITCODE) { exit $LASTEXITCODE }; exit 1 }';

/** Runs a command of the agent, which wants to know its output and exit code. */
export function agentCommandArguments(command: string): string[] {
  return powerShellArguments([writeUtf8, command, keepExitCode].join('\n'));
}
