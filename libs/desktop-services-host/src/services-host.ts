/*
 * Receives frames from the main process and hands them on: questions are answered by frame, ports
 * go to whatever serves their concern, and the rest updates shared state or settles pending
 * requests. Trusted roots, import grants and one filesystem authority are shared by the project
 * hosts, the pages and the kernel hosts. The constructor builds these in a fixed order, since
 * later ones take earlier ones. Ending has two stages: quiescing lets begun work finish and tells
 * the outcome, while disposing ends everything and closes the authority last.
 */
import { join } from 'node:path';
import { serveBambuStudio } from '@zorlen/bambu-studio-plugin/remote';
import { messageOf } from '@zorlen/core';
import { FileSystemError, InternalAuthority } from '@zorlen/filesystem';
import { wrapMessagePortMain, type MainMessagePort } from '@zorlen/rpc';
import {
  answerHostQuestion,
  isHostQuestion,
  type HostAnswers,
  type MainToServicesFrame,
  type ServicesQuiesceOutcome,
  type ServicesToMainFrame,
} from '@zorlen/services-frames';
import { absentParts } from './absent-parts.ts';
import { ImportGrants } from './admission/import-grants.ts';
import { TrustedRoots } from './admission/trusted-roots.ts';
import { AgentHosts } from './agent-hosts.ts';
import { ModelBundlers } from './bundling/model-bundlers.ts';
import { PageFileSystems } from './files/page-file-systems.ts';
import { RuntimeFileSystems } from './files/runtime-file-systems.ts';
import type { HostLog } from './log.ts';
import { MainRequests } from './main-requests.ts';
import { PackageInstaller } from './packages/package-installer.ts';
import type { HostServices, ServicesHostParts } from './parts.ts';
import { openReports, reportPreparation, type HostReports } from './reports.ts';
import { describingLimits, evaluatingLimits, RuntimeClients } from './runtime-clients.ts';
import { ToolEndpoints } from './tool-endpoints.ts';
import { createDecisionStore } from './tools/permissions/decision-store.ts';

export interface ServicesHostOptions {
  /** Sends a frame to the main process. */
  readonly post: (frame: ServicesToMainFrame) => void;
  /** What the host tells its clients of itself. */
  readonly build: string;
  /** Keeps the locks of the project folders. Without it the host serves no files. */
  readonly authorityDirectory?: string | undefined;
  /** Where the programs of native kernels lie. */
  readonly nativeStore?: string | undefined;
  readonly log?: HostLog | undefined;
  /**
   * Called once, inside the constructor and before the project hosts exist. It may keep the
   * services, but should call those that read the agents' configuration only later.
   */
  readonly parts?: ((services: HostServices) => ServicesHostParts) | undefined;
  /** The maker's services, which may get reports. Without an address nothing is reported, nor kept for it. */
  readonly apiOrigin?: string | undefined;
  /** Whether the main process will tell the environment that programs are started in. */
  readonly expectsLoginEnvironment?: boolean;
}

/**
 * Picks the frame with the given type out of the union, so a handler sees just that frame's
 * fields.
 */
type FrameOf<Type> = Extract<MainToServicesFrame, { readonly type: Type }>;

/** Serves project folders, and everything else that lives as long as the application. */
export function createServicesHost(options: ServicesHostOptions): ServicesHost {
  return new ServicesHost(options);
}

class ServicesHost {
  readonly #post: ServicesHostOptions['post'];
  readonly #log: HostLog;
  readonly #main: MainRequests;
  readonly #trustedRoots = new TrustedRoots();
  readonly #importGrants = new ImportGrants();
  /**
   * Undefined without an authority directory. Opening an agent's root then throws, and notes of
   * saved files are dropped.
   */
  readonly #authority: InternalAuthority | undefined;
  readonly #decisionsOf: HostServices['decisionsOf'];
  /** The kernel hosts for looking at models' parameters. */
  readonly #runtimes: RuntimeClients;
  /** The kernel hosts of the parts, which build models: a long build must not hold up the person's parameters. */
  readonly #evaluators: RuntimeClients;
  readonly #toolEndpoints: ToolEndpoints;
  /**
   * Undefined until the main process has sent the list, which differs from an empty list.
   */
  #outsideAgents: readonly object[] | undefined;
  readonly #parts: HostParts;
  readonly #agentHosts: AgentHosts;
  readonly #runtimeFiles: RuntimeFileSystems;
  readonly #bundlers: ModelBundlers;
  readonly #pageFiles: PageFileSystems;
  readonly #nativeStore: string | undefined;
  readonly #reports: HostReports | undefined;
  /**
   * Resolves when programs may be started: at once if no login environment is expected, otherwise
   * when its frame arrives. Users hold the promise and wait for themselves.
   */
  readonly #programs = Promise.withResolvers<void>();
  /**
   * Built before the constructor's body runs, when the parts and project hosts are not set yet.
   * The functions therefore look them up when a question arrives.
   */
  readonly #answers: HostAnswers = {
    'agent-host-release': async ({ workspaceRoot, attachmentGeneration }) => {
      await this.#agentHosts.release(workspaceRoot, attachmentGeneration);
      return {};
    },
    'working-chats': async () => ({ titles: await this.#agentHosts.workingChats() }),
    'machines-streaming': async (_, requestId) => {
      // A review of a quit asks with the id of its attempt, everybody else with a counted one.
      if (!/^machines-streaming-\d+$/.test(requestId)) this.#quitAttempt = requestId;
      // The attempt is noted before the machines are asked, so isReviewingQuit is already true
      // while they answer. The id 'machines-streaming-7' leaves the attempt as it is, while an id
      // such as 'quit' becomes the attempt.
      return { machines: await this.#parts.machines.streaming() };
    },
    'machine-binding-complete': async (binding) => ({
      outcome: await this.#parts.machines.completeBinding(binding),
    }),
    'terminal-sessions': async () => ({ sessions: await this.#parts.terminals.countBusy() }),
    permissions: (request) => this.#parts.permissions.answer(request),
  };
  /** The attempt to quit that the main process reviews. */
  #quitAttempt: string | undefined;
  /**
   * Set by the first 'quiesce' frame and then kept, so the work is settled once and new machine
   * ports stay refused.
   */
  #quiescence: Promise<ServicesQuiesceOutcome> | undefined;
  #disposal: Promise<void> | undefined;

  constructor({
    post,
    build,
    authorityDirectory,
    nativeStore,
    log = () => undefined,
    parts,
    apiOrigin,
    expectsLoginEnvironment = false,
  }: ServicesHostOptions) {
    this.#post = post;
    // Without this, anything that waits for programsReady would wait forever, as no frame would
    // come to resolve it.
    if (!expectsLoginEnvironment) this.#programs.resolve();
    this.#log = log;
    this.#nativeStore = nativeStore;
    this.#main = new MainRequests(post);
    const requestPort = (root: string) => this.#main.requestRuntimePort(root);
    this.#reports = openReports({
      address: apiOrigin,
      // Read at each call, because the project hosts are created further down and their
      // configuration arrives later still.
      configuration: () => this.#agentHosts.configuration,
      evidenceDirectory: authorityDirectory && join(authorityDirectory, 'evidence'),
      release: build,
      log,
    });
    const reports = this.#reports?.telemetry;
    // Subscribing returns what RuntimeClients calls once the client's transport has closed.
    // Without reports it is undefined, and clients are simply not followed.
    this.#runtimes = new RuntimeClients(requestPort, describingLimits, (client) =>
      reports?.subscribe(client, 'parameters'),
    );
    this.#evaluators = new RuntimeClients(requestPort, evaluatingLimits, (client) =>
      reports?.subscribe(client, 'agent'),
    );
    this.#toolEndpoints = new ToolEndpoints(log);
    if (authorityDirectory) {
      this.#authority = new InternalAuthority({
        directory: authorityDirectory,
        isTrustedRoot: (root) => this.#trustedRoots.isTrusted(root),
      });
    }
    // The choice is made once. Without a folder the host still starts, and only a use of the
    // decisions throws.
    this.#decisionsOf = authorityDirectory
      ? createDecisionStore(join(authorityDirectory, 'decisions'))
      : refuseDecisions;
    // Has to come after the reports, the tool endpoints and the log, whose values are copied into
    // the object here, and before the project hosts, which take the finished parts.
    const services = this.#servicesForParts();
    // Given parts replace the absent ones key by key. A key that is present with the value
    // undefined would replace its default too, so a part that is missing must be left out.
    this.#parts = { ...absentParts(services), ...parts?.(services) };

    // The same authority and roots go to kernel hosts, pages and projects, so a root that is
    // published or withdrawn counts for them alike.
    const files = { authority: this.#authority, trustedRoots: this.#trustedRoots, log };
    this.#runtimeFiles = new RuntimeFileSystems(files);
    // Takes the kernel hosts' file systems, so those have to exist first.
    this.#bundlers = new ModelBundlers(this.#runtimeFiles, services.decisionsOf);
    this.#pageFiles = new PageFileSystems({ ...files, importGrants: this.#importGrants });
    this.#agentHosts = new AgentHosts({
      ...files,
      post,
      build,
      runtimes: this.#runtimes,
      packages: new PackageInstaller(
        { open: services.providerForAgentRoot },
        services.programsReady,
      ),
      openAgentHost: this.#parts.openAgentHost,
      openRevisions: this.#parts.openRevisions,
      decisionsOf: services.decisionsOf,
    });
  }

  /** Takes a frame of the main process, and the ports that came beside it. */
  receive(frame: MainToServicesFrame, [port]: readonly MainMessagePort[]): void {
    const { machines, terminals } = this.#parts;
    // Questions carry a request id and are answered by frame, so they never reach the switch. A
    // failure to answer is logged and does not stop the host.
    if (isHostQuestion(frame)) {
      answerHostQuestion(frame, this.#answers, this.#post).catch((error: unknown) => {
        this.#log(`${frame.type}.unanswered`, { message: messageOf(error) }, 'warn');
      });
      return;
    }
    switch (frame.type) {
      case 'trusted-roots':
        // Published before the terminals are told, so that they find the new roots when they look.
        this.#trustedRoots.publish(frame.roots);
        return terminals.trustedRootsChanged();
      case 'import-grants':
        return this.#importGrants.publish(frame.grants);
      case 'files-saved':
        return this.#authority?.noteSaved(frame.paths);
      case 'login-environment':
        // The variables must be in place before the promise resolves, or programs that waited for
        // it could start with the old environment.
        Object.assign(process.env, frame.variables);
        return this.#programs.resolve();
      case 'agent-host-configuration':
        return this.#agentHosts.configure(frame);
      case 'outside-agents':
        this.#outsideAgents = frame.agents;
        return undefined;
      case 'concern':
        // Without a port there is nobody to serve, so the frame has no effect.
        return void (port && this.#serve(frame, port));
      case 'quiesce':
        return void this.#quiesce(frame);
      case 'machines-resume':
        // Only the attempt under review is cleared, so a late frame for an earlier attempt does
        // not end a newer review. The machines resume in either case.
        if (this.#quitAttempt === frame.attemptId) this.#quitAttempt = undefined;
        return machines.resume();
      case 'runtime-port-answer':
      case 'runtime-port-exit':
      case 'geometry-port-answer':
      case 'request-refused':
      case 'native-kernel-prepare-progress':
      case 'native-kernel-prepared':
      case 'caught-up':
        // These frames settle requests that MainRequests has sent. Their ports are passed along
        // because some answers consist of one.
        return this.#main.take(frame, port);
    }
  }

  /** Ends everything at once. Settles when the last write of the projects is done. */
  dispose(): Promise<void> {
    // Later calls get the same promise, so closing runs once and every caller waits for the same
    // end.
    this.#disposal ??= this.#dispose();
    return this.#disposal;
  }

  #serve({ concern, context = {} }: FrameOf<'concern'>, port: MainMessagePort): void {
    // A port that arrives during or after disposal is closed at once, so its other end is not left
    // waiting.
    if (this.#disposal) return port.close();
    switch (concern) {
      case 'agentHost':
        return void this.#agentHosts.serve(port, context);
      case 'machines':
        // Machines take no new ports once a quit has begun to settle. The other concerns are
        // passed on and decide for themselves.
        return this.#quiescence ? port.close() : void this.#parts.machines.serve(port);
      case 'runtimeFileSystem':
        return void this.#runtimeFiles.serve(port, context['workspaceRoot']);
      case 'modelBundler':
        return void this.#bundlers.serve(port, context);
      case 'bambuStudio':
        // Passes the promise on without waiting, so the port is served at once and only the start
        // of programs has to wait.
        return serveBambuStudio(wrapMessagePortMain(port), this.#programs.promise);
      case 'nativeWorkers':
        return void this.#serveNativeWorkers(port, context['temporaryFolder']);
      case 'nodeFs':
        return this.#pageFiles.serve(port, context['importOwner']);
      case 'terminal':
        return this.#parts.terminals.serve(port, context);
    }
  }

  /** What it takes to run them is loaded for the first kernel host. */
  async #serveNativeWorkers(port: MainMessagePort, temporaryFolder = ''): Promise<void> {
    const store = this.#nativeStore;
    // Without a store there are no programs to run, so the port is closed before anything is
    // loaded.
    if (store === undefined) return port.close();
    const { serveNativeWorkers } = await import('@zorlen/native-kernels/hosting');
    const programsReady = this.#programs.promise;
    return serveNativeWorkers(wrapMessagePortMain(port), { store, temporaryFolder, programsReady });
  }

  async #quiesce({ attemptId }: FrameOf<'quiesce'>): Promise<void> {
    // A frame without an id keeps the attempt that a review has already noted.
    this.#quitAttempt = attemptId ?? this.#quitAttempt;
    // A second 'quiesce' frame starts nothing new. It waits for the same outcome and posts an
    // answer of its own.
    this.#quiescence ??= this.#settleWork();
    this.#post({ type: 'quiesced', ...(await this.#quiescence) });
  }

  /** Settles projects first: their last writes and looks at models still need the files. */
  async #settleWork(): Promise<ServicesQuiesceOutcome> {
    // Started first but awaited further down, so that the machines and terminals can end alongside
    // the projects.
    const projects = this.#agentHosts.shutdown();
    const { machines, terminals } = this.#parts;
    // Terminals have folders of their own, which nobody else removes before the next start.
    const parts = await Promise.allSettled([machines.quiesce(), terminals.closeAll()]);
    // One failure neither stops the others nor hides them. If one of several results is rejected,
    // its message alone remains and the status is 'failed'; if none is, the list is empty and the
    // status is 'quiesced'.
    const messages = [...parts, ...(await projects)].flatMap((result) =>
      result.status === 'rejected' ? messageOf(result.reason) : [],
    );
    // Comes after the projects have settled, because their last writes use these files and their
    // last runs may still be reported.
    await Promise.all([
      this.#runtimeFiles.drain(),
      this.#pageFiles.drain(),
      this.#reports?.close(),
    ]);
    return messages.length > 0 ? { status: 'failed', messages } : { status: 'quiesced' };
  }

  async #dispose(): Promise<void> {
    const { machines, terminals } = this.#parts;
    this.#main.abandon();
    this.#runtimeFiles.force();
    // The endings are started here and awaited together below, so a slow one does not delay the
    // start of the next. A quiescence that is under way is among them, because its writes need the
    // authority; if there was none, undefined counts as settled.
    const endings = [
      this.#agentHosts.dispose(),
      terminals.closeAll(),
      machines.close().catch((error: unknown) => {
        this.#log('machine-host-close-failed', { message: messageOf(error) });
      }),
      this.#pageFiles.close(),
      this.#quiescence,
    ];
    // Closed before the wait rather than after it, so that endings do not have to wait for a
    // kernel host or tool call that would otherwise go on.
    this.#toolEndpoints.close();
    this.#runtimes.closeAll();
    this.#evaluators.closeAll();
    // Goes on even when an ending fails, so that the authority below is closed in that case too.
    await Promise.allSettled(endings);
    try {
      await this.#authority?.close(); // the projects write until the end
    } catch (error) {
      this.#log('node-fs-dispose-failed', { message: messageOf(error) });
    }
  }

  /**
   * Most entries are functions that read the host's fields when called, since the parts receive
   * this object before the host is complete and some of the values change later.
   */
  #servicesForParts(): HostServices {
    return {
      log: this.#log,
      post: this.#post,
      toolEndpoints: this.#toolEndpoints,
      programsReady: this.#programs.promise,
      isTrustedRoot: (root) => this.#trustedRoots.isTrusted(root),
      trustedRoots: () => this.#trustedRoots.paths,
      agentConfiguration: () => this.#agentHosts.configuration,
      outsideAgents: () => this.#outsideAgents,
      providerForAgentRoot: (root) => {
        // Without an authority no root can be admitted, so the call throws EACCES at once instead
        // of returning a provider.
        if (this.#authority) return this.#authority.open(root);
        const message = `The desktop services host refused an unadmitted filesystem root: ${root}`;
        throw new FileSystemError('EACCES', message);
      },
      decisionsOf: (root) => this.#decisionsOf(root),
      // Uses the evaluating clients with their limit of ten minutes, not the ones for parameters,
      // which end an operation after one.
      runtimeClientFor: (root) => this.#evaluators.clientFor(root),
      requestGeometryPort: (root) => this.#main.requestGeometryPort(root),
      caughtUp: () => this.#main.caughtUp(),
      prepareNativeKernel: (request, options) =>
        reportPreparation(
          this.#reports?.telemetry,
          this.#main.prepareNativeKernel(request, options),
        ),
      reports: this.#reports?.telemetry,
      // Resolves to undefined when there are no reports or no folder for evidence. The first call
      // loads the module, and later ones share its result.
      agentReports: async () => this.#reports?.agents(),
      // True from the moment an attempt is noted until a 'machines-resume' frame names that same
      // attempt.
      isReviewingQuit: () => this.#quitAttempt !== undefined,
    };
  }
}

/**
 * The intersection makes the parts that absentParts supplies certain to exist, so the host can
 * call them without checking.
 */
type HostParts = ServicesHostParts & ReturnType<typeof absentParts>;

/**
 * Returning never lets it stand in the place of decisionsOf, whatever type that has to return.
 */
function refuseDecisions(): never {
  throw new Error('The services host was started without a folder to keep decisions in.');
}
