/*
 * Launches a shell through a helper process and keeps a durable record of it in custody. A launch
 * is first checked for admission, then staged: the helper gets the specification, answers that it
 * is ready, is recorded, and only then is told to start the shell. When a stage fails or is
 * aborted, the helper is stopped and custody is told of the end. Custody calls back into the
 * helper to undo what a journal says was granted, so recovery and launches share one way of
 * spawning it.
 */
import { homedir } from 'node:os';
import { messageOf } from '@zorlen/core';
import type {
  ProviderRefusal,
  ShellLaunch,
  ShellLaunchOutcome,
  ShellProvider,
} from '../contract.ts';
import { shellBaselineDenied } from '../grant/baseline.ts';
import type { WindowsEnvironment } from '../grant/executables.ts';
import { admit } from './admission.ts';
import { awaitAnswer, awaitLaunched, openHelperChannel, type ChannelAnswer } from './channel.ts';
import {
  createWindowsShellCustody,
  type WindowsShellCustody,
  type WindowsShellCustodyOptions,
} from './custody.ts';
import {
  askHelper,
  helperSpawner,
  type HelperProcess,
  type SpawnHelper,
} from './helper-process.ts';
import { started, stopHelper } from './started.ts';

export interface WindowsShellProviderOptions {
  /** The program that contains each launch. */
  readonly helperPath: string;
  /**
   * The restore callback and the liveness check are left out of these options, since the provider
   * supplies them to custody itself.
   */
  readonly custody: Pick<WindowsShellCustodyOptions, 'directory' | 'sessionDirectory'>;
  readonly home?: string;
  /** The environment of the host. */
  readonly environment?: WindowsEnvironment;
  readonly spawnHelper?: SpawnHelper;
  readonly startupMilliseconds?: number;
  readonly terminationMilliseconds?: number;
  readonly processAlive?: (pid: number) => boolean;
}

/** Contains PowerShell on Windows, by a helper that runs it under an account of its own. */
export function createWindowsShellProvider(options: WindowsShellProviderOptions): ShellProvider {
  const { helperPath, environment = process.env, startupMilliseconds = 30_000 } = options;
  const spawnHelper = options.spawnHelper ?? helperSpawner(helperPath, environment);
  const custody = createWindowsShellCustody({
    ...options.custody,
    processAlive: options.processAlive,
    // Undoing runs a helper of its own, under the same time limit as a start, since the one that
    // made the grants may be long gone.
    restore: (journal) => restore(spawnHelper, journal, startupMilliseconds),
  });
  const staging: Staging = {
    custody,
    environment,
    spawnHelper,
    startupMilliseconds,
    terminationMilliseconds: options.terminationMilliseconds ?? 10_000,
    baselineDenied: shellBaselineDenied('win32', options.home ?? homedir(), environment),
  };
  return {
    name: 'qiv-windows-restricted-token-1',
    prepare: (input) => custody.prepare(input),
    inventory: () => custody.inventory(),
    recover: (executionIds) => custody.recover(executionIds),
    release: (executionId) => custody.release(executionId),
    async launch(launch) {
      launch.signal.throwIfAborted();
      // Admission returns a refusal or nothing, so a launch that is refused here never spawns a
      // helper.
      return admit(launch, environment) ?? stage(launch, staging);
    },
  };
}

interface Staging {
  readonly custody: WindowsShellCustody;
  readonly environment: WindowsEnvironment;
  readonly spawnHelper: SpawnHelper;
  readonly startupMilliseconds: number;
  readonly terminationMilliseconds: number;
  /** What no launch ever sees. */
  readonly baselineDenied: readonly string[];
}

/** Takes a launch to its running shell. Until the helper is written down, the shell does nothing. */
async function stage(launch: ShellLaunch, staging: Staging): Promise<ShellLaunchOutcome> {
  const { custody, spawnHelper, startupMilliseconds, terminationMilliseconds } = staging;
  const { executionId, signal } = launch;
  let helper: HelperProcess;
  try {
    helper = spawnHelper(['launch']);
  } catch (error) {
    return unavailable(`the sandbox helper could not be started: ${messageOf(error)}`);
  }
  const channel = openHelperChannel(helper);
  // Holds why the launch did not get through. The successful path returns from inside the try, so
  // the steps after it run for failures and aborts only.
  let stopped: Exclude<ChannelAnswer, { kind: 'ready' }> | 'aborted';
  try {
    channel.send({ kind: 'spec', spec: specificationOf(launch, staging) });
    const answer = await awaitAnswer(channel, signal, startupMilliseconds);
    if (answer === 'aborted' || answer.kind !== 'ready') stopped = answer;
    else {
      // The helper's processes must be on record before the shell may run. If the host ended
      // between the two steps in the other order, a shell would be running that recovery knows
      // nothing about.
      await custody.arm(executionId, answer.ready);
      channel.send({ kind: 'start' });
      // The time limit starts anew here, so with the default a launch can wait up to 30 seconds
      // for readiness and another 30 for the shell.
      const launched = await awaitLaunched(channel, signal, startupMilliseconds);
      if (launched !== 'aborted' && launched.kind === 'started') {
        const process = started({ launch, helper, channel, custody, terminationMilliseconds });
        return { status: 'started', process };
      }
      stopped = launched;
    }
  } catch (error) {
    // A failure to record the helper ends up here too, before the start was sent, and is then
    // cleaned up like any other.
    stopped = { kind: 'failed', message: messageOf(error) };
  }

  channel.send({ kind: 'terminate' }); // the shell may start at this very moment
  channel.drain();
  // The helper is stopped before custody hears of the end, and both come before any error is
  // thrown or returned to the caller.
  await stopHelper(helper, channel, terminationMilliseconds);
  await custody.ended(executionId, false).catch(() => undefined); // recovery sees to it
  // An abort wins over whatever else went wrong: the caller gets the reason of its own signal, not
  // a refusal that the abort may have caused.
  signal.throwIfAborted();
  if (stopped === 'aborted') throw new Error('The launch was stopped.');
  return stopped.kind === 'refused'
    ? stopped.refusal
    : unavailable(stopped.message, channel.diagnostics());
}

/** All that the helper needs to run a launch as it was admitted. */
function specificationOf(
  { filesystem, stdio, ...launch }: ShellLaunch,
  { custody, baselineDenied }: Staging,
) {
  // The denied paths of the launch are added to the baseline and can't replace it; the set drops a
  // path that both lists name.
  const { readable, writable, readOnly, denied, directories } = filesystem;
  return {
    version: 1,
    executionId: launch.executionId,
    commandId: launch.commandId,
    executablePath: launch.executablePath,
    arguments: launch.arguments,
    workingDirectory: launch.workingDirectory,
    environment: launch.environment,
    filesystem: {
      readable,
      writable,
      readOnly,
      denied: [...new Set([...baselineDenied, ...denied])],
      directories,
    },
    stdio,
    journal: custody.journalOf(launch.executionId),
  };
}

async function restore(
  spawnHelper: SpawnHelper,
  journal: string,
  milliseconds: number,
): Promise<void> {
  const answer = await askHelper(spawnHelper, ['restore', '--journal', journal], milliseconds);
  // Only an exit code of 0 counts as undone. Everything else throws, so that custody does not take
  // the grants for removed.
  if (answer.status === 'ended' && answer.exitCode === 0) return;
  const reason =
    answer.status === 'not-started'
      ? `the helper could not be started: ${answer.message}`
      : [answer.ended, answer.errors].filter(Boolean).join('; ');
  throw new Error(`The sandbox helper could not undo what it had granted: ${reason}`);
}

function unavailable(message: string, diagnostic = ''): ProviderRefusal {
  // Without diagnostics the field is left out altogether, because spreading false adds no key.
  return { status: 'sandbox-unavailable', message, ...(diagnostic !== '' && { diagnostic }) };
}
