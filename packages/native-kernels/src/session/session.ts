import { CodedError, createSerialQueue, messageOf, onAbort, waitAtMost } from '@zorlen/core';
import type { KernelLogger } from '@zorlen/runtime';
import { z } from 'zod';
import type { ContainedNativeProcess, NativeLaunch } from '../contract.ts';
import { spawnContained } from '../sandbox/contained.ts';
import { acquireNativeSandbox, releaseNativeSandbox } from '../sandbox/runtime.ts';
import { runtimeDamaged, verifyResources } from '../sandbox/verify-resources.ts';
import { readArtifactFile, type NativeArtifact } from './artifacts.ts';
import { createErrorOutput, type ErrorOutput } from './error-output.ts';
import type { NativeResponse } from './frames.ts';
import { nativeWorkerHosting } from './hosting.ts';
import { NativeWorker } from './worker.ts';

export interface NativeSessionOptions extends Omit<NativeLaunch, 'commandId' | 'sandboxRoot'> {
  /** What messages call the worker, such as "PicoGK C#". */
  readonly sessionName: string;
  readonly protocolVersion: number;
  /** Throws when the first line of a worker is another than expected. */
  readonly parseReady: (line: unknown) => void;
  readonly parseResponse: (line: unknown) => NativeResponse;
  /** Milliseconds for each request; none without it. */
  readonly requestTimeout?: number | undefined;
  readonly maxArtifactBytes?: number | undefined;
  readonly maxProtocolLineBytes?: number | undefined;
  readonly logger: Pick<KernelLogger, 'debug'>;
  /** The request that a worker gets before it is ended. */
  readonly shutdown?: { readonly method: string };
}

export interface NativeSessionRequest<Result> {
  readonly method: string;
  readonly params: unknown;
  /** Throws when the result doesn't match. */
  readonly parseResult: (result: unknown) => Result;
  readonly signal: AbortSignal;
  /** What asks the worker to give up the request. Without it, an abort ends the worker. */
  readonly cancelMethod?: string | undefined;
  readonly events?: ((event: unknown) => void) | undefined;
}

const maxQueueDepth = 64;
const handshakeMilliseconds = 120_000;
/** What a worker gets to answer a cancel or the shutdown. One in an endless loop never does. */
const farewellMilliseconds = 5000;
const reverificationMilliseconds = 60_000;
const reportedDamagedFiles = 5;
const defaultMaxArtifactBytes = 1024 ** 3;
const defaultMaxProtocolLineBytes = 16 * 1024 * 1024;

/** Keeps one worker for a kernel: starts it with the first request, and anew after each end. */
export class NativeProcessSession {
  readonly #options: NativeSessionOptions;
  readonly #inLane = createSerialQueue();
  #queueDepth = 0;
  #isClosed = false;
  #generation = 0;
  #requestSequence = 0;
  #worker: NativeWorker | undefined;
  #errorOutput: ErrorOutput | undefined;
  #hasLease = false;

  constructor(options: NativeSessionOptions) {
    this.#options = options;
  }

  /** The number of the worker that lives, of which handles may still be used. */
  get liveGeneration(): number | undefined {
    return this.#worker?.isAlive ? this.#worker.generation : undefined;
  }

  /** The end of what the latest worker has said on its error output. */
  get stderr(): string {
    return this.#errorOutput?.tail ?? '';
  }

  /** Requests reach the worker one at a time. */
  async request<Result>(request: NativeSessionRequest<Result>): Promise<Result> {
    this.#assertOpen();
    if (this.#queueDepth >= maxQueueDepth) {
      const { sessionName } = this.#options;
      throw new Error(`${sessionName} request queue exceeds ${maxQueueDepth} operations.`);
    }
    this.#queueDepth += 1;
    try {
      return await this.#inLane(async () => {
        this.#assertOpen();
        request.signal.throwIfAborted();
        const worker = await this.#start(request.signal);
        request.signal.throwIfAborted();
        return this.#send(worker, request);
      });
    } finally {
      this.#queueDepth -= 1;
    }
  }

  /** Reads a file that the worker has written, and removes it. */
  readArtifact(artifact: NativeArtifact): Promise<Uint8Array<ArrayBuffer>> {
    const {
      artifactPath: folder,
      maxArtifactBytes: maxBytes = defaultMaxArtifactBytes,
      sessionName,
    } = this.#options;
    return readArtifactFile(artifact, { folder, maxBytes, sessionName });
  }

  /** The memory that the worker holds, in bytes, where that can be told. */
  async sampleResident(): Promise<number | undefined> {
    const worker = this.#worker;
    if (this.#isClosed || !worker?.isAlive) return undefined;
    const bytes = await worker.sampleResident?.().catch(() => undefined);
    const isCurrent = this.#worker === worker && worker.isAlive;
    return isCurrent && Number.isSafeInteger(bytes) && bytes! >= 0 ? bytes : undefined;
  }

  /** Ends the worker. The next request starts another one. */
  async stop(): Promise<void> {
    const worker = this.#worker;
    if (!worker) return;
    const { shutdown, sessionName } = this.#options;
    if (shutdown && worker.isWritable) {
      const farewell = this.#exchange(worker, { method: shutdown.method, params: {} });
      await waitAtMost(
        farewellMilliseconds,
        farewell.catch(() => undefined),
      );
    }
    await worker.terminate(new Error(`${sessionName} was stopped.`));
  }

  /** Has the next request find a new worker. What runs now is finished first. */
  recycle(): Promise<void> {
    return this.#inLane(() => this.stop());
  }

  /** Ends the session for good. */
  async cleanup(): Promise<void> {
    this.#isClosed = true;
    await this.stop();
    if (this.#hasLease) {
      this.#hasLease = false;
      await releaseNativeSandbox();
    }
  }

  async #start(signal: AbortSignal): Promise<NativeWorker> {
    if (this.#worker?.isAlive) return this.#worker;
    await this.#worker?.gone; // they would share their folders
    const launch = this.#launch();
    const process = await this.#startProcess(launch, signal);
    if (this.#isClosed) {
      await process.terminate();
      this.#assertOpen();
    }
    const {
      sessionName,
      logger,
      maxProtocolLineBytes = defaultMaxProtocolLineBytes,
    } = this.#options;
    this.#generation += 1;
    this.#errorOutput = createErrorOutput(launch, (text) =>
      logger.debug(`${sessionName}: ${text}`),
    );
    const worker = new NativeWorker(process, {
      generation: this.#generation,
      protocol: { ...this.#options, maxProtocolLineBytes },
      errorOutput: this.#errorOutput,
    });
    this.#worker = worker;
    const forgetSignal = onAbort(signal, (reason) => void worker.terminate(reason));
    const callOff = worker.terminateAfter(
      this.#options.requestTimeout || handshakeMilliseconds,
      'handshake',
    );
    try {
      await worker.ready;
      return worker;
    } catch (error) {
      throw worker.exitedBeforeReady ? await this.#reverified(error, launch.runtimePath) : error;
    } finally {
      callOff();
      forgetSignal();
    }
  }

  #launch(): NativeLaunch {
    const { executablePath, executableSha256, executableName, arguments: words } = this.#options;
    const { runtimePath, resources, workspacePath, artifactPath, sessionName } = this.#options;
    return {
      executablePath,
      executableSha256,
      executableName,
      arguments: words,
      runtimePath,
      resources,
      workspacePath,
      artifactPath,
      commandId: `${sessionName}#${this.#generation + 1}`,
    };
  }

  async #startProcess(launch: NativeLaunch, signal: AbortSignal): Promise<ContainedNativeProcess> {
    const hosting = nativeWorkerHosting();
    if (hosting) return hosting.launch(launch, signal);
    await verifyResources(launch);
    this.#assertOpen();
    if (!this.#hasLease) {
      this.#hasLease = true;
      acquireNativeSandbox();
    }
    return spawnContained(launch);
  }

  async #send<Result>(
    worker: NativeWorker,
    { method, params, parseResult, signal, cancelMethod, events }: NativeSessionRequest<Result>,
  ): Promise<Result> {
    const { sessionName, requestTimeout, protocolVersion } = this.#options;
    if (!worker.isWritable) throw new Error(`${sessionName} is not writable.`);
    const callOffs = requestTimeout
      ? [worker.terminateAfter(requestTimeout, `${method} request`)]
      : [];
    const requestId = this.#nextRequestId(worker);
    const answer = this.#exchange(worker, { method, params, requestId, events });
    callOffs.push(
      onAbort(signal, (reason) => {
        if (cancelMethod === undefined || !worker.isWritable) return void worker.terminate(reason);
        worker.write({ protocolVersion, method: cancelMethod, requestId });
        callOffs.push(worker.terminateAfter(farewellMilliseconds, `${cancelMethod} of ${method}`));
      }),
    );
    try {
      const { result } = await answer;
      return parseAnswer(() => parseResult(result), `${sessionName} answered "${method}"`);
    } catch (error) {
      throw signal.aborted ? signal.reason : error;
    } finally {
      for (const callOff of callOffs) callOff();
    }
  }

  #exchange(
    worker: NativeWorker,
    {
      method,
      params,
      events,
      requestId = this.#nextRequestId(worker),
    }: {
      readonly method: string;
      readonly params: unknown;
      readonly requestId?: string;
      readonly events?: ((event: unknown) => void) | undefined;
    },
  ) {
    const { protocolVersion } = this.#options;
    return worker.request({ protocolVersion, requestId, method, params }, events);
  }

  #nextRequestId({ generation }: NativeWorker): string {
    this.#requestSequence += 1;
    return `${generation}:${this.#requestSequence}`;
  }

  #assertOpen(): void {
    if (this.#isClosed) throw new Error(`${this.#options.sessionName} session is closed.`);
  }

  /** A worker that ends at once may have damaged files, which is worth a look at all of them. */
  async #reverified(failure: unknown, runtimePath: string): Promise<unknown> {
    const verify = nativeWorkerHosting()?.verify;
    if (!verify) return failure;
    try {
      const damage = await verify(runtimePath, AbortSignal.timeout(reverificationMilliseconds));
      if (!damage || damage.files.length === 0) return failure;
      const shown = damage.files.slice(0, reportedDamagedFiles).join(', ');
      const others = damage.files.length - reportedDamagedFiles;
      const more = others > 0 ? ` and ${others} more` : '';
      return new CodedError(
        runtimeDamaged,
        `${messageOf(failure).replace(/\.$/, '')} before it was ready, and re-verifying its runtime at ${runtimePath} found files that differ from their receipt: ${shown}${more}. ${damage.remedy}`,
        { cause: failure },
      );
    } catch (error) {
      const { logger, sessionName } = this.#options;
      logger.debug(`${sessionName} runtime re-verification failed: ${messageOf(error)}`);
      return failure;
    }
  }
}

/** A worker of another version may answer in another form. */
function parseAnswer<Result>(parse: () => Result, what: string): Result {
  try {
    return parse();
  } catch (cause) {
    const reason = cause instanceof z.ZodError ? z.prettifyError(cause) : messageOf(cause);
    throw new Error(`${what} in a form that the kernel doesn't know: ${reason}`, { cause });
  }
}
