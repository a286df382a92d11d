import { after, CodedError, randomUuid } from '@zorlen/core';
import type { MainMessagePort } from '@zorlen/rpc';
import type {
  MainToServicesFrame,
  NativeKernelPreparation,
  ServicesToMainFrame,
} from '@zorlen/services-frames';

/** The main process forks a process for some of these ports. */
const portMilliseconds = 10_000;

/** A kernel host, which runs until it is released. */
export interface RuntimeLease {
  readonly port: MainMessagePort;
  release(): void;
}

export type PreparationOutcome =
  | NativeKernelPreparation
  | { readonly status: 'cancelled'; readonly kernel: string; readonly message: string };

export interface PreparationOptions {
  readonly signal?: AbortSignal;
  readonly onProgress?: (progress: unknown) => void;
}

type Answer = Extract<
  MainToServicesFrame,
  {
    readonly type:
      | 'runtime-port-answer'
      | 'geometry-port-answer'
      | 'request-refused'
      | 'native-kernel-prepare-progress'
      | 'native-kernel-prepared';
  }
>;

interface Pending {
  answer(frame: Answer, port: MainMessagePort | undefined): void;
  refuse(message: string): void;
  /** This process exits. */
  abandon(): void;
}

/** What this process asks of the main process. Each request is settled once, whoever comes first. */
export class MainRequests {
  readonly #post: (frame: ServicesToMainFrame) => void;
  readonly #pending = new Map<string, Pending>();

  constructor(post: (frame: ServicesToMainFrame) => void) {
    this.#post = post;
  }

  async requestRuntimePort(workspaceRoot: string): Promise<RuntimeLease> {
    const requestId = randomUuid();
    const release = () => this.#post({ type: 'runtime-port-release', requestId });
    const port = await this.#requestPort(
      { type: 'runtime-port', requestId, workspaceRoot },
      'a runtime port',
      () => {
        release(); // the port may still come
        return new CodedError('TIMEOUT', timeoutMessage('desktop runtime-port'));
      },
    );
    return { port, release };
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
    const { promise, resolve } = Promise.withResolvers<PreparationOutcome>();
    const fail = (kernel: string, message: string) =>
      resolve({ status: 'failed', kernel, code: 'PREPARE_KERNEL_FAILED', message });
    const cancel = () => {
      const message = `Stopped waiting for ${kernel}; Qiv keeps downloading it, and the model renders once it is ready.`;
      resolve({ status: 'cancelled', kernel, message });
    };
    this.#pending.set(requestId, {
      answer(frame) {
        if (frame.type === 'native-kernel-prepare-progress') onProgress?.(frame.progress);
        if (frame.type !== 'native-kernel-prepared') return;
        const { type: _, requestId: __, ...outcome } = frame;
        resolve(outcome);
      },
      refuse: (message) => fail(kernel, message),
      abandon: () => fail('', 'The services utility exited before main prepared the kernel.'),
    });
    signal?.addEventListener('abort', cancel);
    try {
      this.#post({ type: 'native-kernel-prepare', requestId, kernel });
      if (signal?.aborted) cancel();
      return await promise;
    } finally {
      signal?.removeEventListener('abort', cancel);
      this.#pending.delete(requestId);
    }
  }

  take(frame: Answer, port: MainMessagePort | undefined): void {
    const pending = this.#pending.get(frame.requestId);
    if (!pending) {
      port?.close(); // nobody waits any more, and a job may hang on it
    } else if (frame.type === 'request-refused') {
      pending.refuse(frame.message);
    } else {
      pending.answer(frame, port);
    }
  }

  /** Settles everything that is pending because this process exits. */
  abandon(): void {
    for (const pending of this.#pending.values()) pending.abandon();
  }

  async #requestPort(
    request: Extract<ServicesToMainFrame, { type: 'runtime-port' | 'geometry-port' }>,
    what: string,
    onTimeout: () => Error,
  ): Promise<MainMessagePort> {
    const { requestId } = request;
    const { promise, resolve, reject } = Promise.withResolvers<MainMessagePort>();
    this.#pending.set(requestId, {
      answer: (_, port) => (port ? resolve(port) : reject(new Error(`Main sent no ${what}.`))),
      refuse: (message) => reject(new Error(message)),
      abandon: () => reject(new Error(`The services utility exited before main supplied ${what}.`)),
    });
    const cancelTimer = after(portMilliseconds, () => reject(onTimeout()));
    try {
      this.#post(request);
      return await promise;
    } finally {
      cancelTimer();
      this.#pending.delete(requestId);
    }
  }
}

function timeoutMessage(what: string): string {
  return `Main did not answer the ${what} request within ${portMilliseconds / 1000} seconds.`;
}
