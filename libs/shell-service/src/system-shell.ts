import { resolveRootOwned, resolveWindows, type ResolvedShell } from './grant/executables.ts';
import { agentCommandArguments } from './windows/power-shell.ts';

/** The shell in which the agent's commands are written. */
export function resolveCommandShell() {
  return process.platform === 'win32'
    ? resolveWindows(process.env)
    : resolveRootOwned('/bin/bash', 'Bash');
}

export function commandArguments({ kind }: ResolvedShell, command: string): string[] {
  return kind === 'powershell'
    ? agentCommandArguments(command)
    : ['--noprofile', '--norc', '-c', command];
}

/** The shell of a person's terminal, with what has it wait for them. */
export async function resolveTerminalShell() {
  switch (process.platform) {
    case 'win32':
      return { shell: await resolveWindows(process.env), words: ['-NoLogo', '-NoProfile'] };
    case 'darwin':
      return { shell: await resolveRootOwned('/bin/zsh', 'Zsh'), words: ['-i'] };
    default: {
      const words = ['--noprofile', '--norc', '-i'];
      return { shell: await resolveRootOwned('/bin/bash', 'Bash'), words };
    }
  }
}
