/*
 * Connects the shell service to the host: agents get a client that runs commands, pages get
 * terminals, and both share one service that is loaded on first need. Before a command runs, the
 * client notes which project and chat its run belongs to, and the service asks for these through
 * callbacks when it needs the chat's mode or allowances. Afterwards the call is recorded with its
 * output. Leftovers of an earlier process are recovered through the same service, at the start or
 * when a project's files must be freed.
 */
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { ApprovalAnswer, ShellCallOutput, ShellClient, ShellRunRequest } from '@zorlen/chat';
import { messageOf, type JsonObject } from '@zorlen/core';
import type {
  PreparedShell,
  ProjectExecutions,
  ShellProbe,
  ShellService,
  ShellServiceOptions,
  TerminalConcern,
} from '@zorlen/shell-service';
import type { AgentProject, HostServices, RunCheckout, TerminalsPart } from '../parts.ts';
import type { ShellCheckout } from '../project-host/shell-checkouts.ts';
import { createChatAllowances } from '../tools/permissions/chat-allowances.ts';
import type { PermissionStore } from '../tools/permissions/permission-store.ts';
import { recordShellCall } from '../tools/permissions/record-shell-call.ts';
import { signInTerminals } from './sign-in-terminals.ts';

export interface OpenShellOptions {
  readonly services: HostServices;
  /** Where the application keeps its own records. */
  readonly dataFolder: string;
  /** The program that prepares each launch. */
  readonly supervisor: string;
  /** Where the program that contains commands on Windows lies, if it was installed. */
  readonly windowsHelper?: string | undefined;
  /**
   * Answers which mode a chat is in, and takes the record of each call.
   */
  readonly permissions: PermissionStore;
}

interface Project extends Pick<AgentProject, 'workspaceRoot'> {
  /** The runs' folders, as `createShellCheckouts` shows them where turns are saved from folders of their own. */
  readonly checkouts: ReadonlyMap<string, RunCheckout & Partial<ShellCheckout>> & {
    /**
     * Absent where runs work in the project's own folder; `clientFor` then puts `holdingNothing`
     * in its place.
     */
    readonly executions?: ProjectExecutions;
  };
}

export interface CommandClient extends Pick<ShellClient, 'run' | 'isError'> {
  /** Told of the person's answers to questions of all tools. */
  answerApproval(answer: ApprovalAnswer): Promise<void>;
}

/** Runs the commands of all agents, and the terminals of all pages. */
export interface HostShell {
  /** Gives the agents of one project their commands, or nothing where no command can be contained. */
  clientFor(project: Project): CommandClient | undefined;
  /** Frees the files that commands of an earlier process held. Until then, their turns can't be saved. */
  freeFiles(project: Project): Promise<void>;
  /**
   * Present on every platform, unlike the commands. Where no service can be built, the probe of
   * the terminals says so.
   */
  readonly terminals: TerminalsPart;
}

export function openShell(options: OpenShellOptions): HostShell {
  const { services, permissions } = options;
  const { log, programsReady } = services;
  /** How the commands of a project's runs hold files, by project folder. */
  const executions = new Map<string, ProjectExecutions>();
  // By run id, because the service asks about modes and allowances by run alone.
  const chats = new Map<string, { readonly projectRoot: string; readonly chatId?: string }>();
  // Filled by `answerApproval` and consulted by `isAllowedInChat`.
  const allowances = createChatAllowances();

  // Keeps the promise and not its result, so callers that arrive during loading share one service.
  // An outcome of undefined is kept as well, and the provider isn't looked for again.
  let loading: Promise<ShellService | undefined> | undefined;
  const service = () =>
    (loading ??= loadService(options, {
      // A function, so the service also sees projects that were added after it was built.
      projectExecutions: () => executions.values(),
      async permissionModeOf(runId) {
        // A run that is unknown or belongs to no chat has no mode, and `isAllowedInChat` says no
        // for it.
        const { projectRoot = '', chatId } = chats.get(runId) ?? {};
        return chatId === undefined ? undefined : permissions.modeOf(projectRoot, chatId);
      },
      isAllowedInChat(runId, access) {
        const { projectRoot = '', chatId } = chats.get(runId) ?? {};
        return chatId !== undefined && allowances.cover({ projectRoot, chatId }, access);
      },
    }));
  // Not awaited: the shell opens at once, and a failed recovery costs a warning and not the start
  // of the host.
  endLeftovers().catch((error: unknown) => {
    log('shell.recovery-failed', { message: messageOf(error) }, 'warn');
  });

  return {
    clientFor: (project) => (canContain(options) ? clientFor(project) : undefined),
    // Returns without loading the service when nothing is held. A failure is logged and not
    // thrown, so the caller goes on either way.
    async freeFiles({ workspaceRoot, checkouts }) {
      try {
        const held = await checkouts.executions?.held();
        if (!held?.size) return;
        // Must come before `recovered`, since the service learns of this project's holds only
        // through the map.
        executions.set(workspaceRoot, checkouts.executions!);
        await (await service())?.recovered();
      } catch (error) {
        log('shell.recovery-failed', { message: messageOf(error) }, 'warn');
      }
    },
    terminals: lazyTerminals(options, service),
  };

  /** What an earlier process has left is ended now. Mostly there is nothing, and then nothing is loaded. */
  async function endLeftovers(): Promise<void> {
    await programsReady;
    // A folder that doesn't exist yet counts as empty.
    const kept = await readdir(join(options.dataFolder, 'shell', 'executions')).catch(() => []);
    if (kept.some((name) => name.endsWith('.json'))) await (await service())?.recovered();
  }

  function clientFor({ workspaceRoot, checkouts }: Project): CommandClient {
    // Registered when the client is made, so the project is known to the service before its first
    // command.
    executions.set(workspaceRoot, checkouts.executions ?? holdingNothing(workspaceRoot));
    return {
      // Judged by status and not by exit code: a command that ran and exited with 128 is
      // `completed` and no error, while a stopped one is an error.
      isError: ({ status }) => status !== 'completed',
      answerApproval: (answer) => allowances.note(workspaceRoot, answer),
      async run(request) {
        const { runId, chatId } = request;
        // Has to be set before the service runs the command, or the lookups above would find no
        // chat and apply neither its mode nor its allowances.
        chats.set(runId, { projectRoot: workspaceRoot, ...(chatId !== undefined && { chatId }) });
        // A run without a folder of its own works in the project: for `/p` both `checkout` and
        // `projectRoot` are then `/p`, and no holds are passed.
        const { cwd: checkout = workspaceRoot, executions: holds } = checkouts.get(runId) ?? {};
        const place = { checkout, projectRoot: workspaceRoot, ...(holds && { holds }) };
        const shell = await service();
        const output = await shell!.run(request, place);
        // Awaited, so the record is written, or its failure logged, before the agent sees the
        // output.
        await record(workspaceRoot, request, output);
        return output;
      },
    };
  }

  async function record(
    projectRoot: string,
    { runId, chatId, toolCallId, input }: ShellRunRequest,
    output: ShellCallOutput,
  ): Promise<void> {
    const call = { projectRoot, runId, toolCallId, output, widened: isWidened(input) };
    // The command has already run, so a record that can't be written must not cost the agent its
    // output.
    try {
      await recordShellCall(permissions, { ...call, ...(chatId !== undefined && { chatId }) });
    } catch (error) {
      log('shell.call-unrecorded', { message: messageOf(error) }, 'warn');
    }
  }
}

/** The hold on a project whose runs work in its own folder, so that nobody waits for their commands to save it. */
function holdingNothing(workspaceRoot: string): ProjectExecutions {
  // Claims the project folder and no other, and its map of held files is always empty.
  return { owns: (root) => root === workspaceRoot, held: async () => new Map() };
}

function canContain({ windowsHelper }: OpenShellOptions): boolean {
  // A configured path is not enough, the helper must also exist on disk. This is looked up anew
  // each time a client is asked for.
  if (process.platform === 'win32') return windowsHelper !== undefined && existsSync(windowsHelper);
  return process.platform === 'linux' || process.platform === 'darwin';
}

/** Whether a command asked for more than the project. */
function isWidened(input: JsonObject): boolean {
  // The input is loose JSON, so each value is checked before use. `{ domains: ['example.com'] }`
  // counts as widened; `{ read: [] }` and `{ read: '/var' }` don't.
  return ['read', 'write', 'domains'].some((kind) => {
    const asked = input[kind];
    return Array.isArray(asked) && asked.length > 0;
  });
}

async function loadService(
  { services, dataFolder, supervisor, windowsHelper }: OpenShellOptions,
  lookups: Pick<ShellServiceOptions, 'permissionModeOf' | 'isAllowedInChat' | 'projectExecutions'>,
): Promise<ShellService | undefined> {
  // Imported here and not at the top, so a host that never needs the shell doesn't load the
  // package.
  const { createShellService, desktopShellProvider } = await import('@zorlen/shell-service');
  // The parent of the data folder: `/a/b/data` gives `/a/b`, which takes in the folders beside it
  // too.
  const appDataRoots = [dirname(dataFolder)];
  const provider = desktopShellProvider({ dataFolder, appDataRoots, supervisor, windowsHelper });
  if (!provider) return undefined;
  const { log, programsReady, trustedRoots, decisionsOf } = services;
  return createShellService({
    provider,
    sessionBase: tmpdir(),
    ...lookups,
    projectRoots: trustedRoots,
    appDataRoots,
    programsReady,
    // Remembers, among the project's decisions, the instruction files that a command made.
    async noteInstructions(projectRoot, names) {
      const { noteMadeInstructions } = await import('@zorlen/external-agents');
      await noteMadeInstructions(decisionsOf(projectRoot), names);
    },
    // The service gives no level, so all its events are logged as warnings.
    log: (event, detail) => log(event, detail, 'warn'),
  });
}

/**
 * The answer of both `probe` and `provision` where there is no service to prepare a shell from.
 */
const unsupported: ShellProbe = {
  status: 'unavailable',
  code: 'platform-unsupported',
  message: 'The shell is not available on this platform yet.',
  recovery: 'Use Qiv on macOS or Linux for the shell and Terminal.',
};

/** Loads nothing of the terminals before a page opens the first one. */
function lazyTerminals(
  { services, windowsHelper }: OpenShellOptions,
  service: () => Promise<ShellService | undefined>,
): TerminalsPart {
  const { isTrustedRoot, log } = services;
  const signIns = signInTerminals(services);
  // Stays undefined until a page opens a terminal. Counting, closing and changes of trust skip it
  // until then, so they load nothing.
  let concern: TerminalConcern | undefined;
  const open = async (): Promise<TerminalConcern> => {
    const { createTerminalConcern } = await import('@zorlen/shell-service');
    // The check comes after the import and nothing is awaited between it and the assignment, so
    // two pages opening at once still share one concern.
    concern ??= createTerminalConcern({
      isTrustedRoot,
      log,
      shell: probe,
      provision: async () => (await prepared())?.provision() ?? unsupported,
    });
    return concern;
  };
  // Shared by `probe` and `provision`, so the shell is prepared once for both.
  let preparing: Promise<PreparedShell | undefined> | undefined;
  const prepared = () =>
    (preparing ??= service().then(async (shell) => {
      const { prepareDesktopShell } = await import('@zorlen/shell-service');
      return shell && prepareDesktopShell(shell, { windowsHelper });
    }));
  const probe = async (): Promise<ShellProbe> => (await prepared())?.probe() ?? unsupported;
  return {
    serve(port, context) {
      // A context that names an agent to sign in to goes to the sign-in terminals and doesn't
      // touch the shell service.
      if (context['signInTo'] !== undefined) return signIns.serve(port, context);
      open().then(
        (terminals) => terminals.serve(port, context),
        (error: unknown) => {
          // Closing the port tells the page that no terminal will come.
          log('terminal.unavailable', { message: messageOf(error) }, 'warn');
          port.close();
        },
      );
    },
    async countBusy() {
      // Terminals that were never opened count as 0; those for signing in are added on top.
      return ((await concern?.countBusy()) ?? 0) + (await signIns.countBusy());
    },
    trustedRootsChanged() {
      concern?.trustedRootsChanged();
      signIns.trustedRootsChanged();
    },
    async closeAll() {
      await Promise.all([concern?.closeAll(), signIns.closeAll()]);
    },
  };
}
