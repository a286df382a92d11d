import { randomUUID } from 'node:crypto';
import { realpath, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { ShellCallOutput, ShellInput, ShellRunRequest } from '@zorlen/chat';
import { messageOf } from '@zorlen/core';
import { checkAccess, type RequestedAccess } from './agent/access.ts';
import { openLog, shellLogDirectory } from './agent/command-log.ts';
import { CommandOutput } from './agent/command-output.ts';
import {
  decide,
  type AgreedBefore,
  type GivenApproval,
  type ShellApprovalPayload,
} from './agent/decide.ts';
import { createGate } from './agent/gate.ts';
import {
  finishExecution,
  ShellRecovery,
  type HoldAnswer,
  type ProjectExecutions,
} from './agent/recovery.ts';
import { ProjectArtifacts } from './agent/project-artifacts.ts';
import { unavailableOf } from './agent/refusals.ts';
import type { ShellLaunch, ShellProvider } from './contract.ts';
import { commandEnvironment, searchPath } from './environment.ts';
import { writeGitView } from './git-view/git-view.ts';
import { compileShellFilesystem } from './grant/compile.ts';
import type { ResolvedShell } from './grant/executables.ts';
import { toolchainFolders } from './grant/toolchain.ts';
import { resolveShellCwd } from './grant/working-folder.ts';
import { Leftovers } from './leftovers/leftovers.ts';
import { rememberInstructions } from './leftovers/new-instructions.ts';
import { rememberRepositories } from './leftovers/new-repositories.ts';
import { protectedPathsOf } from './protected-paths.ts';
import { prepareExecution, type SessionRoots } from './session-roots.ts';
import { commandArguments, resolveCommandShell } from './system-shell.ts';
import {
  openContainedTerminal,
  type OpenTerminalAnswer,
  type TerminalRequest,
} from './terminal/open-terminal.ts';

export interface ShellServiceOptions extends AgreedBefore {
  readonly provider: ShellProvider;
  /** Where the private folders of programs are made. */
  readonly sessionBase: string;
  readonly projectExecutions?: () => Iterable<ProjectExecutions>;
  /** All projects that the application knows, none of which is open to the commands of another. */
  readonly projectRoots: () => readonly string[];
  /** Where the application keeps its own records. */
  readonly appDataRoots: readonly string[];
  /** Settles once programs are found as in the person's terminal. */
  readonly programsReady?: Promise<void>;
  /** Told of instructions for agents that a command has made in a project. Nobody was asked about them. */
  readonly noteInstructions?: (projectRoot: string, names: readonly string[]) => Promise<void>;
  readonly log?: (event: string, detail?: unknown) => void;
}

/** Where the commands of a run work. */
export interface ShellPlace {
  readonly checkout: string;
  readonly projectRoot: string;
  /** Keeps the run's files from being saved while a command writes them. */
  readonly holds?: {
    hold(executionId: string): Promise<HoldAnswer>;
    release(executionId: string): Promise<HoldAnswer>;
  };
}

export interface ShellService {
  /** Runs a command of the agent. Fails only when the signal aborts, or before the command has begun. */
  run(request: ShellRunRequest, place: ShellPlace): Promise<ShellCallOutput>;
  openTerminal(request: TerminalRequest): Promise<OpenTerminalAnswer>;
  /** Ends what an earlier process has left running, and frees the files that it held in the projects open now. */
  recovered(): Promise<void>;
  close(): Promise<void>;
}

/** Commands that run side by side. Each has processes of its own beside the command. */
const commandsAtOnce = 4;

export function createShellService(options: ShellServiceOptions): ShellService {
  const service = new Service(options);
  return {
    run: (request, place) => service.run(request, place),
    openTerminal: (request) => service.openTerminal(request),
    recovered: () => service.recovered(),
    close: async () => options.provider.close?.(),
  };
}

class Service {
  readonly #options: ShellServiceOptions;
  readonly #recovery: ShellRecovery;
  readonly #gate = createGate(commandsAtOnce);
  readonly #artifacts = new ProjectArtifacts();
  #recovered: Promise<void> | undefined;

  constructor(options: ShellServiceOptions) {
    this.#options = options;
    this.#recovery = new ShellRecovery(options);
  }

  async recovered(): Promise<void> {
    this.#recovered ??= this.#recovery.recovered();
    await this.#recovered;
    await this.#recovery.reconcileOnce(); // a project may have been opened since
  }

  async run(request: ShellRunRequest, place: ShellPlace): Promise<ShellCallOutput> {
    const { provider, appDataRoots } = this.#options;
    const { command, cwd, reason, ...asked } = request.input as ShellInput;
    const checkout = await realpath(place.checkout);
    const folder = await resolveShellCwd(checkout, cwd);
    if (folder.status === 'refused') return notStarted('invalid-folder', folder.message);
    const checked = await checkAccess(asked, appDataRoots, checkout);
    if (checked.status === 'refused') return notStarted('invalid-access', checked.message);
    const shell = await resolveCommandShell();
    if (shell.status === 'missing') {
      return unavailableOf({ status: 'sandbox-unavailable', message: shell.message });
    }

    provider.warmUp?.(); // while the person reads
    const { access } = checked;
    const payload: ShellApprovalPayload = {
      shell: shell.kind ?? 'bash',
      command,
      cwd: folder.relative,
      access: { ...access, reason },
    };
    const decision = await decide(request, payload, this.#options);
    if (decision.status !== 'approved' && decision.status !== 'not-needed') {
      return notStarted(decision.status, refusalTexts[decision.status]);
    }

    await this.recovered();
    if (await this.#recovery.isBlocked(checkout)) {
      return notStarted(
        'checkout-busy',
        'An earlier command may still run in this folder, and could not be ended yet.',
      );
    }
    const leave = await this.#gate.enter(request.signal);
    if (!leave) throw request.signal.reason;
    try {
      const output = await this.#execute(request.signal, place, {
        checkout,
        command,
        folder: folder.path,
        access,
        shell,
        toolCallId: request.toolCallId,
      });
      if (decision.status === 'not-needed') return output;
      const { approvedBy, mode } = decision;
      return { ...output, approval: { approvedBy, mode } satisfies GivenApproval };
    } finally {
      leave();
    }
  }

  async openTerminal(request: TerminalRequest): Promise<OpenTerminalAnswer> {
    await Promise.all([this.recovered(), this.#options.programsReady]);
    return openContainedTerminal(request, this.#options);
  }

  async #execute(
    signal: AbortSignal,
    { projectRoot, holds }: ShellPlace,
    command: Command,
  ): Promise<ShellCallOutput> {
    const { provider, sessionBase, programsReady } = this.#options;
    const { checkout } = command;
    await programsReady;
    const resource = { key: basename(checkout), root: checkout };
    const { roots, executionId } = await prepareExecution(provider, sessionBase, { resource });
    let isHeld = false;
    let artifacts: Awaited<ReturnType<ProjectArtifacts['show']>>;
    try {
      const held = await holds?.hold(executionId);
      if (held?.status === 'refused') {
        return notStarted('checkout-unavailable', held.message ?? 'The files cannot be held.');
      }
      isHeld = held !== undefined;
      artifacts = await this.#artifacts.show(projectRoot, checkout);
      const shown = artifacts ? [artifacts.folder] : [];
      const end = new AbortController();
      const signals = AbortSignal.any([signal, end.signal]);
      const launch = await this.#launchOf(signals, executionId, roots, { ...command, shown });
      const folders = [checkout, ...command.access.write];
      const { denied, readOnly } = launch.filesystem;
      const leftovers = new Leftovers({
        repositories: await rememberRepositories(folders, [...denied, ...readOnly]),
        newInstructions: await rememberInstructions(checkout),
        noteInstructions: (names) => this.#note(projectRoot, names),
        endCommand: () => end.abort(),
      });
      return await this.#runToEnd({ ...launch, leftovers }, projectRoot, leftovers);
    } finally {
      await artifacts?.hide(); // before the files are saved
      const end = { executionId, sessionBase, privateRoot: roots.root };
      const outcome = await finishExecution(provider, { ...end, ...(isHeld && { holds: holds! }) });
      if (outcome === 'retained') this.#recovery.retain(executionId, checkout);
    }
  }

  async #note(projectRoot: string, instructions: readonly string[]): Promise<void> {
    const { log, noteInstructions } = this.#options;
    await noteInstructions?.(projectRoot, instructions).catch((error: unknown) => {
      log?.('shell.instructions-unnoted', { message: messageOf(error) });
    });
  }

  async #launchOf(
    signal: AbortSignal,
    executionId: string,
    roots: SessionRoots,
    { checkout, command, folder, access, shell, toolCallId, shown }: ShownCommand,
  ): Promise<ShellLaunch> {
    const { projectRoots, appDataRoots } = this.#options;
    // Between the question and now somebody may have put a link in the place of a folder.
    for (const path of [...access.read, ...access.write, folder]) {
      if ((await realpath(path)) !== path) throw new Error(`${path} was replaced by a link.`);
    }
    const [git, checkoutProtected] = await Promise.all([
      writeGitView(checkout, join(roots.root, 'git')),
      protectedPathsOf(checkout, 'agent', access.write),
    ]);
    const filesystem = await compileShellFilesystem({
      checkout,
      session: [roots.home, roots.temporary],
      toolchain: toolchainFolders(searchPath(), homedir()),
      access: { ...access, read: [...access.read, ...shown] },
      host: { platform: process.platform, projectRoots: projectRoots(), appDataRoots },
      checkoutProtected,
      ...(git && { git }),
    });
    return {
      executionId,
      executablePath: shell.path,
      arguments: commandArguments(shell, command),
      workingDirectory: folder,
      commandId: `shell:${toolCallId}`,
      filesystem,
      network: { domains: access.domains },
      environment: commandEnvironment(roots, checkout, git),
      stdio: { kind: 'pipes', isJoined: true },
      signal,
    };
  }

  async #runToEnd(
    launch: ShellLaunch,
    projectRoot: string,
    leftovers: Leftovers,
  ): Promise<ShellCallOutput> {
    const { provider, log } = this.#options;
    const { signal } = launch;
    const outcome = await provider.launch(launch);
    if (outcome.status !== 'started') {
      log?.('shell.unavailable', outcome);
      return unavailableOf(outcome);
    }
    const { process: program } = outcome;
    if (program.kind !== 'pipes') throw new Error('A command has no terminal.');
    leftovers.watch();
    const name = `${randomUUID()}.log`;
    const file = await openLog({ root: projectRoot, name }).catch((error: unknown) => {
      log?.('shell.log-failed', { message: messageOf(error) });
      return undefined;
    });
    const output = new CommandOutput(file?.handle);
    // The command has acted from here on. A failure would give the person's approval back, to be used once more.
    const [ending] = await Promise.allSettled([
      program.exited,
      output.take(program.stdout),
      output.take(program.stderr),
    ]);
    await file?.handle.close().catch(() => undefined);
    const { text, omitted } = output.collected();
    if (omitted === 0 && file) await rm(file.path, { force: true }).catch(() => undefined);
    const told = {
      output: text + (await leftovers.end()),
      ...(omitted > 0 && file && { log: `${shellLogDirectory}/${name}` }),
    };
    if (ending.status === 'fulfilled') {
      return { status: signal.aborted ? 'stopped' : 'completed', ...ending.value, ...told };
    }
    return {
      status: 'unconfirmed',
      code: 'processes-left',
      message: `The command has ended, but something that it started may still run: ${messageOf(ending.reason)}`,
      ...told,
    };
  }
}

interface Command {
  readonly checkout: string;
  readonly command: string;
  readonly folder: string;
  readonly access: RequestedAccess;
  readonly shell: ResolvedShell;
  readonly toolCallId: string;
}

interface ShownCommand extends Command {
  /** Folders outside of the checkout that the command may read besides. */
  readonly shown: readonly string[];
}

const refusalTexts = {
  'access-denied': 'The person did not allow this command, so it did not run.',
  cancelled: 'The question was withdrawn before the person answered, so the command did not run.',
  'approval-unavailable': 'Nobody can be asked for approval now, so the command did not run.',
};

function notStarted(code: string, message: string): ShellCallOutput {
  return { status: 'not-started', code, message };
}
