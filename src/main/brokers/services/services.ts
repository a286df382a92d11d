import { messageOf } from '@zorlen/core';
import type { Shell, ShellPort } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { realPathOf } from '@zorlen/filesystem/location';
import type { AgentHostOwnership } from '@zorlen/page-channels';
import type {
  MachineBinding,
  MainToServicesFrame,
  NativeKernelPreparation,
  PermissionRequest,
  ServicesConcern,
  ServicesControlFrame,
  ServicesToMainFrame,
} from '@zorlen/services-frames';
import type { SuiteProject } from '../geometry/job.ts';
import { HostProcess } from '../host-process.ts';
import type { RuntimeConnection } from '../runtime.ts';
import { Attachments } from './attachments.ts';
import { HostQuestions, LateAnswerError } from './host-questions.ts';
import type { QuiesceOutcome } from './quit-decisions.ts';
import { Quit } from './quit.ts';
import { RuntimeContexts } from './runtime-contexts.ts';
import type { RuntimeContext } from './runtime-contexts.ts';
import { RuntimeLeases } from './runtime-leases.ts';

export interface ServicesBrokerOptions {
  readonly shell: Pick<Shell, 'createChannel' | 'forkUtility'>;
  readonly utilityEntry: string;
  readonly env: Readonly<Record<string, string>>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  /** Gives the services host a kernel host for one of its workspace roots. */
  connectRuntime(context: RuntimeContext): RuntimeConnection;
  onRevisionEngineFailure(frame: ServicesToMainFrame): void;
  /** Makes a kernel ready that is a program of its own. Never rejects. */
  prepareKernel(
    kernel: string,
    onProgress: (progress: unknown) => void,
  ): Promise<NativeKernelPreparation>;
  /** Gives the services host a port to the geometry host, for one run of a project's tests. */
  connectGeometry(project: SuiteProject): ShellPort;
  /** Ends the test runs of workspace roots that are no longer open to them. */
  revokeGeometry?(): void;
}

type Context = Readonly<Record<string, string>>;

/** The application is about to end, and connects nobody. */
export class ServicesQuiescingError extends Error {
  constructor() {
    super('The services broker is quiescing and connects nobody.');
    this.name = 'ServicesQuiescingError';
  }
}

/** Runs the one services host and connects others with what it serves. */
export class ServicesBroker {
  readonly #options: ServicesBrokerOptions;
  #host: HostProcess | undefined;
  #startedHost: HostProcess | undefined;
  #forks = 0;
  #disposal: Promise<void> | undefined;
  readonly #controlFrames = new Map<string, ServicesControlFrame>();
  readonly #contexts: RuntimeContexts;
  readonly #attachments = new Attachments();
  readonly #leases = new RuntimeLeases((requestId, exit) =>
    this.#tell({ type: 'runtime-port-exit', requestId, exit }),
  );
  readonly #questions = new HostQuestions((frame) => this.#tell(frame));
  readonly #quit = new Quit({
    tellHost: (frame) => this.#tell(frame),
    endHost: () => this.#endHost(),
  });

  constructor(options: ServicesBrokerOptions) {
    this.#options = options;
    this.#contexts = new RuntimeContexts(() => options.revokeGeometry?.());
  }

  /** Whether there is a host that answers. */
  get isHostStarted(): boolean {
    return this.#host !== undefined && this.#host === this.#startedHost;
  }

  /** Has the host ready before the first connection. */
  prepare(): void {
    this.#refuseWhileQuitting();
    this.#ensureHost();
  }

  /** Gives a port to a concern. Throws a `ServicesQuiescingError` while the application may be about to end. */
  connect(concern: ServicesConcern, context?: Context): ShellPort {
    this.#refuseWhileQuitting();
    const { port1, port2 } = this.#options.shell.createChannel();
    try {
      this.#ensureHost();
      const sent = concern === 'agentHost' && context ? this.#openProject(context) : context;
      this.#tell({ type: 'concern', concern, ...(sent && { context: sent }) }, [port2]);
    } catch (error) {
      port1.close();
      port2.close();
      throw error;
    }
    this.#options.log.log('info', 'services.concern-connected', { concern });
    return port1;
  }

  retainAgentHost({ workspaceRoot, attachmentId }: AgentHostOwnership): void {
    this.#attachments.retain(realPathOf(workspaceRoot), attachmentId);
  }

  /**
   * Has the host of the project closed unless another page holds it. Until it is, its agents may need the application, so
   * a host that is late is asked again.
   */
  async releaseAgentHost(
    { workspaceRoot, projectId, attachmentId }: AgentHostOwnership,
    boundMilliseconds: number,
  ): Promise<void> {
    const root = realPathOf(workspaceRoot);
    if (!this.#attachments.beginRelease(root, attachmentId)) return;
    const attachmentGeneration = this.#attachments.generationOf(root)!;
    try {
      const release = { workspaceRoot: root, projectId, attachmentGeneration };
      const question = { type: 'agent-host-release', ...release } as const;
      let isLate = true;
      while (isLate && this.#host) {
        isLate = false;
        await this.#questions.ask(question, boundMilliseconds).catch((error: unknown) => {
          if (!(error instanceof LateAnswerError)) throw error;
          isLate = true;
        });
      }
    } finally {
      if (this.#attachments.endRelease(root, attachmentGeneration)) this.#contexts.forget(root);
    }
  }

  async completeMachineBinding(
    binding: MachineBinding,
    boundMilliseconds: number,
  ): Promise<unknown> {
    if (!this.#quit.admitsConnections) {
      throw new Error('The services broker is quiescing and completes no bindings.');
    }
    this.#ensureHost();
    const question = { type: 'machine-binding-complete', ...binding } as const;
    return (await this.#questions.ask(question, boundMilliseconds)).outcome;
  }

  /** Answers the mode that holds now. */
  async askPermissions(
    request: PermissionRequest,
    boundMilliseconds: number,
  ): Promise<string | undefined> {
    this.#refuseWhileQuitting();
    this.#ensureHost();
    const question = { type: 'permissions', ...request } as const;
    return (await this.#questions.ask(question, boundMilliseconds)).mode;
  }

  /** The machines that a program is being sent to. With the id of an attempt to quit, its review begins. */
  async askStreaming(
    boundMilliseconds: number,
    attemptId?: string,
  ): Promise<readonly { readonly machineId: string; readonly name: string }[]> {
    if (attemptId !== undefined) this.#quit.take({ type: 'review', attemptId });
    if (!this.#host) return [];
    const question = { type: 'machines-streaming' } as const;
    return (await this.#questions.ask(question, boundMilliseconds, attemptId)).machines;
  }

  async askTerminalSessions(boundMilliseconds: number, attemptId?: string): Promise<number> {
    if (!this.#host) return 0;
    const question = { type: 'terminal-sessions', ...(attemptId && { attemptId }) } as const;
    return (await this.#questions.ask(question, boundMilliseconds)).sessions;
  }

  /** The titles of the chats whose agents work. That of a new chat may be empty. */
  async askWorkingChats(boundMilliseconds: number): Promise<readonly string[]> {
    if (!this.#host) return [];
    return (await this.#questions.ask({ type: 'working-chats' }, boundMilliseconds)).titles;
  }

  /** Connects nobody from here on, and has the host finish its work. */
  quiesce(boundMilliseconds: number, attemptId?: string): Promise<QuiesceOutcome> {
    const outcome = this.#quit.quiesce(boundMilliseconds, attemptId);
    this.#options.revokeGeometry?.();
    return outcome;
  }

  /** Serves again after the quit was cancelled. Rejects while the host still finishes its work. */
  recover(attemptId: string, boundMilliseconds: number): Promise<void> {
    return this.#quit.recover(attemptId, boundMilliseconds);
  }

  /** The root whose computed results a workspace root shares. */
  computeProjectRoot(root: string): string | undefined {
    return this.#contexts.get(realPathOf(root))?.computeProjectRoot;
  }

  /** Tells where the person has saved files. Without a host, no agent works there. */
  noteSaved(paths: readonly string[]): void {
    if (this.#host) this.#tell({ type: 'files-saved', paths: paths.map(realPathOf) });
  }

  /** Tells the host, also one that starts later; a newer frame of the same type takes its place. */
  post(frame: ServicesControlFrame): void {
    this.#controlFrames.set(frame.type, frame);
    this.#tell(frame);
  }

  /** Ends the host at once. Settles when the kernel hosts that it was lent have ended too. */
  dispose(): Promise<void> {
    if (!this.#disposal) {
      this.#questions.dispose();
      this.#quit.take({ type: 'dispose' });
      this.#disposal = this.#leases.releaseAll();
    }
    return this.#disposal;
  }

  /** From here on the host may have kernel hosts for the project. Gives what it is told of the page. */
  #openProject(context: Context): Context {
    const { workspaceRoot } = context;
    if (workspaceRoot === undefined) return context;
    const root = realPathOf(workspaceRoot);
    this.#contexts.openProject(root, context);
    const generation = this.#attachments.generationOf(root);
    return generation === undefined
      ? context
      : { ...context, attachmentGeneration: String(generation) };
  }

  #refuseWhileQuitting(): void {
    if (!this.#quit.admitsConnections) throw new ServicesQuiescingError();
  }

  #tell(frame: MainToServicesFrame, ports: readonly ShellPort[] = []): void {
    this.#host?.utility.port.postMessage(frame, ports);
  }

  #ensureHost(): void {
    if (this.#host) return;
    const { shell, utilityEntry, env, log } = this.#options;
    const start = { entry: utilityEntry, env };
    const host = new HostProcess(start, { shell, serviceName: 'qiv-services-host' });
    const number = ++this.#forks;
    host.utility.once('exit', (exitCode) => void this.#exited(host, number, exitCode));
    host.utility.port.on('message', ({ data }) => {
      if (host === this.#host) this.#receive(data as ServicesToMainFrame);
    });
    host.utility.port.start();
    this.#host = host;
    this.#quit.take({ type: 'forked', host: number });
    for (const frame of this.#controlFrames.values()) this.#tell(frame);
    log.log('info', 'services.forked');
  }

  async #exited(host: HostProcess, number: number, exitCode: number | null): Promise<void> {
    if (host !== this.#host) return; // it was ended here
    this.#host = undefined;
    this.#questions.hostExited();
    this.#letGoOfHost();
    this.#quit.take({ type: 'exited', host: number });
    await host.stderrEnded;
    this.#options.log.log('error', 'services.exited', { exitCode, stderrTail: host.stderrTail });
  }

  /** What was held for a host ends with it. Its pages and their projects stay for the next one. */
  #letGoOfHost(): void {
    void this.#leases.releaseAll();
    this.#contexts.forgetCheckouts();
  }

  #receive(frame: ServicesToMainFrame): void {
    try {
      this.#handle(frame);
    } catch (error) {
      this.#options.log.log('error', 'services.runtime-port-failed', error);
      if (!('requestId' in frame)) return;
      const { requestId } = frame;
      this.#tell({ type: 'request-refused', requestId, message: messageOf(error) });
    }
  }

  #handle(frame: ServicesToMainFrame): void {
    switch (frame.type) {
      case 'started':
        this.#startedHost = this.#host;
        return;
      case 'runtime-port':
        return this.#lendRuntime(frame);
      case 'runtime-port-release':
        return this.#leases.release(frame.requestId);
      case 'geometry-port':
        return this.#lendGeometry(frame);
      case 'native-kernel-prepare':
        return void this.#prepareKernel(frame);
      case 'catch-up':
        return this.#tell({ type: 'caught-up', requestId: frame.requestId });
      case 'checkout-registered': {
        const { workspaceRoot, projectRoot } = frame;
        if (this.#contexts.registerCheckout(workspaceRoot, projectRoot)) return;
        const { log } = this.#options;
        return log.log('warn', 'services.runtime-context-refused', { workspaceRoot });
      }
      case 'checkout-released':
        return this.#contexts.releaseCheckout(frame.workspaceRoot);
      case 'quiesced': {
        const { type, ...outcome } = frame;
        return this.#quit.take({ type, outcome });
      }
      case 'revision-engine-failed':
        return this.#options.onRevisionEngineFailure(frame);
      default:
        return this.#questions.answer(frame);
    }
  }

  #lendRuntime({ requestId, workspaceRoot }: { requestId: string; workspaceRoot: string }): void {
    const context = this.#contexts.get(realPathOf(workspaceRoot));
    if (!context) throw new Error(`No page has opened the project of ${workspaceRoot}.`);
    const port = this.#leases.lend(requestId, this.#options.connectRuntime(context));
    this.#tell({ type: 'runtime-port-answer', requestId }, [port]);
  }

  async #prepareKernel({
    requestId,
    kernel,
  }: {
    requestId: string;
    kernel: string;
  }): Promise<void> {
    const outcome = await this.#options.prepareKernel(kernel, (progress) =>
      this.#tell({ type: 'native-kernel-prepare-progress', requestId, progress }),
    );
    this.#tell({ type: 'native-kernel-prepared', requestId, ...outcome });
  }

  #lendGeometry({ requestId, workspaceRoot }: { requestId: string; workspaceRoot: string }): void {
    const root = realPathOf(workspaceRoot);
    const context = this.#contexts.get(root);
    if (!context) throw new Error(`No page has opened the project of ${workspaceRoot}.`);
    const port = this.#options.connectGeometry({
      root,
      connectRuntime: () => this.#options.connectRuntime(context),
      connectFiles: () => [
        this.connect('runtimeFileSystem', { workspaceRoot: root }),
        this.connect('modelBundler', {
          workspaceRoot: root,
          projectRoot: context.computeProjectRoot,
        }),
      ],
      stillAuthorized: () => this.#quit.admitsConnections && this.#contexts.get(root) !== undefined,
    });
    this.#tell({ type: 'geometry-port-answer', requestId }, [port]);
  }

  #endHost(): void {
    const host = this.#host;
    this.#host = undefined;
    host?.release();
    this.#questions.hostExited();
    this.#letGoOfHost();
    this.#attachments.clear();
  }
}
