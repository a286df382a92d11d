import { CodedError, onAbort, randomUuid } from '@zorlen/core';
import type { MainMessagePort } from '@zorlen/rpc';
import type { HostExitRecord } from '@zorlen/types';
import {
  Questions,
  type KernelFramesToHost,
  type NativeKernelPreparation,
  type ServicesToMainFrame,
} from '@zorlen/services-frames';

/** The main process forks a process for some of these ports. */
const portMilliseconds = 10_000;

/** A kernel host, which runs until it is released. */
export interface RuntimeLease {
  readonly port: MainMessagePort;
  release(): void;
  /** Tells how the host has ended. */
  subscribeHostExit(listener: (exit: HostExitRecord) => void): void;
}

export type PreparationOutcome =
  | NativeKernelPreparation
  | { readonly status: 'cancelled'; readonly kernel: string; readonly message: string };

export interface PreparationOptions {
  readonly signal?: AbortSignal;
  readonly onProgress?: (progress: unknown) => void;
}

interface Reply {
  readonly frame: KernelFramesToHost;
  readonly port: MainMessagePort | undefined;
}

/** What this process asks of the main process. */
export class MainRequests {
  readonly #post: (frame: ServicesToMainFrame) => void;
  readonly #questions = new Questions<Reply>();
  /** Hears how each kernel host ends, by the request that was answered with its port. */
  readonly #exits = new Map<string, (exit: HostExitRecord) => void>();

  constructor(post: (frame: ServicesToMainFrame) => void) {
    this.#post = post;
  }

  async requestRuntimePort(workspaceRoot: string): Promise<RuntimeLease> {
    const requestId = randomUuid();
    const release = () => this.#post({ type: 'runtime-port-release', requestId });
    const exit = Promise.withResolvers<HostExitRecord>();
    this.#exits.set(requestId, exit.resolve); // the host may end before anybody subscribes
    const port = await this.#requestPort(
      { type: 'runtime-port', requestId, workspaceRoot },
      'a runtime port',
      () => {
        release(); // the port may still come
        return new CodedError('TIMEOUT', timeoutMessage('desktop runtime-port'));
      },
    ).catch((error: unknown) => {
      this.#exits.delete(requestId);
      throw error;
    });
    return { port, release, subscribeHostExit: (listener) => void exit.promise.then(listener) };
  }

  requestGeometryPort(workspaceRoot: string): Promise<MainMessagePort> {
    return this.#requestPort(
      { type: 'geometry-port', requestId: randomUuid(), workspaceRoot },
      'a geometry-runner port',
      () => new Error(timeoutMessage('geometry-runner port')),
    );
  }

  /** Takes as long as the downloads do. Whoever stops waiting doesn't stop them. */
  async prepareNativeKernel(
    { kernel }: { readonly kernel: string },
    { signal, onProgress }: PreparationOptions = {},
  ): Promise<PreparationOutcome> {
    const requestId = randomUuid();
    const cancelled = Promise.withResolvers<PreparationOutcome>();
    const message = `Stopped waiting for ${kernel}; Qiv keeps downloading it, and the model renders once it is ready.`;
    const cancel = () => cancelled.resolve({ status: 'cancelled', kernel, message });
    const prepared = this.#questions.ask<PreparationOutcome>({
      requestId,
      post: () => this.#post({ type: 'native-kernel-prepare', requestId, kernel }),
      read({ frame }) {
        if (frame.type === 'request-refused') return notPrepared(kernel, frame.message);
        if (frame.type === 'native-kernel-prepare-progress') onProgress?.(frame.progress);
        if (frame.type !== 'native-kernel-prepared') return undefined;
        const { type: _, requestId: __, ...outcome } = frame;
        return outcome;
      },
      end: () => notPrepared('', 'The services utility exited before main prepared the kernel.'),
    });
    const forget = onAbort(signal, cancel);
    return Promise.race([prepared, cancelled.promise]).finally(forget);
  }

  /**
   * Settles once the main process knows all that it was told so far. A page that hears of it here can ask the main process
   * sooner than our frames arrive there.
   */
  async caughtUp(): Promise<void> {
    const requestId = randomUuid();
    await this.#questions.ask({
      requestId,
      post: () => this.#post({ type: 'catch-up', requestId }),
      read: () => true,
      end: () => true,
    });
  }

  take(frame: KernelFramesToHost, port: MainMessagePort | undefined): void {
    if (frame.type === 'runtime-port-exit') {
      this.#exits.get(frame.requestId)?.(frame.exit);
      this.#exits.delete(frame.requestId);
      return;
    }
    // Nobody waits any more, and a job may hang on the port.
    if (!this.#questions.take(frame.requestId, { frame, port })) port?.close();
  }

  /** Settles everything that is pending because this process exits. */
  abandon(): void {
    this.#questions.end();
  }

  #requestPort(
    request: Extract<ServicesToMainFrame, { type: 'runtime-port' | 'geometry-port' }>,
    what: string,
    onLate: () => Error,
  ): Promise<MainMessagePort> {
    return this.#questions.ask({
      requestId: request.requestId,
      post: () => this.#post(request),
      read({ frame, port }) {
        if (frame.type === 'request-refused') throw new Error(frame.message);
        if (!port) throw new Error(`Main sent no ${what}.`);
        return port;
      },
      end() {
        throw new Error(`The services utility exited before main supplied ${what}.`);
      },
      limit: { milliseconds: portMilliseconds, onLate },
    });
  }
}

function notPrepared(kernel: string, message: string): NativeKernelPreparation {
  return { status: 'failed', kernel, code: 'PREPARE_KERNEL_FAILED', message };
}

function timeoutMessage(what: string): string {
  return `Main did not answer the ${what} request within ${portMilliseconds / 1000} seconds.`;
}
