import { once } from 'node:events';
import { MessageChannel, type MessagePort, Worker } from 'node:worker_threads';
import type { HostThread, HostThreadStarter } from '../../kernel-services/host-threads.ts';
import type { StarterRequest, StarterSettings, ThreadEnd } from './starter.ts';

interface StartedThread {
  readonly port: MessagePort;
  /** Settles after the thread's last message was delivered. */
  readonly closed: Promise<unknown>;
  readonly ended: PromiseWithResolvers<Error | undefined>;
}

/**
 * Starts threads from a thread of their own. That one can go on after this one has given up the right to start any, so
 * that models can't: a thread that they started would escape the limits of their host.
 */
export function createThreadStarter(settings: StarterSettings): HostThreadStarter {
  const starter = new Worker(new URL('starter.ts', import.meta.url), {
    workerData: settings,
    env: {
      ...process.env,
      // Loading TypeScript takes a thread ten times as long without it.
      ...(settings.compileCache && { NODE_COMPILE_CACHE: settings.compileCache }),
    },
    resourceLimits: { maxOldGenerationSizeMb: 32 },
  });
  const threads = new Map<number, StartedThread>();
  let started = 0;

  const tell = (request: StarterRequest, ports: readonly MessagePort[] = []) =>
    starter.postMessage(request, [...ports]);
  starter.unref();
  starter.on('message', async ({ id, failure }: ThreadEnd) => {
    const { port, closed, ended } = threads.get(id)!;
    port.start(); // else it never tells that it is closed
    await closed;
    threads.delete(id);
    if (threads.size === 0) starter.unref();
    ended.resolve(failure && Object.assign(new Error(failure.message), failure));
  });

  return function startThread(
    entry,
    { workerData, transferList = [], heapMegabytes, isBackground },
  ): HostThread {
    const { port1: port, port2 } = new MessageChannel();
    port.postMessage(workerData, [...transferList]); // waits there until the thread takes it
    const ended = Promise.withResolvers<Error | undefined>();
    const id = (started += 1);
    threads.set(id, { port, closed: once(port, 'close'), ended });
    if (!isBackground) starter.ref();
    tell({ type: 'start', id, entry: entry.href, port: port2, heapMegabytes }, [port2]);
    return {
      postMessage: (message, transfers = []) => port.postMessage(message, [...transfers]),
      onMessage: (handler) => void port.on('message', handler),
      ended: ended.promise,
      async terminate() {
        tell({ type: 'terminate', id });
        await ended.promise;
      },
    };
  };
}
