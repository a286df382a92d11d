import type { Worker } from 'node:worker_threads';
import { Topic, type Unsubscribe } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { startThread } from '@zorlen/filesystem/start-thread';
import type { PreparationProgress } from '@zorlen/native-kernels';
import type { NativeKernelPreparation } from '@zorlen/services-frames';
import type { NativeKernelsFrame } from '@zorlen/types';
import { loadDeployments, readPlugins } from './declared-kernels.ts';
import type { NativeKernelPlaces } from './places.ts';

export interface NativeKernelsOptions extends NativeKernelPlaces {
  /** Gives the frame to all kernel hosts, those to come included. */
  readonly post: (frame: NativeKernelsFrame) => void;
  readonly log: Pick<DiagnosticsLog, 'log'>;
}

/** How it goes with a preparation, or how it went. */
export interface PreparationNews {
  readonly kernel: string;
  readonly state: PreparationProgress | NativeKernelPreparation;
}

/** What the thread of a preparation gets, as its `workerData`. */
export interface PreparationOrder extends NativeKernelPlaces {
  readonly kernel: string;
}

/** What it tells. Its last message has the outcome, with a frame if the kernel hosts have to know of it. */
export type PreparationReport =
  | { readonly progress: PreparationProgress }
  | { readonly outcome: NativeKernelPreparation; readonly frame?: NativeKernelsFrame };

const threadEntry = new URL('./preparation-thread.ts', import.meta.url);

/** Knows which kernels are programs of their own, and has them prepared. */
export class NativeKernels {
  readonly #options: NativeKernelsOptions;
  readonly #news = new Topic<PreparationNews>({ name: 'kernel-preparation' });
  readonly #running = new Map<string, Promise<NativeKernelPreparation>>();
  readonly #threads = new Set<Worker>();
  readonly #end = new AbortController();

  constructor(options: NativeKernelsOptions) {
    this.#options = options;
  }

  /** Tells the kernel hosts what is prepared. They wait for it. */
  async start(): Promise<void> {
    const { post, store, deployments, made, log } = this.#options;
    try {
      const { desktopNativeDeployments: declared } = await loadDeployments(deployments);
      const note = log.log.bind(log);
      const plugins = await readPlugins(declared, { made, log: note });
      if (plugins.length === 0) return post({ type: 'native-kernels', store, kernels: [] });
      const { startNativeStore } = await import('./start-native-store.ts');
      await startNativeStore({
        ...this.#options,
        plugins,
        environment: process.env,
        signal: this.#end.signal,
        log: note,
        prepare: (kernel) => this.prepare(kernel),
      });
    } catch (error) {
      log.log('error', 'native.store', error);
      post({ type: 'native-kernels', store, kernels: [] });
    }
  }

  /** Whoever asks for the same kernel meanwhile gets the same answer. Only the application's end stops it. */
  async prepare(
    kernel: string,
    onProgress?: (progress: PreparationProgress) => void,
  ): Promise<NativeKernelPreparation> {
    const unsubscribe = this.onNews((news) => {
      if (news.kernel === kernel && news.state.status === 'preparing') onProgress?.(news.state);
    });
    return this.#prepareOnce(kernel).finally(unsubscribe);
  }

  #prepareOnce(kernel: string): Promise<NativeKernelPreparation> {
    return this.#running.getOrInsertComputed(kernel, async () => {
      const outcome = await this.#prepareInThread(kernel);
      this.#running.delete(kernel);
      this.#options.log.log('info', 'native.prepared', outcome);
      this.#news.emit({ kernel, state: outcome });
      return outcome;
    });
  }

  onNews(handler: (news: PreparationNews) => void): Unsubscribe {
    return this.#news.subscribe(handler);
  }

  /** What isn't finished is taken up by the next preparation. */
  async dispose(): Promise<void> {
    this.#end.abort();
    await Promise.all(Array.from(this.#threads, (thread) => thread.terminate()));
  }

  /** Downloads of hundreds of megabytes are hashed and unpacked, for which the windows can't wait. */
  #prepareInThread(kernel: string): Promise<NativeKernelPreparation> {
    const { store, made, hostPath, deployments, post } = this.#options;
    const order: PreparationOrder = { store, made, hostPath, deployments, kernel };
    const thread = startThread(threadEntry, { workerData: order, execArgv: [] });
    this.#threads.add(thread);
    return new Promise((resolve) => {
      const fail = (message: string) =>
        resolve({ status: 'failed', kernel, code: 'PREPARE_KERNEL_FAILED', message });
      thread.on('message', (report: PreparationReport) => {
        if ('progress' in report) return this.#news.emit({ kernel, state: report.progress });
        if (report.frame) post(report.frame);
        return resolve(report.outcome);
      });
      thread.on('error', (error) => fail(String(error)));
      thread.once('exit', () => {
        this.#threads.delete(thread);
        fail('The preparation has ended before it was done.');
      });
    });
  }
}
