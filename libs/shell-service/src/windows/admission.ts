/*
 * Decides from its arguments alone whether the Windows sandbox can contain a launch, and starts
 * nothing. The checks run in a fixed order and the first that fails gives the answer, so a launch
 * with several faults is told of one. Programs are compared in folded form, and paths must prove
 * absolute before they are compared with each other.
 */
import { win32 } from 'node:path';
import type { ShellLaunch, UnsupportedLaunch } from '../contract.ts';
import type { WindowsEnvironment } from '../grant/executables.ts';
import { refusal } from '../launch/admission.ts';
import { foldWindowsPath, isAbsoluteWindowsPath, liesWithinWindows } from './paths.ts';

/** What the Windows sandbox can't contain of a launch. Nothing when it can all of it. */
export function admit(
  launch: ShellLaunch,
  environment: WindowsEnvironment,
): UnsupportedLaunch | undefined {
  const { executablePath, workingDirectory, filesystem, network, stdio } = launch;
  const { startupFiles, toolchainBins } = launch;
  const { readable, writable, readOnly, denied, guardedStores } = filesystem;
  // Folding makes "c:/PROGRAM FILES/powershell/7/PWSH.exe" equal to the path built from
  // "C:\Program Files". If the environment names neither folder, the list is empty and every
  // launch is refused here.
  if (!fixedPowerShells(environment).includes(foldWindowsPath(executablePath))) {
    return refusal(
      'platform',
      'the Windows sandbox runs only PowerShell from its fixed system paths.',
    );
  }
  // The message gives the names of the variables but not their values, which may be secret.
  const refused = refusedShellEnvironment(launch.environment);
  if (refused.length > 0) {
    return refusal('environment', `the shell may not receive ${refused.join(', ')}.`);
  }
  if (startupFiles) {
    return refusal(
      'filesystem-mask',
      'only the macOS Terminal running /bin/zsh may read Zsh startup files.',
    );
  }
  // Presence alone counts, here and for the guarded stores below: an empty array is truthy and is
  // refused too.
  if (toolchainBins) {
    return refusal(
      'environment',
      'only the Terminal Zsh with its startup files takes toolchain folders.',
    );
  }
  if (guardedStores) {
    return refusal(
      'filesystem-mask',
      'the Windows sandbox has no store guard, so guarded stores stay read-only.',
    );
  }
  if (network.domains.length > 0) {
    return refusal(
      'network-isolation',
      'the Windows sandbox blocks all network access until its per-launch proxy ships.',
    );
  }
  // "/box" and "\box" fail since they name no drive, while "\\server\share\box" passes.
  const paths = [workingDirectory, ...readable, ...writable, ...readOnly, ...denied];
  if (!paths.every(isAbsoluteWindowsPath)) {
    return refusal('filesystem-mask', 'every launch path must be an absolute Windows path.');
  }
  for (const [kind, closed] of [
    ['denied', denied],
    ['read-only', readOnly],
  ] as const) {
    // Only one direction is refused. With "C:\box" writable, a read-only "C:\" covers it and is
    // refused, while a denied "C:\box\.git" lies below it and is admitted.
    if (writable.some((root) => closed.some((path) => liesWithinWindows(root, path)))) {
      return refusal(
        'filesystem-mask',
        `a writable root lies inside a ${kind} path, so it could not be written.`,
      );
    }
  }
  if (stdio.kind === 'terminal' && !isTerminalSize(stdio.size)) {
    return refusal('terminal', 'a terminal needs a positive whole number of columns and rows.');
  }
  return undefined;
}

/** The only programs that the helper is asked to start, folded for comparison. */
export function fixedPowerShells(environment: WindowsEnvironment): string[] {
  // An empty value counts as missing, so it falls through to the other spelling and never yields a
  // relative program path.
  const programs = environment['ProgramFiles'] || environment['PROGRAMFILES'];
  const system = environment['SystemRoot'] || environment['SYSTEMROOT'];
  return [
    ...(programs ? [win32.join(programs, 'PowerShell', '7', 'pwsh.exe')] : []),
    ...(system
      ? [win32.join(system, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')]
      : []),
  ].map(foldWindowsPath);
}

/** Variables that have .NET load something into PowerShell before it runs its command. */
const loadingVariables = /^(?:COR|CORECLR)_|^COMPLUS_|^DOTNET_(?:STARTUP_HOOKS|ADDITIONAL_DEPS)$/i;

/**
 * Gives the names to refuse: those that are empty or hold "=" or NUL, those whose value holds NUL,
 * and those that loadingVariables matches. An empty list means that all may pass.
 */
function refusedShellEnvironment(environment: Readonly<Record<string, string>>): string[] {
  return Object.entries(environment).flatMap(([name, value]) =>
    /^[^=\0]+$/.test(name) && !value.includes('\0') && !loadingVariables.test(name) ? [] : name,
  );
}

/**
 * Zero, fractions, NaN and Infinity fail. There is no upper bound here.
 */
export function isTerminalSize({ columns, rows }: { columns: number; rows: number }): boolean {
  return [columns, rows].every((count) => Number.isSafeInteger(count) && count > 0);
}
