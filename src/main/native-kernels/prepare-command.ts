/*
 * Reads the arguments of the prepare command, opens the store, and lists, prepares, verifies or
 * collects. A kernel to prepare goes to prepareDeclaredKernel, which opens the store itself; the
 * other three share one opened store through a Command. Errors end in a single catch that prints
 * the message and answers 1, so the steps below just throw. The interruption signal goes to each
 * step that can take long.
 */
import { parseArgs } from 'node:util';
import { messageOf } from '@zorlen/core';
import type { NativeDeployment, PreparationProgress } from '@zorlen/native-kernels';
import { selectionOfKernel } from '@zorlen/native-kernels/preparation';
import type { Settings } from '../settings.ts';
import { loadDeployments, madeDeploymentOf } from './declared-kernels.ts';
import { nativeKernelPlaces, type NativeKernelPlaces } from './places.ts';
import {
  openKernels,
  prepareDeclaredKernel,
  type OpenedKernels,
} from './prepare-declared-kernel.ts';

const usage = `Usage:
  qiv prepare                    lists the kernels that can be prepared
  qiv prepare KERNEL             downloads what the kernel needs
  qiv prepare [KERNEL] --verify  checks prepared kernels, and repairs what was damaged
  qiv prepare --gc               removes what no installation uses`;

interface Command extends OpenedKernels {
  readonly declared: readonly NativeDeployment[];
  readonly kernel: string | undefined;
  readonly signal: AbortSignal;
}

/** Prepares kernels without a window. Answers the exit code. */
export async function runPrepareCommand(
  args: readonly string[],
  settings: Pick<Settings, 'userData'>,
  places: NativeKernelPlaces = nativeKernelPlaces(settings),
): Promise<number> {
  const interruption = new AbortController();
  // Only the first interruption is caught. A second one gets Node's usual treatment, which ends
  // the process at once unless something else listens.
  process.once('SIGINT', () => interruption.abort());
  const { signal } = interruption;
  try {
    const options = { verify: { type: 'boolean' }, gc: { type: 'boolean' } } as const;
    // Unknown options make parseArgs throw, which ends in the catch below.
    const { values, positionals } = parseArgs({ args: [...args], options, allowPositionals: true });
    const [kernel, ...others] = positionals;
    // Collecting goes with nothing else: both --gc small and --gc --verify get the usage, and so
    // do two kernels. This is settled before the store is opened.
    if (others.length > 0 || (values.gc && (values.verify || kernel !== undefined))) {
      throw new TypeError(usage);
    }
    const { desktopNativeDeployments: declared } = await loadDeployments(places.deployments);
    const log = (_level: string, _event: string, problem: unknown) =>
      console.error(messageOf(problem));
    const store = { ...places, environment: process.env, log };
    if (kernel !== undefined && !values.verify) {
      const onProgress = progressLine();
      const request = { kernel, signal, onProgress };
      const { host, outcome } = await prepareDeclaredKernel(declared, store, request);
      // The host to dispose is the one that comes back, as the store may have been opened anew on
      // the way.
      host.dispose();
      if (process.stderr.isTTY) process.stderr.write(clearLine);
      // An interruption that came too late to stop the work still ends as stopped, even if the
      // kernel is ready.
      signal.throwIfAborted();
      if (outcome.status !== 'ready') throw new Error(outcome.message);
      console.log(`${kernel} is ready.`);
      return 0;
    }
    const command = { ...(await openKernels(declared, store)), declared, kernel, signal };
    try {
      // The await matters: without it, finally would dispose the host while the work is still
      // going on.
      if (values.gc) return await collect(command);
      return await (values.verify ? verify(command) : list(command));
    } finally {
      command.host.dispose();
    }
  } catch (error) {
    console.error(signal.aborted ? 'Stopped.' : messageOf(error));
    return 1;
  }
}

async function list({ host, plugins, declared }: Command): Promise<number> {
  for (const { package: owner, dependency, state, byteLength = 0 } of await host.describe()) {
    console.log(`${owner} ${dependency}: ${state}, ${inMegabytes(byteLength)} MB`);
  }
  for (const { package: owner, local } of unmade({ plugins, declared })) {
    console.log(`${owner}: absent, ${inMegabytes(local!.byteLength)} MB`);
  }
  if (declared.length === 0) console.log('No kernel of this Qiv has to be prepared.');
  return 0;
}

/** The packages that make their manifest on this computer, and haven't done so yet. */
function unmade({ plugins, declared }: Pick<Command, 'plugins' | 'declared'>) {
  // A package whose manifest couldn't be read or renewed has no plugin either, so it counts as
  // absent too.
  return declared.filter(
    ({ package: owner, local }) => local && !plugins.some((plugin) => plugin.package === owner),
  );
}

async function verify({ host, plugins, declared, kernel, signal }: Command): Promise<number> {
  const absent = unmade({ plugins, declared });
  // Only packages without a plugin are searched. A kernel whose manifest has been made goes on to
  // be verified like the others.
  const asked = kernel === undefined ? undefined : madeDeploymentOf(kernel, absent);
  if (asked) {
    console.log(`${asked.package}: absent`);
    return 0;
  }
  const selections =
    kernel === undefined
      ? plugins.map(({ package: owner }) => ({ package: owner }))
      : [selectionOfKernel(plugins, kernel)];
  let exitCode = 0;
  for (const selection of selections) {
    const reports = await host.verify({ ...selection, repair: true, signal });
    for (const { package: owner, dependency, status, files } of reports) {
      const changed = files.length > 0 ? ` (${files.join(', ')})` : '';
      console.log(`${owner} ${dependency}: ${status}${changed}`);
      // Damage that is still there after the repair fails the command, but the remaining
      // selections are checked all the same. What is merely absent leaves the exit code at 0.
      if (status === 'stale') exitCode = 1;
    }
  }
  if (kernel === undefined)
    for (const { package: owner } of absent) console.log(`${owner}: absent`);
  return exitCode;
}

async function collect({ host, signal }: Command): Promise<number> {
  const { closures, freedBytes } = await host.collectGarbage({ signal });
  console.log(`Removed ${closures} unused runtimes: ${inMegabytes(freedBytes)} MB are free again.`);
  return 0;
}

/** One line that changes on a terminal, and a line for each step elsewhere. */
function progressLine(): (progress: PreparationProgress) => void {
  // Elsewhere than on a terminal the line has only the phase, so a hundred reports of one download
  // print it once. On a terminal, changes that don't show in the rounded megabytes are skipped.
  let last = '';
  return ({ phase, completedBytes, totalBytes }) => {
    const isTerminal = process.stderr.isTTY;
    const bytes = `${inMegabytes(completedBytes)} of ${inMegabytes(totalBytes)} MB`;
    const line = isTerminal ? `${clearLine}${phase}: ${bytes}` : `${phase}\n`;
    if (line !== last) process.stderr.write(line);
    last = line;
  };
}

/**
 * Goes back to the start of the line and erases it to its end.
 */
const clearLine = '\r\u001B[K';

/**
 * Megabytes are decimal: 2,000,000 bytes become 2.0.
 */
const inMegabytes = (bytes: number) => (bytes / 1e6).toFixed(1);
