/*
 * Runs each agent's program with --version and sorts the agents into those that are kept and those
 * that are refused. A probe finds the executable, runs it within a time budget, and compares the
 * first version it prints with the profile's minimum. It returns a refusal, or undefined for an
 * agent that may stay. Failed runs go through refusalOf, which turns the process error into a code
 * and a message.
 */
import { execFile } from 'node:child_process';
import { codeOf, isPlainRecord, messageOf } from '@zorlen/core';
import type { AcpAdapter, AcpDiscovery, AcpRefusal } from '../agents/adapters.ts';
import {
  acpLocateContext,
  compareVersions,
  locateAcpCli,
  type LocateOptions,
} from '../agents/locate.ts';

export interface VersionProbeOptions extends LocateOptions {
  /** In milliseconds. */
  readonly probeTimeout?: number;
  readonly onWarning?: (message: string) => void;
}

const defaultBudget = 10_000;

/** Keeps the agents whose programs run and are new enough. */
export async function probeAcpAgents(
  { agents, refused }: AcpDiscovery,
  options: VersionProbeOptions = {},
): Promise<AcpDiscovery> {
  const refusals = await Promise.all(agents.map((agent) => probe(agent, options)));
  // Promise.all keeps the order of the agents, so the refusal at an index belongs to the agent at
  // that index.
  return {
    agents: agents.filter((_, index) => !refusals[index]),
    refused: [...refused, ...refusals.filter((refusal) => refusal !== undefined)],
  };
}

async function probe(
  adapter: AcpAdapter,
  options: VersionProbeOptions,
): Promise<AcpRefusal | undefined> {
  const { id, cli, displayName, minimumCliVersion } = adapter;
  const { probeTimeout: budget = defaultBudget, environment = process.env } = options;
  const { onWarning = (message) => console.warn(message) } = options;
  // An agent without a program of its own has nothing to check.
  if (cli === undefined) return undefined;
  let executable = adapter.executablePath;
  if (executable === undefined) {
    const located = locateAcpCli(adapter, acpLocateContext(options));
    if (located && !located.found) return { id, code: 'CLI_NOT_FOUND', message: located.message };
    // Where the lookup gives no result at all, the bare command name is run and the system
    // searches PATH.
    executable = located?.executablePath ?? cli;
  }
  const start = performance.now();
  const run = await runVersion(executable, { budget, environment });
  const elapsed = Math.round(performance.now() - start);
  if (run.error) return { id, ...refusalOf({ ...run, executable, elapsed, budget }) };
  const [line = ''] = run.output.trim().split('\n');
  // The match needs three numbers and ignores what surrounds them: "good 1.10.0-beta (stable)"
  // gives "1.10.0".
  const version = /\d+\.\d+\.\d+/.exec(line)?.[0];
  if (version === undefined) {
    // A program can catch the SIGTERM of the timeout and exit with 0, which execFile reports
    // without an error. The time spent shows that it was cut off, so it is refused like one that
    // was killed.
    if (elapsed >= budget) {
      const error = { killed: true, signal: 'SIGTERM' };
      return { id, ...refusalOf({ error, errorOutput: '', executable, elapsed, budget }) };
    }
    // Quoting makes an empty line or control characters visible in the warning, and the cut keeps
    // it short.
    const shown = JSON.stringify(line.slice(0, 120));
    const unchecked = minimumCliVersion
      ? `the ${minimumCliVersion} floor was not checked`
      : 'its version is not known';
    // An unreadable version is no proof of an old program, so the agent stays.
    onWarning(`${id}: ${executable} --version printed no x.y.z version (${shown}); ${unchecked}.`);
    return undefined;
  }
  if (!minimumCliVersion || isAtLeast(version, minimumCliVersion)) return undefined;
  const message = `The ${cli} CLI at ${executable} is ${version}; ${displayName} needs ${minimumCliVersion} or newer.`;
  return { id, code: 'CLI_TOO_OLD', message };
}

function isAtLeast(version: string, minimum: string): boolean {
  // Parts are compared as numbers, since as text "1.9.9" would come after "1.10.0".
  const numbers = (text: string) => text.split('.').map(Number);
  return compareVersions(numbers(version), numbers(minimum)) >= 0;
}

interface VersionRun {
  readonly error?: unknown;
  readonly output: string;
  readonly errorOutput: string;
}

function runVersion(
  executable: string,
  { budget, environment }: { readonly budget: number; readonly environment: NodeJS.ProcessEnv },
): Promise<VersionRun> {
  return new Promise((resolve) => {
    const options = { timeout: budget, env: environment, encoding: 'utf8' } as const;
    const child = execFile(executable, ['--version'], options, (error, output, errorOutput) => {
      // Failure is part of the result and not a rejection, so the caller can still measure the
      // time and read the error output.
      resolve({ ...(error && { error }), output, errorOutput });
    });
    child.stdin?.end(); // a program that asks something gets no answer
  });
}

function refusalOf({
  error,
  errorOutput,
  executable,
  elapsed,
  budget,
}: Omit<VersionRun, 'output'> & {
  readonly executable: string;
  readonly elapsed: number;
  readonly budget: number;
}): Omit<AcpRefusal, 'id'> {
  const command = `${executable} --version`;
  const after = `after ${elapsed} ms of its ${budget} ms budget`;
  const [firstLine = ''] = errorOutput.trim().split('\n');
  const detail = firstLine ? `: ${firstLine.slice(0, 200)}` : '.';
  const unavailable = (message: string) =>
    ({ code: 'EXTERNAL_AGENT_UNAVAILABLE', message }) as const;
  // The executable was located earlier but can't be found now, so the refusal is the one for a
  // missing program.
  if (codeOf(error) === 'ENOENT') {
    const message = `${executable} was gone when \`--version\` ran (ENOENT).`;
    return { code: 'CLI_NOT_FOUND', message };
  }
  // The error is either the plain record made in probe or the one from execFile; both carry these
  // members.
  const { killed, signal, code } = isPlainRecord(error)
    ? error
    : (error as { killed?: unknown; signal?: unknown; code?: unknown });
  // Node sets killed when it sent the signal itself, which here means the timeout. A signal
  // without it came from elsewhere and is told apart below.
  if (killed && signal) {
    return unavailable(
      `${command} did not answer within ${budget} ms (ended by ${signal as string} ${after}).`,
    );
  }
  if (signal) return unavailable(`${command} was ended by ${signal as string} ${after}${detail}`);
  // A number is the exit code of a program that ran. A text code such as "EACCES" means that it
  // could not start, and falls through to the last message.
  if (typeof code === 'number') {
    return unavailable(`${command} exited with code ${code} ${after}${detail}`);
  }
  return unavailable(`${command} could not run (${codeOf(error) ?? messageOf(error)}) ${after}.`);
}
