/*
 * Asks the helper for its status and turns whatever comes back into installed or not, with a
 * diagnostic where the answer is unexpected. A helper that doesn't start, a bad exit code and
 * unreadable output all end as `installed: false` instead of an error.
 */
import type { WindowsEnvironment } from '../grant/executables.ts';
import { askHelper, helperSpawner, type SpawnHelper } from './helper-process.ts';

export type WindowsSandboxStatus =
  | { readonly installed: true }
  | { readonly installed: false; readonly diagnostic?: string };

export interface WindowsSandboxStatusOptions {
  readonly spawnHelper?: SpawnHelper;
  readonly environment?: WindowsEnvironment;
}

const probeMilliseconds = 10_000;
const shownCharacters = 200;

/** Whether the sandbox was set up for this user. Never fails. */
export async function readWindowsSandboxStatus(
  helperPath: string,
  { spawnHelper, environment = process.env }: WindowsSandboxStatusOptions = {},
): Promise<WindowsSandboxStatus> {
  const spawn = spawnHelper ?? helperSpawner(helperPath, environment);
  const answer = await askHelper(spawn, ['status', '--quick'], probeMilliseconds);
  if (answer.status === 'not-started') {
    return {
      installed: false,
      diagnostic: `the helper could not be started: ${answer.message}`,
    };
  }
  const { exitCode, ended, output, errors } = answer;
  // Quoting keeps line breaks and empty output visible in the diagnostic.
  const shown = JSON.stringify(output.slice(0, shownCharacters));
  const reasons = errors === '' ? [] : [`stderr: ${errors}`];
  try {
    const told = JSON.parse(output) as { installed?: unknown; accountSid?: unknown } | null;
    // JSON `null` parses without an error, hence the `?.`.
    const isSetUp = told?.installed !== false && typeof told?.accountSid === 'string';
    if (exitCode === 0 && isSetUp) return { installed: true };
    // Exit code 0 with `installed: false` adds no reason, so only stderr output could still give a
    // diagnostic.
    if (exitCode !== 0 || told?.installed !== false) {
      reasons.unshift(`${ended}; it answered ${shown}`);
    }
  } catch {
    reasons.unshift(`${ended}; its output is not JSON: ${shown}`);
  }
  return { installed: false, ...(reasons.length > 0 && { diagnostic: reasons.join('; ') }) };
}
