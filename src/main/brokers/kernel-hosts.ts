import { after, randomUuid } from '@zorlen/core';
import type { Confinement, Shell, ShellPort } from '@zorlen/desktop-shell';
import { zooProxyCredentialFrameType } from '@zorlen/types';
import type {
  ForkContext,
  HostExitRecord,
  KernelHostBootFrame,
  KernelHostControlFrame,
  ResourceLimitRecord,
  ZooProxyCredentialFrame,
} from '@zorlen/types';
import { sanitizeForkContext } from './fork-context.ts';
import { HostProcess } from './host-process.ts';
import type { HostStart } from './host-process.ts';
import type { ServeKernelNetwork } from './kernel-network.ts';
import { createResidentWatch } from './resident-limit.ts';
import type { ResidentLimit } from './resident-limit.ts';
import { Spares } from './spares.ts';

/** What a kernel host is given. Whoever gets this lets go of it, or hands the ports on. */
export interface ForkResolution {
  readonly env: Readonly<Record<string, string>>;
  readonly compute:
    | { readonly mode: 'off' | 'memory' }
    | { readonly mode: 'durable'; readonly store: ShellPort };
  /** The project's files; a host without a project has none. */
  readonly fileSystemPort?: ShellPort;
  /** Bundles the project's models for the host. */
  readonly bundlerPort?: ShellPort;
  /** Slices with the person's Bambu Studio. */
  readonly bambuStudioPort?: ShellPort;
  /** Starts the workers of native kernels, which share this folder with the host. */
  readonly connectNativeWorkers?: (temporaryFolder: string) => ShellPort;
  /** Lets go of what is held for the host. */
  readonly release?: () => void;
}

export interface KernelHostOptions {
  readonly shell: Pick<Shell, 'createChannel' | 'forkUtility'>;
  readonly utilityEntry: string;
  /** The environment of every kernel host. */
  readonly env: Readonly<Record<string, string>>;
  readonly serviceName?: string;
  readonly execArgv?: readonly string[];
  /** What the models in the hosts may touch. Without it, whatever the person may. */
  readonly confinement?: Confinement;
  /** Serves the addresses that kernels need, if they need any. */
  readonly serveNetwork?: ServeKernelNetwork | undefined;
  readonly residentLimit?: ResidentLimit;
  readonly spareIdleMilliseconds?: number;
  /** Until it settles, only `prepare` starts a host ahead: another would take processors from the first model. */
  readonly sparesMayStart?: Promise<void>;
  /** How long after each request a host for a next one is started. Whoever has just got one waits for their model. */
  readonly spareDelayMilliseconds?: number;
  /** Decides what the host of a request may touch, or throws the refusal. */
  resolveFork(context: ForkContext): ForkResolution;
  onUtilityExit?(exit: HostExitRecord & { readonly hostId: string }): void;
  onUtilityStderr?(output: { readonly hostId: string; readonly chunk: string }): void;
  /** Hears every error that has no caller to go to. */
  reportError(error: unknown): void;
}

/** A kernel host that somebody works with. */
export interface LiveHost {
  readonly hostId: string;
  readonly process: HostProcess;
  peakResidentBytes?: number;
  exceeded?: ResourceLimitRecord;
}

/** More hosts would take the memory that their models need. */
const MAX_LIVE_HOSTS = 16;

/** The time that a host has to store its last results, after its answers. One that is stuck takes all of it. */
const RELEASE_MILLISECONDS = 2000;

/** What a resolution may tell a host through its environment; everything else goes over ports. */
const resolvedVariables: ReadonlySet<string> = new Set([
  'QIV_RUNTIME_DEBUG',
  'QIV_RUNTIME_EPHEMERAL',
]);

export class UtilityProcessLimitError extends Error {
  constructor(limit: number) {
    super(`registerRuntimeMain: refusing to exceed ${limit} utility processes`);
    this.name = 'UtilityProcessLimitError';
  }
}

/** The running kernel hosts: one for each request, and one that waits for the next. */
export class KernelHosts {
  readonly #options: KernelHostOptions;
  readonly #live = new Map<string, LiveHost>();
  readonly #spares: Spares;
  readonly #controlFrames = new Map<string, KernelHostControlFrame>();
  readonly #watchMemory: () => void;
  #mayStartSpares: boolean;
  #hasEnded = false;

  constructor(options: KernelHostOptions) {
    const { residentLimit, spareIdleMilliseconds, sparesMayStart, reportError } = options;
    this.#options = options;
    this.#spares = new Spares({
      fork: (start) => this.#fork(start),
      idleMilliseconds: spareIdleMilliseconds,
      reportError,
    });
    this.#watchMemory = residentLimit
      ? createResidentWatch(residentLimit, this.#live, reportError)
      : () => {};
    this.#mayStartSpares = sparesMayStart === undefined;
    if (sparesMayStart) void this.#startSparesAfter(sparesMayStart);
  }

  /** Gives a host and the requester's end of its runtime connection. */
  spawn(
    context: unknown,
    onExit: (hostId: string, exit: HostExitRecord) => void,
  ): { readonly hostId: string; readonly port: ShellPort } {
    const resolution = this.#options.resolveFork(sanitizeForkContext(context));
    let process: HostProcess | undefined;
    let port: ShellPort;
    try {
      process = this.#acquire(this.#startWith(resolution.env));
      port = this.#boot(process, resolution);
    } catch (error) {
      process?.release();
      letGo(resolution);
      throw error;
    }
    const hostId = this.#bind(process, resolution.release, onExit);
    this.#startSpareLater(process.start);
    return { hostId, port };
  }

  /** Starts a host ahead of the first request that is resolved to this environment. */
  prepare(env: ForkResolution['env']): void {
    this.#spares.ensure(this.#startWith(env));
  }

  /** Stops native work of a host that hears nothing meanwhile. */
  exchangeAbortWord(hostId: string, current: number, next: number): void {
    this.#live.get(hostId)?.process.utility.exchangeWord(current, next);
  }

  /** Ends a host because its user doesn't need it any more. */
  release(hostId: string): void {
    this.#live.get(hostId)?.process.release(RELEASE_MILLISECONDS);
  }

  /** Tells all hosts, also those that start later; a newer frame of the same type takes its place. */
  post(frame: KernelHostControlFrame): void {
    if (typeof frame.type !== 'string') {
      throw new Error('registerRuntimeMain: a control frame must carry a string `type`');
    }
    this.#controlFrames.set(frame.type, frame);
    for (const { process } of this.#live.values()) {
      try {
        process.utility.port.postMessage(frame, []);
      } catch (error) {
        this.#options.reportError(error);
      }
    }
  }

  /** Settles when all hosts have ended. */
  async releaseAll(): Promise<void> {
    this.#hasEnded = true;
    this.#spares.release();
    const processes = Array.from(this.#live.values(), ({ process }) => process);
    for (const process of processes) process.release(RELEASE_MILLISECONDS);
    await Promise.all(processes.map(({ stderrEnded }) => stderrEnded));
  }

  async #startSparesAfter(sign: Promise<void>): Promise<void> {
    await sign;
    this.#mayStartSpares = true;
    const [host] = this.#live.values();
    if (host) this.#startSpareLater(host.process.start);
  }

  /** A further request calls nothing off, or those that follow each other quickly would never find a spare. */
  #startSpareLater(start: HostStart): void {
    if (!this.#mayStartSpares) return;
    const { spareDelayMilliseconds: delay } = this.#options;
    if (delay === undefined) this.#startSpare(start);
    else after(delay, () => this.#startSpare(start));
  }

  #startSpare(start: HostStart): void {
    if (this.#hasEnded || this.#live.size >= MAX_LIVE_HOSTS) return;
    this.#spares.ensure(start);
  }

  #startWith(resolved: Readonly<Record<string, string>>): HostStart {
    const unknown = Object.keys(resolved).find((name) => !resolvedVariables.has(name));
    if (unknown !== undefined) {
      throw new Error(`registerRuntimeMain: environment key "${unknown}" is not allowed`);
    }
    const { utilityEntry, env } = this.#options;
    return { entry: utilityEntry, env: { ...env, ...resolved } };
  }

  #acquire(start: HostStart): HostProcess {
    const spare = this.#spares.adopt(start);
    if (spare) return spare;
    if (this.#live.size >= MAX_LIVE_HOSTS) throw new UtilityProcessLimitError(MAX_LIVE_HOSTS);
    return this.#fork(start);
  }

  #fork(start: HostStart): HostProcess {
    const { shell, serviceName = 'qiv-runtime-host', execArgv, confinement } = this.#options;
    return new HostProcess(start, { shell, serviceName, execArgv, confinement });
  }

  /** Gives the requester's end of the runtime connection. */
  #boot(
    { utility }: HostProcess,
    { compute, fileSystemPort, bundlerPort, bambuStudioPort, connectNativeWorkers }: ForkResolution,
  ): ShellPort {
    const { temporaryFolder } = utility;
    const nativeWorkers =
      temporaryFolder === undefined ? undefined : connectNativeWorkers?.(temporaryFolder);
    const { port1, port2 } = this.#options.shell.createChannel();
    const network = this.#connectNetwork();
    const ports = {
      runtime: port2,
      ...(network && { network }),
      ...(fileSystemPort && { fileSystem: fileSystemPort }),
      ...(bundlerPort && { bundler: bundlerPort }),
      ...(bambuStudioPort && { bambuStudio: bambuStudioPort }),
      ...(nativeWorkers && { nativeWorkers }),
      ...(compute.mode === 'durable' && { computeStore: compute.store }),
    };
    const frame: KernelHostBootFrame = {
      type: 'boot',
      computeMode: compute.mode,
      ports: Object.keys(ports) as (keyof typeof ports)[],
    };
    utility.port.postMessage(frame, Object.values(ports));
    for (const frame of this.#controlFrames.values()) utility.port.postMessage(frame, []);
    return port1;
  }

  #connectNetwork(): ShellPort | undefined {
    const { shell, serveNetwork } = this.#options;
    if (!serveNetwork) return undefined;
    const { port1, port2 } = shell.createChannel();
    serveNetwork(port1, () => {
      const frame = this.#controlFrames.get(zooProxyCredentialFrameType);
      return frame as ZooProxyCredentialFrame | undefined;
    });
    return port2;
  }

  #bind(
    process: HostProcess,
    release: (() => void) | undefined,
    onExit: (hostId: string, exit: HostExitRecord) => void,
  ): string {
    const { onUtilityExit, onUtilityStderr, reportError } = this.#options;
    const hostId = randomUuid();
    const host: LiveHost = { hostId, process };
    this.#live.set(hostId, host);
    this.#watchMemory();
    if (onUtilityStderr) {
      process.utility.stderr.on('data', (chunk: string) => onUtilityStderr({ hostId, chunk }));
    }

    const end = async (exitCode: number | null) => {
      this.#live.delete(hostId);
      this.#watchMemory();
      release?.();
      const exit = await exitRecordOf(host, exitCode);
      onUtilityExit?.({ hostId, ...exit });
      onExit(hostId, exit);
    };
    process.utility.once('exit', (exitCode) => void end(exitCode).catch(reportError));
    return hostId;
  }
}

async function exitRecordOf(
  { process, exceeded, peakResidentBytes }: LiveHost,
  exitCode: number | null,
): Promise<HostExitRecord> {
  await process.stderrEnded; // so that the tail is complete
  const { released, stderrTail } = process;
  return {
    exitCode,
    released,
    ...(stderrTail && { stderrTail }),
    ...(exceeded && { exceeded }),
    ...(peakResidentBytes !== undefined && { peakResidentBytes }),
  };
}

function letGo({
  compute,
  fileSystemPort,
  bundlerPort,
  bambuStudioPort,
  release,
}: ForkResolution): void {
  fileSystemPort?.close();
  bundlerPort?.close();
  bambuStudioPort?.close();
  if (compute.mode === 'durable') compute.store.close();
  release?.();
}
