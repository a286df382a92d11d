import { Worker, type Transferable } from 'node:worker_threads';

export interface HostThreadOptions {
  readonly workerData?: unknown;
  readonly transferList?: readonly Transferable[];
  /** More heap than this ends the thread, and only the thread. */
  readonly heapMegabytes?: number;
  /** Doesn't keep the process alive. */
  readonly isBackground?: boolean;
}

/** What a kernel or transcoder needs of a thread that it started. */
export interface HostThread {
  postMessage(message: unknown, transferList?: readonly Transferable[]): void;
  onMessage(handler: (message: unknown) => void): void;
  /** Settles when the thread is over: with its failure, or with nothing after `terminate` and a normal end. */
  readonly ended: Promise<Error | undefined>;
  /** Ends the thread at once, whatever it computes: the only way to stop synchronous library calls. */
  terminate(): Promise<void>;
}

export type HostThreadStarter = (entry: URL, options: HostThreadOptions) => HostThread;

let startThread: HostThreadStarter = startPlainThread;

/**
 * Runs a module in a thread of its own. Kernel hosts may not start threads themselves once models run, so this is
 * the one way to get one.
 *
 * The module has to be one of the program's own, and be called "…-thread.ts". It may start further threads, which its
 * host's limits don't hold. Models can start it as well, with data of their choice, so it runs no code that it is sent
 * unless it calls `forgoThreads` first.
 */
export function startHostThread(entry: URL, options: HostThreadOptions = {}): HostThread {
  return startThread(entry, options);
}

/** From here on the thread that calls it can start no others. */
export function forgoThreads(): void {
  process.permission?.drop('worker');
}

/** Lets a host start its threads elsewhere than in the thread that asks. */
export function setHostThreadStarter(starter: HostThreadStarter): void {
  startThread = starter;
}

export function startPlainThread(
  entry: URL,
  { workerData, transferList = [], heapMegabytes, isBackground }: HostThreadOptions,
): HostThread {
  const worker = new Worker(entry, {
    workerData,
    transferList: [...transferList],
    ...(heapMegabytes && { resourceLimits: { maxOldGenerationSizeMb: heapMegabytes } }),
  });
  if (isBackground) worker.unref();
  const ended = Promise.withResolvers<Error | undefined>();
  worker.once('error', ended.resolve);
  worker.once('exit', () => ended.resolve(undefined));
  return {
    postMessage: (message, transfers = []) => worker.postMessage(message, [...transfers]),
    onMessage: (handler) => void worker.on('message', handler),
    ended: ended.promise,
    terminate: async () => void (await worker.terminate()),
  };
}
