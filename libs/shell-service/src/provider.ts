import { channel } from 'node:diagnostics_channel';
import { homedir } from 'node:os';
import { join } from 'node:path';
import {
  defaultBwrapPath,
  isSandboxVector,
  missingSandboxPackages,
  wayToInstall,
  type ReadProcessTable,
} from '@zorlen/contained-processes';
import { after, messageOf, untilAborted } from '@zorlen/core';
import { liesWithin } from '@zorlen/filesystem/location';
import type {
  SandboxUnavailable,
  ShellLaunch,
  ShellLaunchOutcome,
  ShellProcess,
  ShellProvider,
} from './contract.ts';
import type { ShellCustody } from './custody/custody.ts';
import { StandIns } from './custody/stand-ins.ts';
import { guardedStoresRefusal, launchRefusal } from './launch/admission.ts';
import { createLaunchAnnouncement, type LaunchAnnouncement } from './launch/announcement.ts';
import { containedLaunch } from './launch/contained-launch.ts';
import { namespaceAdvice } from './launch/namespaces.ts';
import { bindOwnPty } from './launch/own-pty.ts';
import { shellSandboxProfile, type ProfileOptions } from './launch/profile.ts';
import { loadPtyLibrary, type PtyLibrary } from './launch/pty-library.ts';
import { settle, type SettledProgram } from './launch/settle.ts';
import {
  containedCommand,
  stagedStartArguments,
  stagedTerminalStartArguments,
  wrapperEnvironment,
} from './launch/staging.ts';
import { startLinuxTerminal, type TerminalProgram } from './launch/start-linux-terminal.ts';
import { startMacTerminal } from './launch/start-mac-terminal.ts';
import { startPipes, type PipedProgram, type StagedLaunch } from './launch/start-pipes.ts';
import { probeStoreGuard, type StoreGuardState } from './launch/store-guard.ts';
import { forkSupervisor, type LaunchSupervisor } from './supervisor/client.ts';

export interface SandboxShellProviderOptions {
  /** The program that prepares a launch: `serveShellSupervisor` in a process of its own. */
  readonly supervisor: string;
  readonly custody: ShellCustody;
  readonly home?: string;
  readonly bwrapPath?: string;
  /** Remembers what was made in projects so that it could be masked. */
  readonly standInJournal?: string;
  /** Whether terminals may write repositories, except for what Git runs of them. */
  readonly storeGuard?: (bwrapPath: string) => Promise<StoreGuardState>;
  /**
   * How long a refusal of the store guard holds before it is asked again; a minute unless given.
   */
  readonly storeGuardRecheckMilliseconds?: number;
  readonly loadPty?: () => Promise<PtyLibrary>;
  readonly table?: ReadProcessTable;
}

/** A waiting supervisor takes some 80 MB. */
const idleMilliseconds = 10 * 60_000;
/**
 * One command is seldom the last, other than a terminal, but the next one's supervisor would take the processors from its
 * start.
 */
const pauseMilliseconds = 1000;

/**
 * Tells subscribers in this process why the store guard refused. Without subscribers, publishing
 * does nothing.
 */
const guardDiagnostics = channel('qiv:shell-store-guard');

/** Contains programs on Linux and macOS. */
export function createSandboxShellProvider(
  options: SandboxShellProviderOptions,
): ShellProvider & { storeGuard(): Promise<boolean> } {
  const provider = new SandboxShellProvider(options);
  const { custody } = options;
  return {
    name: 'qiv-sandbox-runtime-0.0.84',
    prepare: (input) => custody.prepare(input),
    inventory: () => custody.inventory(),
    recover: (executionIds) => custody.recover(executionIds),
    release: (executionId) => custody.release(executionId),
    launch: (launch) => provider.launch(launch),
    warmUp: () => provider.warmUp(),
    storeGuard: () => provider.storeGuardAvailable(),
    // The provider goes first, so that no timer forks another supervisor while custody closes.
    async close() {
      provider.close();
      await custody.close();
    },
  };
}

/** What a launch needs until it has ended. */
interface Preparation {
  readonly supervisor: LaunchSupervisor;
  readonly staged: StagedLaunch;
  /**
   * Passed to custody as descendants, beside the root of the program and the supervisor.
   */
  readonly helpers: readonly number[];
}

/**
 * Keeps at most one supervisor waiting and one timer planned. A supervisor that a launch has taken
 * belongs to that launch until it ends; nothing here refers to it any more.
 */
class SandboxShellProvider {
  readonly #options: SandboxShellProviderOptions;
  readonly #home: string;
  readonly #standIns: StandIns;
  /** Waits for the next launch, so that it needn't wait itself. */
  #ready: LaunchSupervisor | undefined;
  /** Calls off what is planned: to end the one that waits, or to start it. */
  #callOff = (): void => undefined;
  /**
   * Keeps a launch that is still under way from warming up another supervisor after closing.
   */
  #isClosed = false;
  /**
   * Holds the promise rather than the answer, so that launches at the same time share one probe.
   * Undefined means that the next one asks.
   */
  #guardState: Promise<StoreGuardState> | undefined;
  /**
   * When the guard last refused, by `performance.now()`. Undefined unless a refusal is being
   * remembered.
   */
  #guardRefusedAt: number | undefined;

  constructor(options: SandboxShellProviderOptions) {
    this.#options = options;
    this.#home = options.home ?? homedir();
    this.#standIns = new StandIns(options.standInJournal);
    void this.#standIns.useStandInJournal();
  }

  /**
   * Forks a supervisor and lets it prepare before any launch is known. Does nothing when closed or
   * when one is waiting already, so it may be called at any time.
   */
  warmUp(): void {
    if (this.#isClosed || this.#ready) return;
    // `#callOff` is about to be replaced. An older plan that was still pending could then no
    // longer be called off.
    this.#callOff();
    const supervisor = forkSupervisor(this.#options.supervisor);
    // No launch is known yet, so this profile grants nothing. The real one goes along with the job
    // in `#prepare`.
    const nothing = { readable: [], writable: [], readOnly: [], denied: [], directories: [] };
    const launch = { filesystem: nothing, network: { domains: [] } };
    const profile = shellSandboxProfile(launch, this.#profileOptions(supervisor));
    supervisor.warmUp({ profile, guard: needsGuard() });
    this.#ready = supervisor;
    this.#callOff = after(idleMilliseconds, () => this.#endReady());
  }

  /**
   * Ends only the supervisor that waits; those of running commands stay.
   */
  close(): void {
    this.#isClosed = true;
    this.#endReady();
  }

  /**
   * Goes from refusals that follow from the request alone to checks of the device, and contains
   * the command last. Whoever aborts the signal gets an exception, while failures to start come
   * back as an outcome.
   */
  async launch(launch: ShellLaunch): Promise<ShellLaunchOutcome> {
    launch.signal.throwIfAborted();
    const { filesystem, stdio } = launch;
    const { platform } = process;
    const refusal = launchRefusal(launch, platform) ?? guardedStoresRefusal(launch, platform);
    if (refusal) return refusal;
    const missing = platform === 'linux' ? await missingSandboxPackages() : [];
    if (missing.length > 0) {
      this.#endReady(); // it would go on missing them once they are installed
      const message = `it needs ${new Intl.ListFormat('en').format(missing)}.`;
      return { ...unavailable(message), recovery: await wayToInstall(missing) };
    }
    if (filesystem.guardedStores && !(await this.storeGuardAvailable())) {
      // `storeGuardAvailable` answers only yes or no, so the reason is read from the state it
      // remembers. Another launch may have dropped that state meanwhile, hence the `?.` below.
      const state = await this.#guardState;
      const advice = state?.available === false ? namespaceAdvice(state.reason) : undefined;
      return {
        ...unavailable(advice ?? 'the store guard cannot start on this device.'),
        retryable: true,
      };
    }
    // Loaded for terminals only, so a broken library doesn't keep commands with pipes from
    // running.
    let pty: PtyLibrary | undefined;
    if (stdio.kind === 'terminal') {
      try {
        pty = await (this.#options.loadPty ?? loadPtyLibrary)();
      } catch (error) {
        return unavailable(`the pseudo-terminal library could not load: ${messageOf(error)}`);
      }
      if (platform === 'linux' && !pty.native) {
        return unavailable('the pseudo-terminal library has no native part for this system.');
      }
    }
    const outcome = await this.#contain(launch, pty);
    // The guard was said to be available, yet the sandbox didn't start the command. The remembered
    // answer may no longer hold, so the next launch probes again.
    if (filesystem.guardedStores && outcome.status === 'sandbox-unavailable' && outcome.retryable) {
      this.#guardState = undefined;
    }
    return outcome;
  }

  /** Whether terminals can be kept from what Git runs. A refusal is asked again after a while. */
  async storeGuardAvailable(): Promise<boolean> {
    if (process.platform !== 'linux') return false;
    const { storeGuardRecheckMilliseconds = 60_000, bwrapPath = defaultBwrapPath } = this.#options;
    const { storeGuard = probeStoreGuard } = this.#options;
    const refusedAt = this.#guardRefusedAt;
    // With the usual 60,000 ms, a refusal at 5,000 holds until 65,000. An available guard has no
    // such time and stays remembered until a failed launch drops it.
    if (refusedAt !== undefined && performance.now() - refusedAt >= storeGuardRecheckMilliseconds) {
      this.#guardState = undefined;
      this.#guardRefusedAt = undefined;
    }
    // The catch stands before the `then`, so that a probe that throws counts as a refusal too,
    // with its time noted and its reason published. The shared promise thus answers everyone
    // instead of rejecting.
    this.#guardState ??= storeGuard(bwrapPath)
      .catch((error: unknown) => ({ available: false, reason: messageOf(error) }) as const)
      .then((state) => {
        if (!state.available) {
          this.#guardRefusedAt = performance.now();
          guardDiagnostics.publish(state);
        }
        return state;
      });
    return (await this.#guardState).available;
  }

  async #contain(asked: ShellLaunch, pty: PtyLibrary | undefined): Promise<ShellLaunchOutcome> {
    const { launch, remove } = await containedLaunch(asked, this.#home);
    // Filled while claiming goes on, so that a failure halfway still releases what was claimed
    // before it.
    const claimed: string[] = [];
    const cleanUp = async () => {
      await this.#standIns.release(claimed);
      await remove();
    };
    const announcement = createLaunchAnnouncement(launch.stdio.kind === 'pipes' ? 2 : 1);
    let program: PipedProgram | TerminalProgram | undefined;
    let supervisor: LaunchSupervisor | undefined;
    try {
      if (process.platform === 'linux') await this.#claimStandIns(launch, claimed);
      supervisor = this.#takeSupervisor();
      const prepared = await this.#prepare(launch, supervisor, announcement);
      // Only a refusal has a `status`; a preparation has none.
      if ('status' in prepared) {
        supervisor.close();
        await cleanUp();
        return prepared;
      }
      program = startProgram(launch, prepared.staged, pty);
      // To `kill`, 0 and -1 mean whole groups of processes, and 1 is the system's first process.
      // None of them may reach custody as the root of a command.
      if (program.root < 2) throw new Error('the system could not start another process.');
      await this.#options.custody.arm(launch.executionId, {
        root: program.root,
        supervisor: supervisor.pid,
        descendants: prepared.helpers,
      });
      // The signal may have been aborted while custody was armed. Throwing here ends the program
      // before it is opened.
      launch.signal.throwIfAborted();
    } catch (error) {
      program?.abandon();
      program?.release();
      await program?.ended;
      supervisor?.close();
      await cleanUp();
      if (launch.signal.aborted) throw error;
      return unavailable(messageOf(error));
    }

    const { leftovers } = launch;
    const owner = { supervisor, table: this.#options.table, ...(leftovers && { leftovers }) };
    const running = settle(program, owner, launch.signal);
    const exited = running.exited.finally(cleanUp);
    // Keeps a rejection from being reported as unhandled when nobody awaits it, as when the
    // command never started. Callers who do await `exited` still get it.
    exited.catch(() => undefined);
    // Comes after arming and settling, so that both custody and the abort signal already cover the
    // program.
    program.open();
    const answer = await announcement.answer;
    if (answer !== 'started') {
      // The answer matters more than a failure to terminate. If the signal was aborted meanwhile,
      // the caller gets that abort instead of advice to try again.
      await running.terminate().catch(() => undefined);
      launch.signal.throwIfAborted();
      const diagnostic = announcement.preamble();
      return {
        ...unavailable(namespaceAdvice(diagnostic) ?? 'the sandbox did not start the command.'),
        ...(diagnostic !== '' && { diagnostic }),
        retryable: true,
      };
    }
    // Each start puts the warm-up off: commands that start at 0 and 600 ms lead to a single one at
    // about 1,600 ms.
    if (launch.stdio.kind === 'pipes' && !this.#ready) {
      this.#callOff();
      this.#callOff = after(pauseMilliseconds, () => this.warmUp());
    }
    return { status: 'started', process: shellProcessOf(program, { ...running, exited }) };
  }

  /**
   * Sends the job to the supervisor and turns the arguments it answers into a staged launch, which
   * `startProgram` can start. It cleans up nothing itself: `#contain` does so after a refusal as
   * well as after an exception.
   */
  async #prepare(
    launch: ShellLaunch,
    supervisor: LaunchSupervisor,
    announcement: LaunchAnnouncement,
  ): Promise<Preparation | SandboxUnavailable> {
    const { commandId, workingDirectory, signal, leftovers } = launch;
    const job = {
      command: containedCommand(launch, announcement),
      workingDirectory,
      commandId,
      profile: shellSandboxProfile(launch, this.#profileOptions(supervisor)),
      guard: needsGuard(),
      known: leftovers?.known,
    };
    // An abort ends the waiting, not the work of the supervisor, which `#contain` then closes.
    const answer = await untilAborted(supervisor.prepare(job), signal);
    if (answer.status === 'unavailable') return unavailable(answer.message);
    const { argv, helpers } = answer;
    const isMacTerminal = process.platform === 'darwin' && launch.stdio.kind === 'terminal';
    // A terminal on macOS has its arguments bound to its own pseudo-terminal. Anything else has to
    // have the form of a sandbox vector already; otherwise nothing is started.
    const vector = isMacTerminal ? bindOwnPty(argv) : isSandboxVector(argv) ? argv : undefined;
    if (!vector) return unavailable('the sandbox cannot be bound to its terminal.');
    const staged = {
      commandId,
      workingDirectory,
      environment: wrapperEnvironment(launch),
      announcement,
      vector: (isMacTerminal ? stagedTerminalStartArguments : stagedStartArguments)(vector),
    };
    return { supervisor, staged, helpers };
  }

  /** Protected paths that don't exist yet are masked by what stands in for them. */
  async #claimStandIns({ filesystem }: ShellLaunch, claimed: string[]): Promise<void> {
    const { writable, denied, readOnly, directories, guardedStores } = filesystem;
    const { stores = [], protect = [] } = guardedStores ?? {};
    // Every name in every store: two stores and three names give six paths.
    const guarded = stores.flatMap((store) => protect.map((name) => join(store, name)));
    const protectedPaths = new Set([...denied, ...readOnly]);
    const folders = new Set([
      ...directories,
      ...guarded.filter((path) => !/\/config(?:\.worktree)?$/.test(path)),
    ]);
    for (const path of [...protectedPaths, ...guarded]) {
      const root = writable.find((one) => one !== path && liesWithin(path, one));
      if (root === undefined) continue;
      await this.#standIns.claimSteps(path, {
        root,
        protectedPaths,
        directories: folders,
        claimed,
      });
    }
  }

  /**
   * Clears the field before handing the supervisor over, so that no two launches get the same one.
   * Its idle timer is called off as well, or it would later end a younger supervisor too early.
   * One that has died while waiting is replaced by a new one.
   */
  #takeSupervisor(): LaunchSupervisor {
    const ready = this.#ready;
    this.#ready = undefined;
    this.#callOff();
    return ready && !ready.hasEnded ? ready : forkSupervisor(this.#options.supervisor);
  }

  /**
   * With nothing waiting, this still calls off a planned warm-up.
   */
  #endReady(): void {
    this.#callOff();
    this.#ready?.close();
    this.#ready = undefined;
  }

  /**
   * The runtime folder is that of the supervisor, so the options have to be made for the very one
   * that prepares the launch.
   */
  #profileOptions({ runtimeFolder }: LaunchSupervisor): ProfileOptions {
    return { home: this.#home, bwrapPath: this.#options.bwrapPath, runtimeFolder };
  }
}

/**
 * The assertions rely on `launch`, which loads the library for every terminal and refuses on Linux
 * when it has no native part.
 */
function startProgram(
  launch: ShellLaunch,
  staged: StagedLaunch,
  pty: PtyLibrary | undefined,
): PipedProgram | TerminalProgram {
  const { stdio } = launch;
  if (stdio.kind === 'pipes') return startPipes(staged);
  return process.platform === 'darwin'
    ? startMacTerminal(staged, stdio.size, pty!)
    : startLinuxTerminal(staged, stdio.size, pty!.native!);
}

function shellProcessOf(
  program: PipedProgram | TerminalProgram,
  running: SettledProgram,
): ShellProcess {
  // Only programs with pipes have `stdout`, which tells the two kinds apart. Fields are picked one
  // by one, so callers get no hold of `open`, `abandon` or `release`.
  if ('stdout' in program) {
    const { stdout, stderr } = program;
    return { ...running, kind: 'pipes', stdout, stderr };
  }
  const { output, write, resize } = program;
  return { ...running, kind: 'terminal', output, write, resize };
}

/** Where the person's own network proxy stands between, it has to reach the network itself. */
function needsGuard(): boolean {
  // A variable that is set but empty counts as no proxy.
  const { HTTPS_PROXY, HTTP_PROXY, https_proxy, http_proxy } = process.env;
  return !(HTTPS_PROXY || HTTP_PROXY || https_proxy || http_proxy);
}

/**
 * Callers spread the result to add a recovery, a diagnostic or `retryable`. Without `retryable`,
 * `launch` keeps the remembered answer of the store guard.
 */
function unavailable(message: string): SandboxUnavailable {
  return { status: 'sandbox-unavailable', message };
}
